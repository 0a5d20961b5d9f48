/*
 * Works the triggers with keys and mouse buttons in an X session and reads from the program's log
 * which recordings begin and end. Most tests take the `ready` fixture and check a whole recording
 * through `records`. Keys come from two sources, `desktop.input` and the keyboard of
 * `openKeyboard`; tests that use both are about what happens when one follows the other.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import koffi from 'koffi';
import { expect, onTestFinished } from 'vitest';
import { pause } from '../../app/core/pause';
import type { Desktop } from '../desktop/desktop';
import { BOTH_CONTROLS } from '../desktop/dictate';
import { LEFT_CONTROL, type MouseButton, RIGHT_CONTROL, SPACE } from '../desktop/input';
import { openKeyboard } from '../desktop/keyboard';
import type { Murvo } from '../desktop/murvo';
import { test as plain } from '../desktop/testing';
import { until } from '../desktop/until';

const CONTROL_SPACE = ['ctrl', 'space'] as const;

const hookProcess = (murvo: Murvo) => murvo.processes().find(({ name }) => name === 'murvo-keys');
/**
 * The condition is source text for the page and sees the answer as `report`. It is asked again
 * until it holds, since shortcuts change some time after the settings.
 */
const environment = (murvo: Murvo, condition: string) =>
  murvo.main.until(`murvo.getEnvironment().then((report) => ${condition})`);

/** Runs the steps, which have to start one recording that goes on until the last of them ends it. */
async function records(murvo: Murvo, start: () => Promise<void>, end: () => Promise<void>): Promise<void> {
  // The log keeps earlier recordings of the same test, so only the difference to these counts says
  // anything.
  const [live, over] = [murvo.timesLogged('microphone live'), murvo.timesLogged('recording stopped')];
  await start();
  await until('a recording', () => murvo.timesLogged('microphone live') === live + 1);
  // Gives a recording that would stop by itself the time to do so, before the count is checked.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(murvo.timesLogged('recording stopped')).toBe(over);
  await end();
  await until('its end', () => murvo.timesLogged('recording stopped') === over + 1);
}

/** Another program that holds Control and Space. */
function holdControlSpace(desktop: Desktop): () => void {
  const x11 = koffi.load('libX11.so.6');
  // An X error would end the whole process; this one is a harmless function in the handler's place.
  x11.func('void *XSetErrorHandler(void *)')(x11.symbol('XConnectionNumber', 'void'));
  const display = x11.func('void *XOpenDisplay(const char *)')(desktop.session.environment.DISPLAY);
  const root = x11.func('ulong XDefaultRootWindow(void *)')(display);
  // A grab fits only the exact set of modifiers, so each state of the locks needs its own: 4, 6,
  // 20 and 22.
  const grab = x11.func('int XGrabKey(void *, int, uint, ulong, int, int, int)');
  // With Caps Lock and Num Lock too, like every program: otherwise the window in front would get the blank.
  for (const locks of [0, 2, 16, 18]) grab(display, 65, 4 | locks, root, 0, 1, 1);
  // Without this the grabs could still wait in the library's buffer when the function returns.
  x11.func('int XSync(void *, int)')(display, 0);
  let isHeld = true;
  // May run twice, once from the test and once at its end. Closing a display that is already
  // closed could crash the process, hence the flag. The grabs go with the connection.
  const letGo = () => {
    if (isHeld) x11.func('int XCloseDisplay(void *)')(display);
    isHeld = false;
  };
  onTestFinished(letGo);
  return letGo;
}

/** Signed in, with every trigger up. */
const test = plain.extend('ready', async ({ murvo }) => {
  await murvo.start();
  await murvo.signUp();
  return murvo;
});

test('every trigger works, whatever layout is active and whatever is locked', async ({ desktop, ready: murvo }) => {
  const { input, session } = desktop;
  // One press starts a recording and the next one ends it, so the same step serves for both.
  const toggle = () => input.press(...CONTROL_SPACE);
  // The right Control key has something else on it.
  await session.run('setxkbmap', ['-layout', 'ru,us', '-option', 'compose:rctrl']);
  // Both locks stay on for the rest of the test, so each trigger below has to work in spite of
  // them.
  await input.press('Caps_Lock');
  await input.press('Num_Lock');
  await records(
    murvo,
    () => input.hold(...BOTH_CONTROLS),
    () => input.release(LEFT_CONTROL),
  );
  // Letting go of one key was enough to end the recording. The other must not stay down for the
  // next trigger.
  await input.release(RIGHT_CONTROL);
  await records(murvo, toggle, toggle);
  await murvo.main.evaluate('murvo.saveSettings({ globalShortcut: "Mouse4" })');
  await records(
    murvo,
    () => input.holdButton('back'),
    () => input.releaseButton('back'),
  );
  // Z in the last of three layouts, and then in the first.
  await session.run('setxkbmap', ['-layout', 'us,ru,de']);
  await murvo.main.evaluate('murvo.saveSettings({ globalShortcut: "Control+Alt+Z" })');
  // Key 29 gives Z in the German layout and key 52 in the US one. One starts the recording and the
  // other ends it, so both have to count as the same shortcut.
  const press = (code: string) => () => input.press('ctrl', 'alt', code);
  await records(murvo, press('29'), press('52'));
});

test('a side button that records is kept from the windows, and the others are not', async ({
  desktop,
  ready: murvo,
}) => {
  const { input, session } = desktop;
  // Writing to a file, `xev` would hold its lines back in a buffer; `stdbuf` has each written at
  // once.
  const { log } = session.start('tester', 'stdbuf', ['-oL', 'xev', '-event', 'button']);
  const tester = await input.findWindow('name', '^Event Tester$');
  await input.focusWindow(tester);
  const { x, y } = await input.windowArea(tester);
  const click = (button: MouseButton) => input.click(x + 20, y + 20, button);
  // While this is on, the next click is taken as the new shortcut instead of starting anything.
  await murvo.main.evaluate('murvo.setHotkeyCapturing(true)');
  await click('back');
  await environment(murvo, 'report.hotkeyActive === "Mouse4"');
  // Forgets the click that chose the button, which the window may still have received.
  writeFileSync(log, '');
  for (const button of ['back', 'left', 'middle', 'right', 'forward'] as const) await click(button);
  const heard = () => [...readFileSync(log, 'utf8').matchAll(/button (\d+)/g)].map(([, button]) => button);
  // Forward is clicked last and is heard as 9. Once it is there, the clicks before it have had
  // their turn, and a missing 8 means that back was kept away.
  await until('the last of them', () => heard().includes('9'));
  expect(new Set(heard())).toEqual(new Set(['1', '2', '3', '9']));
});

test('the Control keys start a recording also when the first goes down while a text is being pasted', async ({
  desktop,
  ready: murvo,
}) => {
  const keyboard = openKeyboard(desktop.session);
  const editor = await desktop.openEditor();
  await editor.focus();
  // Its key moves take a moment only, so one try could miss it.
  for (const text of ['one', 'two', 'three']) {
    // Not awaited yet, because the first Control key has to go down while the text is still being
    // pasted.
    const pasted = murvo.main.evaluate(`murvo.insertText("${text} ")`);
    await keyboard.hearProgram();
    keyboard.hold(LEFT_CONTROL);
    await pasted;
    // The left key is already down. The right one completes the pair only if the press during the
    // paste was noticed.
    await records(
      murvo,
      async () => keyboard.hold(RIGHT_CONTROL),
      async () => keyboard.release(LEFT_CONTROL),
    );
    keyboard.release(RIGHT_CONTROL);
  }
  // Also shows that the held Control key neither spoiled a paste nor swallowed one.
  await until('the texts', async () => (await editor.text()) === 'one two three ');
});

test('on a locked screen nothing is recorded, and no text goes to the field for the password', async ({
  desktop,
  ready: murvo,
}) => {
  const { input, session } = desktop;
  const editor = await desktop.openEditor();
  await editor.focus();
  // Such lockers tell nobody, and are known by their name.
  const name = path.join(session.home, 'i3lock');
  // A process run through this link carries the link's name, so a plain `sleep` passes for a
  // locker.
  symlinkSync('/bin/sleep', name);
  const locker = session.start('lock', name, ['60']);
  await input.hold(...BOTH_CONTROLS);
  await murvo.waitForLog('recording dropped: the screen is locked');
  await input.release(...BOTH_CONTROLS);
  const insert = (text: string) => murvo.main.evaluate(`murvo.insertText("${text}")`);
  // The insertion fails, but the text is not lost: it waits on the clipboard.
  expect(await insert('for nobody')).toMatchObject({ ok: false });
  expect(await session.run('xclip', ['-out', '-selection', 'clipboard'])).toBe('for nobody');
  locker.child.kill();
  // The kill only asks for the end. Until the process is gone, the screen still counts as locked.
  await locker.ended;
  await insert('for the editor');
  await until('the text', async () => (await editor.text()) === 'for the editor');
});

test('the shortcut misses no press, also right after a program has sent keys', async ({ desktop, ready: murvo }) => {
  const keyboard = openKeyboard(desktop.session);
  // The display changes keyboards at the first key of a hand, which takes a moment only.
  for (let press = 1; press <= 30; press++) {
    // This key comes from the other source, so the Control key that follows is the first of a hand
    // again.
    await desktop.input.press('shift');
    keyboard.hold(LEFT_CONTROL);
    // The gap runs through 1 to 5 ms, so 30 presses try each length six times.
    await pause(1 + (press % 5));
    keyboard.hold(SPACE);
    await pause(5);
    for (const key of [SPACE, LEFT_CONTROL]) keyboard.release(key);
    // The count has to grow with every turn, so a single missed press fails here.
    await until('a recording', () => murvo.timesLogged('recording started') === press, { within: 2000 });
    // Without this the next press would end the running recording instead of starting one.
    await murvo.main.evaluate('murvo.requestAbort()');
  }
});

test('a fallback stands in while another program holds the shortcut, and texts wait for its keys', async ({
  desktop,
  ready: murvo,
}) => {
  await murvo.main.evaluate('murvo.saveSettings({ globalShortcut: "Control+F9" })');
  // Until then Murvo itself still holds the other one.
  await environment(murvo, 'report.hotkeyActive === "Control+F9"');
  const letGo = holdControlSpace(desktop);
  await murvo.main.evaluate('murvo.saveSettings({ globalShortcut: "Control+Space" })');
  await environment(murvo, 'report.hotkeyActive === "Control+Alt+Space" && report.hotkeyConflict');
  const editor = await desktop.openEditor();
  await editor.focus();
  await desktop.input.hold(...CONTROL_SPACE);
  const pasted = murvo.main.evaluate('murvo.insertText("late")');
  // Leaves a text that does not wait enough time to arrive, with Control still held down.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await desktop.input.release(...CONTROL_SPACE);
  await pasted;
  await until('the text', async () => (await editor.text()) === 'late');

  const toggle = () => desktop.input.press('ctrl', 'alt', 'space');
  await records(murvo, toggle, toggle);
  // Nothing is saved after this, so the program has to notice by itself that the shortcut is free
  // again.
  letGo();
  await environment(murvo, 'report.hotkeyActive === "Control+Space" && !report.hotkeyConflict');
});

test('a shortcut being captured starts nothing, and works again after a reload', async ({ desktop, ready: murvo }) => {
  const toggle = () => desktop.input.press(...CONTROL_SPACE);
  await murvo.main.evaluate('murvo.setHotkeyCapturing(true)');
  await toggle();
  // The page that began the capture goes away without ending it, so the program has to do that.
  await murvo.main.evaluate('location.reload()');
  await murvo.main.until('murvo.getState().then(({ state }) => state === "main")');
  expect(murvo.timesLogged('recording started')).toBe(0);
  await records(murvo, toggle, toggle);
});

test('the key listener may die while a key is held, and dies with the program', async ({ desktop, ready: murvo }) => {
  const { input } = desktop;
  // Looked up before the kill, while the process is still in the list.
  const listener = hookProcess(murvo);
  // The kill itself is the end step: with the listener gone, the recording has to stop although
  // the keys are still down.
  await records(
    murvo,
    () => input.hold(...BOTH_CONTROLS),
    async () => {
      process.kill(listener?.id ?? 0, 'SIGKILL');
    },
  );
  await input.release(...BOTH_CONTROLS);
  // Holds only when the keys are being listened to again, which the second recording relies on.
  await environment(murvo, 'report.globalKeysActive');
  await records(
    murvo,
    () => input.hold(...BOTH_CONTROLS),
    () => input.release(...BOTH_CONTROLS),
  );
  await murvo.kill();
  await until('the end of every process', () => murvo.processes().length === 0);
});

test('the program ends with its display', async ({ desktop, murvo }) => {
  // Out of the way: the number of a display that has gone is the next one's.
  const name = `:${5000 + (process.pid % 10_000)}`;
  // Xvfb writes its number to the given channel once it takes connections, so this turns true only
  // when a program can start on it.
  let isUp = false;
  const display = desktop.session.start('second-display', 'Xvfb', [name, '-displayfd', '3', '-nolisten', 'tcp'], {
    onTold: () => {
      isUp = true;
    },
  });
  await until('a second display', () => isUp);
  murvo.environment.DISPLAY = name;
  await murvo.start();
  await environment(murvo, 'report.globalKeysActive');
  display.child.kill('SIGKILL');
  await until('the end of every process', () => murvo.processes().length === 0);
});

test('no typed letter is ever told, not even to the log of the keys', async ({ desktop, murvo }) => {
  murvo.environment.MURVO_DEBUG_KEYS = '1';
  await murvo.start();
  await environment(murvo, 'report.globalKeysActive');
  await desktop.input.type('Secret');
  // Comes after the letters as an end mark: once it is in the log, they have been dealt with.
  await desktop.input.press(LEFT_CONTROL);
  await murvo.waitForLog('(Ctrl)');
  const keys = [...murvo.log().matchAll(/key(?:down|up) .*\((.*)\)/g)].map(([, name]) => name);
  // Shift comes from the capital S. The letters themselves must add no name, whatever their
  // number.
  expect(new Set(keys)).toEqual(new Set(['Shift', 'Ctrl']));
});
