import path from 'node:path';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { IconImage } from '../platform/tray-linux-icon';
import type { Picture, Shell, ShellApp } from '../shell/contract';

export interface TrayIconPorts {
  shell: Pick<Shell, 'pictures' | 'colours'> & { app: Pick<ShellApp, 'folders'> };
  logger: Pick<Logger, 'warn'>;
  platform: string;
}

/** These keep their bar dark whatever the colour scheme says. */
const hasDarkBar = (desktop = '') => /gnome|unity|sway/i.test(desktop) && !/classic/i.test(desktop);

export function createTrayIcons({ shell, logger, platform }: TrayIconPorts) {
  const { program, resources } = shell.app.folders;
  const mac = platform === 'darwin';

  /** The program's own icon in full colour; also the picture of a dragged file. */
  function appIconImage(size: number): Picture {
    const files = [program, resources]
      .flatMap((folder) => folder ?? [])
      .map((f) => path.join(f, 'assets/icon_512.png'));
    for (const file of files) {
      try {
        const picture = shell.pictures.fromFile(file);
        if (!picture.isEmpty()) return picture.resize(size, size);
      } catch {
        // The next place may have it.
      }
    }
    logger.warn(`app icon missing at ${files.join(' | ')}`);
    return shell.pictures.fromPng(new Uint8Array());
  }

  function glyph(): Picture {
    const dark = shell.colours.isDark() || hasDarkBar(process.env.XDG_CURRENT_DESKTOP);
    const name = mac ? 'trayTemplate' : dark ? 'trayWhite' : 'trayBlack';
    const read = (file: string) => shell.pictures.fromFile(path.join(program, 'assets/tray', file));
    const picture = read(`${name}.png`).withDouble(read(`${name}@2x.png`));
    return mac ? picture.asTemplate() : picture;
  }

  return {
    appIconImage,

    /** The tray is never left without a picture to click on. */
    trayIcon(): Picture {
      try {
        const picture = glyph();
        if (!picture.isEmpty()) return picture;
        logger.warn('tray glyph came back empty; falling back to the app icon');
      } catch (failure) {
        logger.warn(`tray glyph unreadable: ${reasonOf(failure)}`);
      }
      return appIconImage(mac ? 18 : 24);
    },
  };
}

/** The pixels of a square picture at both densities. */
export function iconImages(picture: Picture): IconImage[] {
  const images = ([1, 2] as const).map((scale) => {
    const bgra = picture.bitmap(scale);
    const side = Math.round(Math.sqrt(bgra.length / 4));
    return { width: side, height: side, bgra };
  });
  return images.filter(
    ({ width, bgra }, index) => width > 0 && bgra.length === width * width * 4 && images[index - 1]?.width !== width,
  );
}
