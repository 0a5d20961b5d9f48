import { expect, it } from 'vitest';
import { mouseAccelFor, mouseButtonFromAccel } from './constants';
import { triggerKeys } from './trigger-keys';

it('reads a side button out of the shortcut setting, exactly', () => {
  expect(['Mouse4', 'Mouse5', 'Mouse3', 'mouse4', 'Mouse4 ', undefined].map(mouseButtonFromAccel)).toEqual([
    4,
    5,
    null,
    null,
    null,
    null,
  ]);
  expect(mouseButtonFromAccel(mouseAccelFor(5))).toBe(5);
});

it('names modifier keys for the log, and nothing that is typed', () => {
  const keys = triggerKeys({ A: 30, Ctrl: 29, CtrlRight: 3613 });
  expect(keys.debugLine('keydown', 3613)).toBe('keydown keycode=3613 (CtrlRight)');
  expect(keys.debugLine('keyup', 29)).toBe('keyup   keycode=29 (Ctrl)');
  expect(keys.debugLine('keydown', 30)).toBeNull();
});
