import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('writes, finds and deletes a note by the keyboard alone, and keeps text and caret while answers come late or fail', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const account = sampleAccount(service.accounts, EMAIL);
  const press = async (key: string, times = 1) => {
    for (let count = 0; count < times; count++) await input.press(key);
  };
  const focused = (selector: string) => main.until(`document.activeElement.matches(${JSON.stringify(selector)})`);
  const toast = (text: string) =>
    main.until(`document.querySelector("#toast-t")?.textContent === ${JSON.stringify(text)}`);

  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await main.evaluate('document.querySelector("[data-s=notes]").focus()');
  await press('Return');
  await main.until('document.querySelectorAll(".nt").length === 2');
  await main.evaluate('document.querySelector("#nt-new").focus()');
  // The list that is read after a new note arrives while somebody writes in it.
  service.control.script({ path: '/v1/notes', method: 'GET', delayMs: 1200 });
  service.control.script({ path: '/v1/notes/*', method: 'PATCH', status: 503, body: { detail: 'No room today.' } });
  await press('Return');
  await focused('.nt-title textarea');
  await input.type('Harbour\n');
  await focused('.nt-body');
  await input.type('Two bots');
  await press('Left', 2);
  await toast('No room today.');
  await until('the list', () => service.control.find('/v1/notes', 'GET').every(({ status }) => status === 200));
  await input.type('a');
  await until('the note', () => account.notes.some(({ title, body }) => `${title}: ${body}` === 'Harbour: Two boats'));

  await main.evaluate('document.querySelector("#nt-search").focus()');
  await input.type('BOATS');
  await main.until('document.querySelectorAll(".nt").length === 1');
  await press('Tab');
  await focused('.nt.is-on');
  await press('Tab');
  await press('Return');
  await focused('#u2-confirm-no');
  await press('Tab');
  await press('Return');
  await toast('Note deleted');
  expect(account.notes.map(({ title }) => title)).toEqual(['', '']);
});
