import { accessSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { Picture } from '../shell/contract';
import { createTrayIcons, iconImages } from './tray-icon';

afterEach(() => void vi.unstubAllEnvs());

function setUp(platform: string, dark: boolean, program = path.resolve('app')) {
  const read: string[] = [];
  const warn = vi.fn();
  const picture = { isEmpty: () => false, withDouble: () => picture, asTemplate: () => picture } as unknown as Picture;
  Object.assign(picture, { resize: () => picture });
  const fromFile = (file: string) => {
    accessSync(file);
    read.push(path.basename(file));
    return picture;
  };
  const icons = createTrayIcons({
    shell: {
      app: { folders: { program, resources: path.resolve('app'), userData: '', home: '', downloads: '' } },
      pictures: { fromFile, fromPng: () => picture },
      colours: { isDark: () => dark, onChange: () => () => {} },
    },
    logger: { warn },
    platform,
  });
  return { icons, read, warn };
}

it.each([
  ['darwin', false, '', 'trayTemplate'],
  ['win32', false, '', 'trayBlack'],
  ['linux', true, 'KDE', 'trayWhite'],
  ['linux', false, 'KDE', 'trayBlack'],
  ['linux', false, 'ubuntu:GNOME', 'trayWhite'],
])('suits the panel of %s, dark %s, %s', (platform, dark, desktop, name) => {
  vi.stubEnv('XDG_CURRENT_DESKTOP', desktop);
  const { icons, read } = setUp(platform, dark);
  icons.trayIcon();
  expect(read).toEqual([`${name}.png`, `${name}@2x.png`]);
});

it('falls back to the application icon', () => {
  const { icons, read, warn } = setUp('linux', true, '/nowhere');
  icons.trayIcon();
  expect(read).toEqual(['icon_512.png']);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('tray glyph unreadable: '));
});

it('gives the pixels of both densities, and one alone where there is no other', () => {
  const picture = (sides: readonly number[]) =>
    ({ bitmap: (scale = 1) => new Uint8Array((sides[scale - 1] ?? 0) ** 2 * 4) }) as Picture;
  const sidesOf = (sides: readonly number[]) => iconImages(picture(sides)).map(({ width }) => width);
  expect([sidesOf([24, 48]), sidesOf([24, 24]), sidesOf([24, 0])]).toEqual([[24, 48], [24], [24]]);
});
