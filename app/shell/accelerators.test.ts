import { describe, expect, it } from 'vitest';
import { parseAccelerator } from './accelerators';

const [SHIFT, CONTROL, ALT, SUPER] = [1, 4, 8, 64];

describe('parseAccelerator', () => {
  it.each([
    ['Control+Shift+Space', CONTROL | SHIFT, 0x20],
    ['super + alt + a', SUPER | ALT, 0x61],
    ['CmdOrCtrl+Q', CONTROL, 0x71],
    ['F24', 0, 0xffd5],
    ['Alt+num7', ALT, 0xffb7],
    ['Control+;', CONTROL, 0x3b],
    ['Control++', CONTROL, 0x2b],
    ['+', 0, 0x2b],
  ])('reads %s', (text, modifiers, symbol) => {
    expect(parseAccelerator(text)).toEqual({ modifiers, symbol });
  });

  it.each(['', 'Control', 'Control+', 'Hyper+A', 'Control+Foo', 'A+B', 'é'])('throws for "%s"', (text) => {
    expect(() => parseAccelerator(text)).toThrow('no such shortcut');
  });
});
