import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { X11Library } from './x11-library';
import { createTyping } from './x11-typing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const [CONTROL, SHIFT, FIRST_KEY, LAST_KEY] = [37, 50, 97, 122];
const FREE_KEYS = [200, 201, 202, 203];
/** By layout: each key has a small letter and its capital. */
const LETTERS = ['abcdefghijklmnopqrstuvwxyz', 'абвгдежзийклмнопрстуфхцчшщ'];

const BUSY_MS = 30;

/** A keyboard with two layouts and some unused keys, and a busy window that takes the letters. */
function keyboard(freeKeys = FREE_KEYS) {
  const state = { layout: 0, isCapsLocked: false, holdsModifier: false };
  const lent = new Map<number, string[]>();
  const window = { text: '', shift: false, inFront: 1, isLocked: false };
  const charAt = (code: number, layout: number, level: number) => {
    const letter = LETTERS[layout]?.[code - FIRST_KEY] ?? '';
    return lent.get(code)?.[level] ?? (level === 0 ? letter : level === 1 ? letter.toUpperCase() : '');
  };
  const isUsed = (code: number) => (code >= FIRST_KEY && code <= LAST_KEY) || freeKeys.includes(code);
  const x: Partial<X11Library> = {
    flush() {},
    focus: () => window.inFront,
    activeWindow: () => window.inFront,
    keysDown: () => 'none',
    keysym: (name) => (name === 'Shift_L' ? SHIFT : 0),
    keycode: (_display, keysym) => keysym,
    keyboardState: () => ({ ...state }),
    useOwnKeyboard() {},
    useLayout(_display, layout) {
      state.layout = layout;
    },
    symbolAt: (_display, code, layout, level) => (isUsed(code) ? (charAt(code, layout, level).codePointAt(0) ?? 0) : 1),
    setSymbols: (_display, code, ...symbols) =>
      void lent.set(
        code,
        symbols.map((one) => String.fromCodePoint(one)),
      ),
    charOf: (keysym) => (keysym > 1 ? String.fromCodePoint(keysym) : ''),
    symbolOf: (char) => char.codePointAt(0) ?? 0,
    fakeKey(_display, code, press) {
      if (code === SHIFT) window.shift = press === 1;
      else if (code === CONTROL) state.holdsModifier = press === 1;
      else if (press) {
        const [layout, level] = [state.layout, window.shift !== state.isCapsLocked ? 1 : 0];
        const letter = () => charAt(code, layout, level);
        const typed = state.holdsModifier ? () => '!' : letter;
        setTimeout(() => {
          window.text += typed();
        }, BUSY_MS);
      }
      return 1;
    },
  };
  const typing = createTyping({
    x: x as X11Library,
    display: {},
    modifiers: [SHIFT, CONTROL],
  });
  return { state, window, typing };
}

it('types the same text whatever the person presses meanwhile', async () => {
  const { state, window, typing } = keyboard();
  const typed = typing.type('AbcdДомé');
  await vi.advanceTimersByTimeAsync(4);
  state.holdsModifier = true;
  await vi.advanceTimersByTimeAsync(500);
  expect(window.text).toBe('Abcd');
  Object.assign(state, { holdsModifier: false, isCapsLocked: true, layout: 1 });
  await vi.runAllTimersAsync();
  expect(await typed).toEqual({ ok: true });
  expect(window.text).toBe('AbcdДомé');
  expect(state.layout).toBe(1);
});

it.each([
  ['into a window that comes to the front meanwhile', { inFront: 2 }],
  ['into the lock that comes over it', { isLocked: true }],
])('types no letter %s', async (_where, change) => {
  const { window, typing } = keyboard();
  const typed = typing.type('abcdefgh', () => (window.isLocked ? 'the screen is locked' : null));
  await vi.advanceTimersByTimeAsync(4);
  Object.assign(window, change);
  await vi.runAllTimersAsync();
  expect(await typed).toMatchObject({ ok: false, begun: true });
  expect(window.text).toBe('abcd');
});

it('lends few keys to many letters, each until the window has read it', async () => {
  const { window, typing } = keyboard();
  const typed = typing.type('aéßÑñçøåé');
  await vi.runAllTimersAsync();
  expect(await typed).toEqual({ ok: true });
  expect(window.text).toBe('aéßÑñçøåé');
});

it('types nothing when a letter has no place on the keyboard', async () => {
  const { window, typing } = keyboard([]);
  expect(await typing.type('aé')).toMatchObject({ ok: false });
  await vi.runAllTimersAsync();
  expect(window.text).toBe('');
});
