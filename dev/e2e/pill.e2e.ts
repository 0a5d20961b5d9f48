import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import type { Editor } from '../desktop/editor';
import type { Murvo } from '../desktop/murvo';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

/** The resting pill, at the bottom of a screen of 1600 x 1000. */
const PILL = { x: 800, y: 968 };
const WHITE = '#ffffff';

const colourOfPill = (desktop: Desktop) => desktop.picture().colourAt(PILL.x, PILL.y);
let opened: Promise<Editor> | undefined;

/** An editor with nothing but white paper round the pill. */
async function openEditorBeneath(desktop: Desktop, murvo: Murvo) {
  opened ??= desktop.openEditor();
  const editor = await opened;
  await desktop.session.run('xdotool', ['windowsize', editor.window, '1000', '390']);
  await desktop.session.run('xdotool', ['windowmove', editor.window, '300', '600']);
  await editor.focus();
  await murvo.pill.until('document.body.style.opacity === ""');
  await until('the pill', () => colourOfPill(desktop) !== WHITE);
  return editor;
}

async function signIn(murvo: Murvo) {
  await murvo.start();
  await murvo.signUp();
  await murvo.main.until('document.hasFocus()');
  // Hidden by the program's own window, it hears no more states until that has lost the focus. It may not even have come.
  const isAway = 'document.hidden || document.body.style.opacity === "0"';
  await murvo.pill.until(`document.documentElement.lang === "en" && (${isAway})`);
}

test('rests at the bottom of the screen and is in nobody’s way', async ({ desktop, murvo }) => {
  const { input } = desktop;
  await signIn(murvo);
  const window = await input.findWindow('name', '^Murvo$');
  const editor = await openEditorBeneath(desktop, murvo);
  const colour = () => colourOfPill(desktop);

  // The person's own window shows what the pill would show.
  await input.focusWindow(window);
  await until('the pill to step aside', () => colour() === WHITE);

  // Inside the pill's window, beside the pill.
  await input.click(PILL.x + 150, PILL.y);
  await until('the editor to have the focus', async () => (await input.focusedWindow()) === editor.window);
  await until('the pill', () => colour() !== WHITE);

  await input.click(PILL.x, PILL.y);
  await input.type('still here');
  await until('the text in the editor', async () => (await editor.text()) === 'still here');
});

const TEXT = 'Guten Tag, Herr Weber. Anbei die überarbeitete Preisliste.';
const card = { id: '1', agentName: 'Scout', request: 'Wann endet der Vertrag?', phase: 'answered', done: true };
const german = { from: 'en', to: 'de', translating: true, dub: true, dubReady: true };

/** What the main process may say, where it leads, and how high the pill gets. */
const STATES: [message: object, state: string, height?: number][] = [
  [{ state: 'idle', hotkey: 'Mouse4' }, 'idle', 8],
  [{ state: 'recording' }, 'listen', 42],
  [{ state: 'recording', replyTo: 'Portugiesisch' }, 'listen', 42],
  [{ state: 'processing' }, 'write', 38],
  [{ state: 'processing', busy: 'Keine Verbindung, neuer Versuch…' }, 'write', 38],
  [{ state: 'done', text: TEXT, app: 'Thunderbird', appIcon: 'data:,', ms: 612, pasted: true }, 'done', 38],
  [{ state: 'done', text: TEXT, pasted: true, copied: true }, 'copied', 38],
  [{ state: 'done', text: TEXT, pasted: false, copied: false }, 'copy'],
  [
    { state: 'error', error: 'Keine Verbindung. Die Aufnahme bleibt hier, bis du wieder online bist.', kept: true },
    'err',
    38,
  ],
  [{ state: 'notice', notice: 'Man hat dich auf Portugiesisch gehört', tone: 'said' }, 'err', 38],
  [{ state: 'calls', calls: german }, 'sub', 38],
  [{ state: 'agent' }, 'agent'],
  [{ state: 'nothing that it knows' }, 'idle', 8],
];

/** Elements whose text does not fit, and the pill's size. */
const LOOK = `(() => {
  const pill = document.querySelector('#pill');
  const shown = [...pill.querySelectorAll('.pl, .pl *')].filter((one) => getComputedStyle(one).visibility === 'visible');
  const cut = shown.filter((one) => one.clientWidth && one.scrollWidth > one.clientWidth + 1);
  const { width, height } = pill.getBoundingClientRect();
  return { state: __pill.state(), cut: cut.map((one) => one.id || one.className), width, height };
})()`;

const say = (murvo: Murvo, message: object) => murvo.pill.evaluate(`__pill.onState(${JSON.stringify(message)})`);
const isAt = (murvo: Murvo, state: string) => murvo.pill.until(`__pill.state() === '${state}'`);

/** Once the pill has come to rest round it. */
async function press(murvo: Murvo, selector: string) {
  let last = '';
  await until(`${selector} to stand still`, async () => {
    const before = last;
    last = String(
      await murvo.pill.evaluate(`['#pill', ${JSON.stringify(selector)}].map((one) => {
        const { x, y, width } = document.querySelector(one).getBoundingClientRect();
        return [x, y, width].map(Math.round);
      }).join()`),
    );
    return last === before;
  });
  await murvo.pill.click(selector);
}

test('shows every state whole, in a window cut to it', async ({ desktop, murvo }) => {
  await signIn(murvo);
  await openEditorBeneath(desktop, murvo);
  const windows = await desktop.session.run('xwininfo', ['-root', '-tree']);
  const window = windows.match(/(0x\w+) "Murvo".* 960x500/)?.[1] ?? '';
  const room = async () =>
    (await desktop.session.run('xwininfo', ['-id', window, '-shape'])).match(/Window shape extents: +(\d+x\d+)/)?.[1];

  await murvo.pill.evaluate(`__pill.onAgent(${JSON.stringify({ ...card, text: '- **31. März 2027**\n- mit Frist' })})`);
  for (const [message, state, height] of STATES) {
    await say(murvo, { lang: 'de', ...message });
    let look: { width: number; height: number } = { width: 0, height: 0 };
    await until(`a window cut to ${JSON.stringify(message)}`, async () => {
      look = (await murvo.pill.evaluate(LOOK)) as typeof look;
      return (await room()) === `${Math.max(20, look.width) + 36}x${look.height + 36}`;
    });
    expect(look).toMatchObject({ state, cut: [], ...(height && { height }) });
  }
  // It was said before the language was there.
  expect(await murvo.pill.evaluate('hoverKey.textContent')).toBe('Seitentaste');
});

test('does once what is pressed, and leaves the keyboard to the editor', async ({ desktop, murvo, service }) => {
  await signIn(murvo);
  const editor = await openEditorBeneath(desktop, murvo);
  const done = { lang: 'en', state: 'done', text: 'Once. ', historyId: 'abc', pasted: true };

  await say(murvo, done);
  await press(murvo, '#doneRow');
  await isAt(murvo, 'menu');
  await press(murvo, '#cAgain');
  await until('the text in the editor', async () => (await editor.text()).includes('Once.'));
  await isAt(murvo, 'done');
  await press(murvo, '#doneRow');
  await press(murvo, '#cNote');
  await isAt(murvo, 'copied');
  expect(service.control.find('/v1/notes', 'POST').map(({ json }) => json)).toMatchObject([
    { body: 'Once. ', source_history_id: 'abc' },
  ]);

  // Pressed just as it goes to rest: nobody wants to dictate.
  await murvo.pill.evaluate(`__pill.onState(${JSON.stringify(done)}); __pill.onState({ state: 'idle' }); pill.click()`);
  await isAt(murvo, 'menu');

  // It opens under the pointer and closes behind it.
  await say(murvo, { lang: 'en', state: 'idle' });
  await desktop.input.movePointer(PILL.x, PILL.y - 200);
  await desktop.input.movePointer(PILL.x, PILL.y);
  await isAt(murvo, 'hover');
  await say(murvo, { state: 'idle' });
  await until('the pill to open again under a hand that stirs', async () => {
    await desktop.input.movePointer(PILL.x + 1, PILL.y);
    await desktop.input.movePointer(PILL.x, PILL.y);
    return (await murvo.pill.evaluate('__pill.state()')) === 'hover';
  });
  await desktop.input.movePointer(PILL.x, PILL.y - 200);
  await isAt(murvo, 'idle');

  // The menu, by a right click.
  await desktop.input.click(PILL.x, PILL.y, 'right');
  await isAt(murvo, 'hub');
  await press(murvo, '[data-k="tone"]');
  await press(murvo, '#hPick .chip:nth-child(3)');
  await murvo.pill.until('document.querySelector("#hv-tone").textContent === "Formal"');

  expect(await desktop.input.focusedWindow()).toBe(editor.window);
  await desktop.input.type('And on.');
  await until('what was typed', async () => (await editor.text()).endsWith('And on.'));
  expect((await editor.text()).match(/Once\./g)).toHaveLength(1);

  await press(murvo, '[data-tab="settings"]');
  await until('Murvo’s window', async () => (await desktop.input.focusedWindow()) !== editor.window);
  // A press on the pill itself would have started one.
  expect(murvo.log()).not.toContain('recording started');
});

test('keeps a late answer away from a newer dictation', async ({ desktop, murvo, service }) => {
  await signIn(murvo);
  await openEditorBeneath(desktop, murvo);
  service.control.script({ path: '/v1/notes', delayMs: 800 });
  await say(murvo, { lang: 'en', state: 'done', text: 'Older.', pasted: false });
  await press(murvo, '#cNote');
  await service.control.waitFor('/v1/notes', { method: 'POST' });
  await say(murvo, { lang: 'en', state: 'recording' });
  await until('the answer', () => service.control.find('/v1/notes', 'POST')[0]?.status);
  await murvo.pill.evaluate('new Promise((resolve) => setTimeout(resolve, 100))');
  expect(await murvo.pill.evaluate('__pill.state()')).toBe('listen');
});
