import { createRequire } from 'node:module';
import { reasonOf } from '../core/errors';
import { isRecord } from '../core/records';
import { steadyNow } from '../core/steady-clock';
import { debugKeys, triggerKeys } from '../core/trigger-keys';
import { loadX11 } from '../platform/x11-library';
import { tidyProcess } from '../shell/tidy';
import type { HookInput, HookMessage } from './input-hook';
import { listenToDevices } from './input-hook-devices';
import { holdButton, listenToDisplay } from './input-hook-x11';

/**
 * Sees every key of the session, in a process of its own: the native hook ends whatever process it runs in when the
 * display goes away. Only the Control keys and the mouse's side buttons ever leave it; of the others, that something was
 * pressed.
 */

const MAIN_BUTTONS = 3;
/** Nobody needs to be woken for every letter of a long text. */
const MOST_PRESSES = 50;
/** By then all that a start needs has been used. */
const TIDY_AFTER_MS = 10_000;

let presses = 0;
let ownButton: unknown = null;
let letGoOfButton = () => {};

const tell = (message: HookMessage, told = () => {}) => process.send?.(message, told);

function tellInput(input: HookInput): void {
  if (input.input === 'press') presses += 1;
  if (input.input !== 'press' || presses <= MOST_PRESSES) tell(input);
}

function requireDisplay(): void {
  // Without a display, loading the hook alone would end the process.
  const x11 = loadX11();
  const display = x11.open();
  if (!display) throw new Error('cannot open the X display');
  x11.close(display);
}

function listen(): void {
  if (process.platform !== 'linux') {
    listenToDesktop(tellInput);
  } else if (process.argv[2] === 'wayland') {
    listenToDevices(tellInput);
  } else {
    requireDisplay();
    const isHeard = listenToDisplay(tellInput);
    // The log's numbers are those of the other hook.
    if (!isHeard || debugKeys()) listenToDesktop(isHeard ? () => {} : tellInput);
  }
}

function listenToDesktop(heard: (input: HookInput) => void): void {
  const { uIOhook, UiohookKey }: typeof import('uiohook-napi') = createRequire(import.meta.url)('uiohook-napi');
  const keys = triggerKeys(UiohookKey);
  const sides = new Map([
    [keys.PTT_LEFT_KEYCODE, 'left'],
    [keys.PTT_RIGHT_KEYCODE, 'right'],
  ] as const);
  const logged = debugKeys();

  function keyMoved(input: 'keydown' | 'keyup', keycode: number): void {
    const key = sides.get(keycode);
    if (key) heard({ input, key, at: steadyNow() });
    else if (input === 'keydown') heard({ input: 'press', at: steadyNow() });
    const line = logged && keys.debugLine(input, keycode);
    if (line) tell({ log: line });
  }
  function buttonMoved(input: 'mousedown' | 'mouseup', button: unknown): void {
    const number = Number(button);
    if (number < 1 || number > MAIN_BUTTONS) heard({ input, button: number, at: steadyNow() });
    else if (input === 'mousedown') heard({ input: 'press', at: steadyNow() });
  }
  uIOhook.on('keydown', ({ keycode }) => keyMoved('keydown', keycode));
  uIOhook.on('keyup', ({ keycode }) => keyMoved('keyup', keycode));
  uIOhook.on('mousedown', ({ button }) => buttonMoved('mousedown', button));
  uIOhook.on('mouseup', ({ button }) => buttonMoved('mouseup', button));
  uIOhook.start();
}

function own(button: unknown): void {
  if (button === ownButton) return;
  ownButton = button;
  letGoOfButton();
  letGoOfButton = () => {};
  // Compositors let nobody do that.
  if (typeof button !== 'number' || process.platform !== 'linux' || process.argv[2] === 'wayland') return;
  try {
    letGoOfButton = holdButton(button);
  } catch (failure) {
    tell({ log: `mouse: side button ${button} reaches the windows too: ${reasonOf(failure)}` });
  }
}

// The hook's own thread would keep the process alive, or crash it on an orderly way out.
const end = () => process.kill(process.pid, 'SIGKILL');

process.title = 'murvo-keys';
process.on('disconnect', end);
process.on('message', (message) => {
  if (message === 'count') presses = 0;
  if (!isRecord(message)) return;
  own(message.ownButton);
  tell({ alive: true });
});
try {
  listen();
  tell({ listening: true });
  setTimeout(tidyProcess, TIDY_AFTER_MS).unref();
} catch (failure) {
  tell({ failed: reasonOf(failure) }, end);
}
