import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { X11Library } from './x11-library';
import { createTyping } from './x11-typing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const [CONTROL, SHIFT, FIRST_KEY, LAST_KEY, FREE_KEY] = [37, 50, 97, 122, 200];
/** By layout: each key has a small letter and its capital. */
const LETTERS = ['abcdefghijklmnopqrstuvwxyz', 'абвгдежзийклмнопрстуфхцчшщ'];

/** A keyboard with two layouts, one unused key, and a window that takes the letters. */
function keyboard() {
  const state = { layout: 0, isCapsLocked: false, holdsModifier: false };
  const lent = new Map<number, string[]>();
  const window = { text: '', shift: false, inFront: 1 };
  const charAt = (code: number, layout: number, level: number) => {
    const letter = LETTERS[layout]?.[code - FIRST_KEY] ?? '';
    return lent.get(code)?.[level] ?? (level === 0 ? letter : level === 1 ? letter.toUpperCase() : '');
  };
  const isUsed = (code: number) => (code >= FIRST_KEY && code <= LAST_KEY) || code === FREE_KEY;
  const x: Partial<X11Library> = {
    flush() {},
    focus: () => window.inFront,
    activeWindow: () => window.inFront,
    keysDown: () => 'none',
    keysym: (name) => (name === 'Shift_L' ? SHIFT : 0),
    keycode: (_display, keysym) => keysym,
    keyboardState: () => ({ ...state }),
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
        const capital = window.shift !== state.isCapsLocked;
        window.text += state.holdsModifier ? '!' : charAt(code, state.layout, capital ? 1 : 0);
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

it('types no letter into a window that comes to the front meanwhile', async () => {
  const { window, typing } = keyboard();
  const typed = typing.type('abcdefgh');
  await vi.advanceTimersByTimeAsync(4);
  window.inFront = 2;
  await vi.runAllTimersAsync();
  expect(await typed).toMatchObject({ ok: false, begun: true });
  expect(window.text).toBe('abcd');
});

it('types nothing when a letter has no place on the keyboard', async () => {
  const { window, typing } = keyboard();
  expect(await typing.type('aéß')).toMatchObject({ ok: false });
  expect(window.text).toBe('');
});
