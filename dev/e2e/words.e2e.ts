import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('takes words, a person and a profession from the keyboard, also while lists come late or a save fails', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const account = sampleAccount(service.accounts, EMAIL);
  const press = async (...keys: string[]) => {
    for (const key of keys) await input.press(key);
  };
  const focus = (id: string) => main.evaluate(`document.querySelector("#${id}").focus()`);
  const toast = (text: string) =>
    main.until(`document.querySelector("#toast-t")?.textContent === ${JSON.stringify(text)}`);
  const roles = (count: number) =>
    main.until(`document.querySelectorAll(".roles > .who-list > .who-row").length === ${count}`);

  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  service.control.script({ method: 'GET', path: '/v1/personas', delayMs: 1500 });
  await main.evaluate('document.querySelector("[data-s=words]").focus()');
  await press('Return');
  await main.until('document.querySelectorAll(".dict .term").length === 3');
  await focus('person-name');
  await input.type('Mara');
  await press('Left');
  await main.until('document.querySelectorAll(".people .who-row").length === 8');
  await input.type('i');
  await press('Tab');
  await input.type('Briefly.');
  await press('Tab', 'Return');
  await toast('«Maria» saved — pick them in «To»');
  expect(account.personas.at(-1)).toMatchObject({ name: 'Maria', note: 'Briefly.' });
  // The choices for the next dictation follow.
  await main.until('U2.dimOptions("who").some(({ label }) => label === "Maria")');

  service.control.script({ method: 'PUT', path: '/v1/dictionary', status: 500 });
  await focus('dict-in');
  await input.type('Riegelbau');
  await press('Return');
  await toast("Couldn't save the dictionary");
  await main.until('document.querySelector("#dict-in").value === "Riegelbau"');
  await press('Return');
  await until('the word', () => account.dictionary.at(-1) === 'Riegelbau');
  await toast('«Riegelbau» is in your dictionary');

  await focus('trade-q');
  await input.type('notary');
  await press('Tab', 'Return');
  await roles(2);
  expect(account.roles.at(-1)).toMatchObject({ name: 'Notary', preset: 'notary' });
  await press('Return');
  await roles(1);
});
