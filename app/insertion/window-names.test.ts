import { expect, it } from 'vitest';
import { macWindowKind, windowKind } from '../platform/window-kinds';
import { createWindowNames } from './window-names';

it.each([
  ['linux', 'Google-chrome', 'Chrome', false],
  ['linux', 'codeblocks', 'VS Code', false],
  ['linux', 'org.kde.kate', 'Kate', false],
  ['linux', 'kgx', 'Terminal', true],
  ['linux', 'Mate-terminal', 'Terminal', true],
  ['win32', 'windowsterminal', 'Terminal', true],
  ['darwin', 'com.googlecode.iterm2', 'iTerm', true],
  ['darwin', 'com.example.codes', 'Código', false],
] as const)('on %s, "%s" is %s', (id, cls, name, terminal) => {
  const names = createWindowNames({
    id,
    windowKind: id === 'darwin' ? macWindowKind : windowKind,
    appInfo: () => ({ id: '', name: 'Código', path: '', pid: 1 }),
  });
  expect(names.appOfClass(cls)).toMatchObject({ name, cls: cls.toLowerCase() });
  expect(names.isTerminalClass(cls)).toBe(terminal);
  expect(names.appOfClass('')).toBeNull();
});
