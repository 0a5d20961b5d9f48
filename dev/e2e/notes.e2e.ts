import { expect } from 'vitest';
import { copy } from '../desktop/clipboard';
import { dictate } from '../desktop/dictate';
import { until } from '../desktop/until';
import { test } from './signed-in';

test('writes, finds and deletes a note by the keyboard alone, and keeps text and caret while answers come late or fail', async ({
  service,
  signedIn,
}) => {
  const { account, input, press, focus, focused, shows, toast } = signedIn;

  await focus('[data-s=notes]');
  await press('Return');
  await shows('.nt', 2);
  await focus('#nt-new');
  // The list that is read after a new note arrives while somebody writes in it.
  service.control.script({ path: '/v1/notes', method: 'GET', delayMs: 1200 });
  service.control.script({ path: '/v1/notes/*', method: 'PATCH', status: 503, body: { detail: 'No room today.' } });
  await press('Return');
  await focused('.nt-title textarea');
  await input.type('Harbour\n');
  await focused('.nt-body');
  await input.type('Two bots');
  await press('Left', 'Left');
  await toast('No room today.');
  await until('the list', () => service.control.find('/v1/notes', 'GET').every(({ status }) => status === 200));
  await input.type('a');
  await until('the note', () => account.notes.some(({ title, body }) => `${title}: ${body}` === 'Harbour: Two boats'));

  await focus('#nt-search');
  await input.type('BOATS');
  await shows('.nt', 1);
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

test('keeps all that is said into the title of a new note, and shows what another device made of it', async ({
  desktop,
  murvo,
  service,
  signedIn,
}) => {
  const { account, main, input, focused } = signedIn;
  const said = 'We meet at the harbour and bring the contract along. '.repeat(4).trim();
  await main.evaluate('U2.engine.account.saveSettings({ liveDictation: false }), U2.show("notes")');
  await main.click('#nt-new');
  await focused('.nt-title textarea');
  // A heading that was copied with its end.
  await copy(desktop.session, 'Harbour\n');
  await input.press('ctrl', 'v');
  service.control.script({ path: '/v1/dictate', body: { id: 'a', raw_text: said, final_text: said } });
  await dictate(desktop, murvo);
  const isWhole = ({ title, body }: { title: string; body: string }) => title === 'Harbour' && body === said;
  const note = await until('the note', () => account.notes.find(isWhole));

  // Nobody left the window: they wrote on their phone.
  note.body = 'The boat is gone.';
  await main.evaluate('{ const now = Date.now; Date.now = () => now() + 61_000; }');
  await input.movePointer(500, 500);
  await main.until('document.querySelector(".nt-body").value === "The boat is gone."');
});
