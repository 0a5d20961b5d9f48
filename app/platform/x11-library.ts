import { createRequire } from 'node:module';

/** A connection to the display. Only the library knows what is behind it. */
export type Display = object;

/** The few calls of libX11 and libXtst that key chords need. */
export interface X11Library {
  open(): Display | null;
  close(display: Display): void;
  flush(display: Display): void;
  sync(display: Display): void;
  /** Whether the display takes synthetic keys. */
  takesKeys(display: Display): boolean;
  /** The window that has the focus, as the window manager tells it; 0 when it does not. */
  activeWindow(display: Display): number;
  /** A key is down, other than the modifiers that every chord lets go of. */
  keyIsDown(display: Display): boolean;
  /** 0 when no key has that name. */
  keysym(name: string): number;
  /** 0 when no key of the keyboard carries it. */
  keycode(display: Display, keysym: number): number;
  /** 0 when the display refused. */
  fakeKey(display: Display, keycode: number, press: 0 | 1): number;
}

const CORE_KEYBOARD = 0x100;
const LAST_LETTER = 0xff;
const KEYCODES = { first: 8, last: 255 };
/** The symbols of Shift, Control and Caps Lock. */
const HARMLESS = { first: 0xffe1, last: 0xffe6 };

/** Throws when a library is missing. */
export function loadX11(): X11Library {
  // Loaded here and not at the top: other systems, and the program's start, never pay for it.
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const x11 = koffi.load('libX11.so.6');
  const xtst = koffi.load('libXtst.so.6');
  const connection = koffi.pointer(koffi.opaque());
  const flags = koffi.out(koffi.pointer('int'));
  const numbers = koffi.out(koffi.pointer('ulong'));

  // Without handlers of our own, one protocol error or a dead server ends the whole process. A harmless native
  // function serves: a JavaScript one could be called on a foreign thread.
  const quiet = x11.symbol('XConnectionNumber');
  x11.func('XSetErrorHandler', 'void *', ['void *'])(quiet);
  x11.func('XSetIOErrorHandler', 'void *', ['void *'])(quiet);
  let surviveDeadServer = (_display: Display) => {};
  try {
    const setExitHandler = x11.func('XSetIOErrorExitHandler', 'void', [connection, 'void *', 'void *']);
    surviveDeadServer = (display) => setExitHandler(display, quiet, null);
  } catch {
    // libX11 before 1.7
  }

  const open = x11.func('XOpenDisplay', connection, ['str']);
  const close = x11.func('XCloseDisplay', 'int', [connection]);
  const flush = x11.func('XFlush', 'int', [connection]);
  const sync = x11.func('XSync', 'int', [connection, 'int']);
  const root = x11.func('XDefaultRootWindow', 'ulong', [connection]);
  const atom = x11.func('XInternAtom', 'ulong', [connection, 'str', 'int']);
  const property = x11.func('XGetWindowProperty', 'int', [
    ...[connection, 'ulong', 'ulong', 'long', 'long', 'int', 'ulong'],
    ...[numbers, flags, numbers, numbers, koffi.out(koffi.pointer('ulong *'))],
  ]);
  const free = x11.func('XFree', 'int', ['void *']);
  const keysymOf = x11.func('XStringToKeysym', 'ulong', ['str']);
  const keycodeOf = x11.func('XKeysymToKeycode', 'uint8', [connection, 'ulong']);
  const keyboardState = x11.func('XkbGetState', 'int', [connection, 'uint', 'void *']);
  const keysymAt = x11.func('XkbKeycodeToKeysym', 'ulong', [connection, 'uint8', 'int', 'int']);
  const queryKeymap = x11.func('XQueryKeymap', 'int', [connection, 'void *']);
  const fakeKey = xtst.func('XTestFakeKeyEvent', 'int', [connection, 'uint', 'int', 'ulong']);
  const extension = xtst.func('XTestQueryExtension', 'int', [connection, flags, flags, flags, flags]);

  /** With two Latin layouts the plain lookup may name a key that means another letter in the active one. */
  const letterInActiveLayout = (display: Display, keysym: number): number => {
    if (keysym > LAST_LETTER) return 0;
    const state = Buffer.alloc(64);
    if (keyboardState(display, CORE_KEYBOARD, state) !== 0) return 0;
    const layout = state[0] ?? 0;
    for (let code = KEYCODES.first; code <= KEYCODES.last; code++) {
      if (Number(keysymAt(display, code, layout, 0)) === keysym) return code;
    }
    return 0;
  };

  return {
    open() {
      const display: Display | null = open(null);
      if (display) surviveDeadServer(display);
      return display;
    },
    close: (display) => close(display),
    flush: (display) => flush(display),
    sync: (display) => sync(display, 0),
    takesKeys: (display) => extension(display, [0], [0], [0], [0]) !== 0,
    activeWindow(display) {
      const [count, data] = [[0], [null]];
      const name = atom(display, '_NET_ACTIVE_WINDOW', 0);
      property(display, root(display), name, 0, 1, 0, 0, [0], [0], count, [0], data);
      if (!data[0]) return 0;
      const window = count[0] ? Number(koffi.decode(data[0], 'ulong')) : 0;
      free(data[0]);
      return window;
    },
    keyIsDown(display) {
      const keys = Buffer.alloc(32);
      queryKeymap(display, keys);
      for (let code = KEYCODES.first; code <= KEYCODES.last; code++) {
        if (((keys[code >> 3] ?? 0) & (1 << (code & 7))) === 0) continue;
        const symbol = Number(keysymAt(display, code, 0, 0));
        if (symbol < HARMLESS.first || symbol > HARMLESS.last) return true;
      }
      return false;
    },
    keysym: (name) => Number(keysymOf(name)),
    keycode: (display, keysym) => letterInActiveLayout(display, keysym) || keycodeOf(display, keysym),
    fakeKey: (display, keycode, press) => fakeKey(display, keycode, press, 0),
  };
}
