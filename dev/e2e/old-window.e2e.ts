import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import type { Settings } from '../../app/shared/settings';
import type { Murvo } from '../desktop/murvo';
import { SPEECH } from '../desktop/sound';
import { test as plain } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';

const LETTER_K = '45';

const stored = ({ data }: Murvo): Settings => JSON.parse(readFileSync(path.join(data, 'settings.json'), 'utf8'));
const storedAs = (murvo: Murvo, wanted: Partial<Settings>) =>
  until(`the settings ${JSON.stringify(wanted)}`, () =>
    Object.entries(wanted).every(([key, value]) => stored(murvo)[key as keyof Settings] === value),
  );
const recordings = (murvo: Murvo) => murvo.log().split('microphone live').length - 1;

/** The older window, with its settings in sight. */
const test = plain
  .override({ settings: { welcomed: true, uiLanguage: 'en' } })
  .extend('old', async ({ murvo }) => {
    murvo.environment.MURVO_OLD_SHEET = '1';
    await murvo.start();
    return murvo;
  })
  /** Of somebody with three weeks of use, who is signed in. */
  .extend('account', async ({ old, service }) => {
    await old.signUp('ada@example.org');
    return sampleAccount(service.accounts, 'ada@example.org');
  });

test('signs up, dictates, rewrites, and comes back in with a new password', async ({ desktop, old, service }) => {
  const { main } = old;
  await main.click('#auth-switch');
  await main.fill('#auth-email', 'ada@gm');
  await desktop.input.press('Tab');
  await main.fill('#auth-password', 'correct horse');
  await desktop.input.press('Return');

  await main.click('#mic-button');
  await old.waitForLog('microphone live');
  await desktop.sound.speak(SPEECH);
  await main.click('#lst-done');
  const text = () => main.evaluate('document.querySelector("#res-text")?.value');
  await until('the dictated text', async () => /^Go forward .+\.$/.test(String(await text())));
  await main.click('#res-done');
  await main.fill('#type-field', 'um see you on friday');
  await desktop.input.press('Return');
  await until('the typed text', async () => (await text()) === 'See you on Friday');

  await main.click('[data-tab=settings]');
  await main.click('[data-tab=dictate]');
  await main.until('document.querySelector("#mic-button")');
  await main.click('#account-chip');
  await main.click('#account-menu-logout');
  await main.click('#auth-forgot');
  await main.until('document.activeElement?.id === "reset-email" && document.activeElement.value === "ada@gmail.com"');
  await desktop.input.press('Return');
  await main.until('document.querySelector("#reset-code")');
  await main.fill('#reset-code', service.mailbox.mails.at(-1)?.code ?? '');
  await main.fill('#reset-password', 'battery staple');
  await desktop.input.press('Return');
  await main.until('document.querySelector("#mic-button")');
});

test('stores every setting that is changed through its control, and follows it at once', async ({ desktop, old }) => {
  const { main } = old;
  await old.signUp();
  await main.click('[data-tab=settings]');
  for (const [control, changed] of [
    ['#set-restore-clipboard', { restoreClipboard: false }],
    ['#set-private', { privateByDefault: true }],
    ['#set-sounds', { playSounds: true }],
    ['#theme-seg button', { theme: 'light' }],
  ] as const) {
    await main.click(control);
    await storedAs(old, changed);
  }
  await main.until('document.documentElement.dataset.theme === "light"');

  await main.click('#set-ui-language + button');
  await desktop.input.press('Down');
  await desktop.input.press('Return');
  await main.until('document.documentElement.lang === "ru"');
  await storedAs(old, { uiLanguage: 'ru' });
});

test('captures a shortcut by its physical key, and never leaves the dictation key dead', async ({ desktop, old }) => {
  const { main } = old;
  const { input, session } = desktop;
  await old.signUp();
  await session.run('setxkbmap', ['-layout', 'ru,us']);
  await main.click('[data-tab=settings]');
  await main.click('#hotkey-capture');
  await main.until('document.querySelector("#hotkey-capture").textContent.includes("Press keys")');
  // Held for so long that it repeats.
  await input.hold('ctrl', 'alt', LETTER_K);
  await new Promise((resolve) => setTimeout(resolve, 900));
  await input.release(LETTER_K, 'alt', 'ctrl');
  await storedAs(old, { globalShortcut: 'Control+Alt+K' });
  expect(recordings(old)).toBe(0);

  const editor = await desktop.openEditor();
  await main.click('#hotkey-capture');
  await main.until('document.querySelector("#hotkey-capture").textContent.includes("Press keys")');
  await editor.focus();
  await main.until('!document.querySelector("#hotkey-capture").textContent.includes("Press keys")');
  await input.press('ctrl', 'alt', LETTER_K);
  await until('a recording', () => recordings(old) === 1);
  await input.press('ctrl', 'alt', LETTER_K);
});

test('finds a dictation, corrects and rewrites it, and brings back one that the service keeps', async ({
  desktop,
  old,
  service,
  account,
}) => {
  const { main } = old;
  const entry = () => account.history.find(({ final_text }) => final_text.includes('roses'));
  const rows = (count: number) => main.until(`document.querySelectorAll('.history-row').length === ${count}`);

  await main.click('[data-tab=history]');
  await rows(account.history.length);
  await main.fill('#history-search', 'roses');
  await rows(1);
  await main.click('.history-open');
  await main.click('#history-text');
  await desktop.input.press('ctrl', 'End');
  await desktop.input.type(' Soon');
  await main.click('#history-save');
  await until('the correction', () => entry()?.final_text.endsWith(' Soon'));

  await main.click('#history-detail .chips .chip:nth-child(2)');
  await main.until('!document.querySelector("#history-save").disabled');
  expect(service.control.find('/v1/rewrite').at(-1)?.json).toMatchObject({ text: entry()?.raw_text, tone: 'formal' });

  service.control.script({ method: 'DELETE', path: '/v1/history/*', status: 500, delayMs: 1000 });
  await main.click('.history-row > :last-child');
  await rows(0);
  await rows(1);
});

test('keeps a note that is written, and brings back one that the service will not delete', async ({
  desktop,
  old,
  service,
  account,
}) => {
  const { main } = old;
  const cards = (count: number) => main.until(`document.querySelectorAll('.note-card').length === ${count}`);
  await main.click('#panel-menu');
  await main.click('#mm-notes');
  await cards(2);
  await main.click('#note-new');
  await main.until('document.activeElement?.id === "note-body"');
  await desktop.input.type('Two boats');
  await main.click('#note-title');
  await until('the note', () => account.notes.some(({ body }) => body === 'Two boats'));

  service.control.script({ method: 'DELETE', path: '/v1/notes/*', status: 500, delayMs: 1000 });
  await main.click('.note-card:last-child .note-more');
  await main.click('#note-menu .is-danger');
  await main.click('#confirm-yes');
  await cards(2);
  await cards(3);
});

test('loses no word while answers are late or refused, and writes as who the person picks', async ({
  desktop,
  old,
  service,
  account,
}) => {
  const { main } = old;
  const { input } = desktop;
  const has = (selector: string, text: string, isThere = true) =>
    main.until(
      `[...document.querySelectorAll(${JSON.stringify(selector)})].some((one) => one.textContent.includes(${JSON.stringify(text)})) === ${isThere}`,
    );
  await main.click('[data-tab=words]');
  await has('#words-dict-list', 'Lily');

  service.control.script({ method: 'PUT', path: '/v1/dictionary', status: 500, delayMs: 1000 });
  await main.fill('#words-dict-in', 'Riegelbau');
  await input.press('Return');
  await has('#words-dict-list', 'Riegelbau');
  await has('#words-dict-list', 'Riegelbau', false);
  await main.until('document.querySelector("#words-dict-in").value === "Riegelbau"');
  await input.press('Return');
  await until('the word', () => account.dictionary.at(-1) === 'Riegelbau');

  await main.click('#words-trades .word-of');
  await has('#word-pack-terms', 'compiler');
  service.control.script({ method: 'POST', path: '/v1/profession/terms/excluded', status: 500, delayMs: 1000 });
  await main.click('#word-pack-terms .chip:nth-child(1)');
  await main.click('#word-pack-terms .chip:nth-child(2)');
  await main.until('document.querySelectorAll("#word-pack-terms .is-struck").length === 2');
  await main.until('document.querySelectorAll("#word-pack-terms .is-struck").length === 1');
  expect(account.excluded_terms).toEqual(['async']);
  await input.press('Escape');

  await main.click('#words-people-add');
  await input.type('Mara');
  await input.press('Return');
  await input.type('Briefly.');
  await input.press('ctrl', 'Return');
  await until('the person', () => account.personas.at(-1)?.name === 'Mara');

  await main.click('#words-ready-head');
  await input.type('notary');
  await main.click('#words-ready [data-trade=notary] button');
  await has('#words-roles-list', 'Notary · Current');
  await storedAs(old, { defaultRole: account.roles.at(-1)?.id ?? '' });
});

test('asks and teaches the person about their style, and keeps what they wrote on their card when it cannot be saved', async ({
  desktop,
  old,
  service,
  account,
}) => {
  const { main } = old;
  const answered = (count: number) =>
    until(
      'the answers',
      () => Object.keys(account.traits.answers).length === count && account.traits.postponed.length > 0,
    );

  await main.click('#bell');
  await main.click('#nudge-traits');
  await main.click('#traits-answer');
  await main.click('#quiz .card:nth-of-type(1) .btn:nth-child(4)');
  await main.click('#quiz .card:nth-of-type(2) .link');
  await main.click('#quiz-save');
  await answered(1);
  await main.until('document.querySelector("#quiz-progress").textContent.includes("1 of 5 today")');
  await desktop.input.press('Escape');

  await main.click('#persona-edit');
  await main.fill('#persona-edit-self', 'Short and friendly');
  await main.click('[data-axis=humor] .axis-dot:nth-of-type(5)');
  service.control.script({ method: 'PUT', path: '/v1/persona', status: 500 });
  await main.click('#persona-save');
  await main.until('!document.querySelector("#notice").hidden');
  await main.click('#persona-save');
  await main.until('document.querySelector("#persona-self")?.textContent === "“Short and friendly”"');
  expect(account.card).toMatchObject({ axes: { humor: 5 }, self_description: 'Short and friendly' });

  await main.fill('#teach-input', 'Marek');
  await desktop.input.press('Return');
  await main.until('document.querySelector("#dna-terms").textContent === "4 words"');
});
