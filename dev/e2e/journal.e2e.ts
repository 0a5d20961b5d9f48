import { expect } from 'vitest';
import { until } from '../desktop/until';
import { test } from './signed-in';

test('finds, corrects and deletes a dictation by the keyboard alone, and loses nothing when the service refuses', async ({
  service,
  signedIn,
}) => {
  const { account, main, input, press, tab, focus, focused, shows, toast } = signedIn;
  const entry = () => account.history.find(({ final_text }) => final_text.includes('roses'));
  const long = entry();
  if (long) long.final_text += ' And so on.'.repeat(150);

  await focus('[data-s=journal]');
  await press('Return');
  await main.until('document.querySelectorAll(".item").length > 10');
  await focus('#jr-search');
  await input.type('Roses');
  await shows('.item', 1);
  // Over the five filters.
  await tab(6);
  await focused('.item .open');
  await press('Return');
  await focused('.tile.is-main');
  // A long text is read from its beginning, with the keyboard in sight.
  expect(await main.evaluate('document.querySelector(".drawer").scrollTop')).toBe(0);
  expect(await main.evaluate('document.activeElement.getBoundingClientRect().bottom < innerHeight')).toBe(true);

  await input.press('shift', 'Tab');
  await focused('.drawer .final');
  await input.press('ctrl', 'End');
  service.control.script({ path: '/v1/history/*/edit', status: 503, body: { detail: 'The journal is asleep.' } });
  await input.type(' Soon ');
  await tab(6);
  await focused('.redo-note button:last-child');
  await press('Return');
  await toast('The journal is asleep.');
  await press('Return');
  await until('the correction', () => entry()?.final_text.endsWith(' Soon'));
  await main.until('!document.querySelector(".redo-note button")');

  // A key that was pressed by mistake costs nothing.
  await focus('.drawer .final');
  await input.press('ctrl', 'a');
  await press('x');
  await tab(5);
  await press('Return');
  await focused('.drawer .final');
  expect(await main.evaluate('document.activeElement.textContent')).toBe(entry()?.final_text);
  await main.until('!document.querySelector(".redo-note button")');

  await press('Escape');
  await focused('.item .open');
  await press('Return');
  service.control.script({ method: 'DELETE', path: '/v1/history/*', status: 500, delayMs: 1500 });
  await focused('.tile.is-main');
  await input.press('shift', 'Tab');
  await input.press('shift', 'Tab');
  await focused('.drawer header button');
  await focus('[data-act=delete]');
  await press('Return');
  await focused('#u2-confirm-no');
  await press('Tab');
  await press('Return');
  await shows('.item', 0);
  await shows('.item', 1);
  expect(entry()).toBeDefined();
});
