import { expect, it } from 'vitest';
import { macKeyLabel } from './keys';

it.each([
  ['Ctrl+Shift+Space', '⌃⇧Space'],
  ['Command + Alt + Return', '⌥⌘↩'],
  ['Control', '⌃'],
  ['Escape', '⎋'],
  ['F9', 'F9'],
])('writes %s as a Mac does', (accelerator, label) => {
  expect(macKeyLabel(accelerator)).toBe(label);
});
