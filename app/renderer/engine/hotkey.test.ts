import { beforeEach, expect, it } from 'vitest';
import { accelOf, type KeyPress, neededFor } from './accelerator';
import { createHotkey } from './hotkey';

const press = (code: string, key: string, held: Partial<KeyPress> = {}): KeyPress => ({
  code,
  key,
  ctrlKey: false,
  shiftKey: false,
  altKey: false,
  metaKey: false,
  ...held,
});

it.each<[string, KeyPress, string | null]>([
  ['a letter under another layout', press('KeyK', 'л', { ctrlKey: true, altKey: true }), 'Control+Alt+K'],
  ['a letter that lies elsewhere in this country', press('KeyQ', 'a', { ctrlKey: true }), 'Control+A'],
  ['the modifiers in one order', press('Digit1', '!', { metaKey: true, shiftKey: true }), 'Shift+Super+1'],
  ['the keypad apart from the other keys', press('NumpadAdd', '+', { ctrlKey: true }), 'Control+numadd'],
  ['a keypad digit', press('Numpad4', '4'), 'num4'],
  ['a key without a place of its own', press('IntlBackslash', '<'), '<'],
  ['a modifier alone', press('ShiftRight', 'Shift', { shiftKey: true }), null],
  ['a key that has no name', press('Unidentified', 'Dead'), null],
])('names a shortcut: %s', (_case, event, accelerator) => {
  expect(accelOf(event, false)).toBe(accelerator);
});

it.each([
  ['Control+C', false, 'editing'],
  ['Control+Shift+C', false, null],
  ['Command+V', true, 'editing'],
  ['Control+V', true, 'editing'],
  ['Super+V', false, null],
  ['A', false, 'typing'],
  ['Shift+/', false, 'typing'],
  ['Return', false, 'typing'],
  ['Shift+Space', false, null],
  ['Alt+A', false, null],
  ['F9', false, null],
  ['num4', false, null],
])('leaves people what they write with: %s, on a Mac %s', (accelerator, isMac, need) => {
  expect(neededFor(accelerator, isMac)).toBe(need);
});

let done: string[];
let page: EventTarget;
let capturedByMouse: (accel: string) => void;

function newHotkey() {
  return createHotkey({
    api: {
      platform: 'linux',
      setHotkeyCapturing: async (on) => {
        done.push(on ? 'released' : 'held');
        return { ok: true };
      },
      onHotkeyCaptured(heard) {
        capturedByMouse = heard;
      },
    },
    page: page as Window,
    saveSettings: async ({ globalShortcut }) => void done.push(`saved ${globalShortcut}`),
    refused: (need) => done.push(`needed for ${need}`),
  });
}

function type(code: string, key: string, held: Partial<KeyPress> = {}) {
  const event = Object.assign(new Event('keydown', { cancelable: true }), press(code, key, held));
  page.dispatchEvent(event);
  return event.defaultPrevented;
}

beforeEach(() => {
  done = [];
  page = new EventTarget();
});

it('stores the next shortcut that may be one, and only then holds the keys again', async () => {
  const hotkey = newHotkey();
  await hotkey.toggle();
  type('ControlLeft', 'Control', { ctrlKey: true });
  type('KeyC', 'с', { ctrlKey: true });
  expect(type('KeyK', 'л', { ctrlKey: true })).toBe(true);
  await new Promise((resolve) => setTimeout(resolve));
  expect(done).toEqual(['released', 'needed for editing', 'saved Control+K', 'held']);
  expect([hotkey.capturing(), type('KeyK', 'л')]).toEqual([false, false]);
});

it.each<[string, (hotkey: ReturnType<typeof newHotkey>) => void]>([
  ['Escape', () => type('Escape', 'Escape')],
  ['a second press of the field', (hotkey) => hotkey.toggle()],
  ['another window coming to the front', () => page.dispatchEvent(new Event('blur'))],
])('never leaves the dictation key dead: %s ends a capture', async (_case, leave) => {
  const hotkey = newHotkey();
  await hotkey.toggle();
  leave(hotkey);
  expect(done).toEqual(['released', 'held']);
  expect(hotkey.capturing()).toBe(false);
});

it('ends with a side button that the main process has stored', async () => {
  const hotkey = newHotkey();
  await hotkey.toggle();
  capturedByMouse('Mouse4');
  expect([hotkey.capturing(), done]).toEqual([false, ['released']]);
});
