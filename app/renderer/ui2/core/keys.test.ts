import { expect, it } from 'vitest';
import { createRepeats, macKeyLabel } from './keys';

it.each([
  ['Ctrl+Shift+Space', '⌃⇧Space'],
  ['Command + Alt + Return', '⌥⌘↩'],
  ['Control', '⌃'],
  ['Escape', '⎋'],
  ['F9', 'F9'],
])('writes %s as a Mac does', (accelerator, label) => {
  expect(macKeyLabel(accelerator)).toBe(label);
});

it.each([
  ['a repeat told as a release and a press', 'Space', 112, true],
  ['a second press', 'Space', 190, false],
  ['another key pressed right after', 'Enter', 112, false],
])('knows a held key: %s', (_case, code, timeStamp, isHeld) => {
  const { released, isRepeat } = createRepeats();
  released({ code: 'Space', timeStamp: 100 });
  expect(isRepeat({ code, timeStamp, repeat: false })).toBe(isHeld);
});
