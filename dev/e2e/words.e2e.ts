import { expect } from 'vitest';
import { until } from '../desktop/until';
import { test } from './signed-in';

test('takes words, a person and a profession from the keyboard, also while lists come late or a save fails', async ({
  service,
  signedIn,
}) => {
  const { account, main, input, press, focus, shows, toast } = signedIn;
  const roles = (count: number) => shows('.roles > .who-list > .who-row', count);

  service.control.script({ method: 'GET', path: '/v1/personas', delayMs: 1500 });
  await focus('[data-s=words]');
  await press('Return');
  await shows('.dict .term', 3);
  await focus('#person-name');
  await input.type('Mara');
  await press('Left');
  await shows('.people .who-row', 8);
  await input.type('i');
  await press('Tab');
  await input.type('Briefly.');
  await press('Tab', 'Return');
  await toast('«Maria» saved — pick them in «To»');
  expect(account.personas.at(-1)).toMatchObject({ name: 'Maria', note: 'Briefly.' });
  // The choices for the next dictation follow.
  await main.until('U2.dimOptions("who").some(({ label }) => label === "Maria")');

  service.control.script({ method: 'PUT', path: '/v1/dictionary', status: 500 });
  await focus('#dict-in');
  await input.type('Riegelbau');
  await press('Return');
  await toast("Couldn't save the dictionary");
  await main.until('document.querySelector("#dict-in").value === "Riegelbau"');
  await press('Return');
  await until('the word', () => account.dictionary.at(-1) === 'Riegelbau');
  await toast('«Riegelbau» is in your dictionary');
  await press('Tab', 'Tab', 'Right', 'Return');
  await until('the word to go', () => account.dictionary.join() === 'Murvo,Lily,Riegelbau');

  // Nobody knows whether another device has changed it.
  service.control.script({ method: 'GET', path: '/v1/writing-profile', status: 500 });
  await main.evaluate('U2.show("home"), U2.show("words")');
  await main.until('document.querySelector("#about-in").readOnly');
  await main.click('.about .link');
  await main.until('!document.querySelector("#about-in").readOnly');

  await focus('#trade-q');
  await input.type('notary');
  await press('Tab', 'Return');
  await roles(2);
  expect(account.roles.at(-1)).toMatchObject({ name: 'Notary', preset: 'notary' });
  await press('Return');
  await roles(1);
});
