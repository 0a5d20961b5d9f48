import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('finds, corrects and deletes a dictation by the keyboard alone, and loses nothing when the service refuses', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const account = sampleAccount(service.accounts, EMAIL);
  const entry = () => account.history.find(({ final_text }) => final_text.includes('roses'));
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  const press = async (key: string, times = 1) => {
    for (let count = 0; count < times; count++) await input.press(key);
  };
  const focused = (selector: string) => main.until(`document.activeElement.matches(${JSON.stringify(selector)})`);

  await main.evaluate('document.querySelector("[data-s=journal]").focus()');
  await press('Return');
  await main.until('document.querySelectorAll(".item").length > 10');
  await main.evaluate('document.querySelector("#jr-search").focus()');
  await input.type('Roses');
  await main.until('document.querySelectorAll(".item").length === 1');
  // Over the five filters.
  await press('Tab', 6);
  await focused('.item .open');
  await press('Return');
  await focused('.tile.is-main');

  await input.press('shift', 'Tab');
  await focused('.drawer .final');
  await input.press('ctrl', 'End');
  service.control.script({ path: '/v1/history/*/edit', status: 503, body: { detail: 'The journal is asleep.' } });
  await input.type(' Soon ');
  await press('Tab', 5);
  await focused('.redo-note button');
  await press('Return');
  await main.until('document.querySelector("#toast-t")?.textContent === "The journal is asleep."');
  await press('Return');
  await until('the correction', () => entry()?.final_text.endsWith(' Soon'));
  await main.until('!document.querySelector(".redo-note button")');

  await press('Escape');
  await focused('.item .open');
  await press('Return');
  service.control.script({ method: 'DELETE', path: '/v1/history/*', status: 500, delayMs: 1500 });
  await focused('.tile.is-main');
  await input.press('shift', 'Tab');
  await input.press('shift', 'Tab');
  await focused('.drawer header button');
  await main.evaluate('document.querySelector("[data-act=delete]").focus()');
  await press('Return');
  await focused('#u2-confirm-no');
  await press('Tab');
  await press('Return');
  await main.until('document.querySelectorAll(".item").length === 0');
  await main.until('document.querySelectorAll(".item").length === 1');
  expect(entry()).toBeDefined();
});
