import { createRequire } from 'node:module';
import { reasonOf } from '../core/errors';
import { debugKeys, triggerKeys } from '../core/trigger-keys';
import { loadX11 } from '../platform/x11-library';
import type { HookMessage } from './input-hook';
import { listenToDevices } from './input-hook-devices';
import { listenToDisplay } from './input-hook-x11';

/**
 * Sees every key of the session, in a process of its own: the native hook ends whatever process it runs in when the
 * display goes away. Only the Control keys and the mouse's side buttons ever leave it; of the others, that something was
 * pressed.
 */

const MAIN_BUTTONS = 3;

const tell = (message: HookMessage, told = () => {}) => process.send?.(message, told);

function requireDisplay(): void {
  // Without a display, loading the hook alone would end the process.
  const x11 = loadX11();
  const display = x11.open();
  if (!display) throw new Error('cannot open the X display');
  x11.close(display);
}

function listen(): void {
  if (process.platform === 'linux' && process.argv[2] === 'wayland') listenToDevices(tell);
  else listenToDesktop();
}

function listenToDesktop(): void {
  if (process.platform === 'linux') requireDisplay();
  const { uIOhook, UiohookKey }: typeof import('uiohook-napi') = createRequire(import.meta.url)('uiohook-napi');
  const keys = triggerKeys(UiohookKey);
  const sides = new Map([
    [keys.PTT_LEFT_KEYCODE, 'left'],
    [keys.PTT_RIGHT_KEYCODE, 'right'],
  ] as const);
  const logged = debugKeys();
  // Most displays tell it themselves, and whose key it is.
  const tellOnce = process.platform === 'linux' && listenToDisplay(tell) ? () => {} : tell;

  function keyMoved(input: 'keydown' | 'keyup', keycode: number): void {
    const key = sides.get(keycode);
    if (key) tellOnce({ input, key, at: Date.now() });
    else if (input === 'keydown') tellOnce({ input: 'press', at: Date.now() });
    const line = logged && keys.debugLine(input, keycode);
    if (line) tell({ log: line });
  }
  function buttonMoved(input: 'mousedown' | 'mouseup', button: unknown): void {
    const number = Number(button);
    if (number < 1 || number > MAIN_BUTTONS) tell({ input, button: number, at: Date.now() });
    else if (input === 'mousedown') tellOnce({ input: 'press', at: Date.now() });
  }
  uIOhook.on('keydown', ({ keycode }) => keyMoved('keydown', keycode));
  uIOhook.on('keyup', ({ keycode }) => keyMoved('keyup', keycode));
  uIOhook.on('mousedown', ({ button }) => buttonMoved('mousedown', button));
  uIOhook.on('mouseup', ({ button }) => buttonMoved('mouseup', button));
  uIOhook.start();
}

// The hook's own thread would keep the process alive, or crash it on an orderly way out.
const end = () => process.kill(process.pid, 'SIGKILL');

process.title = 'murvo-keys';
process.on('disconnect', end);
process.on('message', () => tell({ alive: true }));
try {
  listen();
  tell({ listening: true });
} catch (failure) {
  tell({ failed: reasonOf(failure) }, end);
}
