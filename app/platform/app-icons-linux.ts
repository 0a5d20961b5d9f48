import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterLastDot } from './known-apps';

const SIZES = ['128x128', '256x256', '96x96', '64x64', '48x48', 'scalable', '512x512', '32x32'];
const MAX_BYTES = 300 * 1024;

export interface IconFolders {
  /** Desktop entries; the first one found for a program counts, so the person's own come first. */
  entries: readonly string[];
  themes: readonly string[];
  pixmaps: string;
}

export const iconFolders = (home = homedir()): IconFolders => ({
  entries: [
    join(home, '.local/share/applications'),
    '/usr/share/applications',
    '/usr/local/share/applications',
    '/var/lib/snapd/desktop/applications',
    '/var/lib/flatpak/exports/share/applications',
    join(home, '.local/share/flatpak/exports/share/applications'),
  ],
  themes: [
    join(home, '.local/share/icons/hicolor'),
    join(home, '.icons/hicolor'),
    '/usr/share/icons/hicolor',
    '/usr/share/icons/Yaru',
    '/var/lib/flatpak/exports/share/icons/hicolor',
    join(home, '.local/share/flatpak/exports/share/icons/hicolor'),
  ],
  pixmaps: '/usr/share/pixmaps',
});

interface EntryIndex {
  byClass: Map<string, string>;
  byFile: Map<string, string>;
}

/** Finds the icon of a window class through its desktop entry. Entries are read once a run, each class is sought once. */
export function createLinuxIcons(folders: IconFolders): (cls: string) => string | null {
  const found = new Map<string, string | null>();
  let index: EntryIndex | undefined;
  return (cls) => {
    const known = found.get(cls);
    if (known !== undefined) return known;
    index ??= readEntries(folders.entries);
    const name = iconName(cls, index);
    const file = name ? iconFile(name, folders) : null;
    const url = file ? dataUrl(file) : null;
    found.set(cls, url);
    return url;
  };
}

function readEntries(folders: readonly string[]): EntryIndex {
  const index: EntryIndex = { byClass: new Map(), byFile: new Map() };
  const add = (map: Map<string, string>, key: string, icon: string) => {
    if (key && !map.has(key)) map.set(key, icon);
  };
  for (const folder of folders) {
    for (const file of orNone(() => readdirSync(folder)) ?? []) {
      if (!file.endsWith('.desktop')) continue;
      const text = orNone(() => readFileSync(join(folder, file), 'utf8')) ?? '';
      // Actions have groups of their own, with icons of their own.
      const main = text.split(/^\[(?!Desktop Entry\])/m, 1)[0] ?? '';
      const icon = /^Icon=(.*)$/m.exec(main)?.[1]?.trim();
      if (!icon) continue;
      const cls = /^StartupWMClass=(.*)$/m.exec(main)?.[1]?.trim() ?? '';
      add(index.byClass, cls.toLowerCase(), icon);
      add(index.byFile, file.slice(0, -'.desktop'.length).toLowerCase(), icon);
    }
  }
  return index;
}

function iconName(cls: string, { byClass, byFile }: EntryIndex): string | null {
  const key = cls.trim().toLowerCase();
  if (!key) return null;
  const tail = afterLastDot(key);
  const exact = byClass.get(key) ?? byClass.get(tail) ?? byFile.get(key) ?? byFile.get(tail);
  if (exact) return exact;
  // The class "gnome-terminal" belongs to the entry "org.gnome.Terminal".
  for (const [file, icon] of byFile) {
    const name = afterLastDot(file);
    if (name.length >= 4 && (key.includes(name) || (tail && name.includes(tail)))) return icon;
  }
  return /terminal|console|kgx/.test(key) ? 'utilities-terminal' : null;
}

function iconFile(name: string, { themes, pixmaps }: IconFolders): string | null {
  if (name.startsWith('/')) return existsSync(name) ? name : null;
  const files = [`${name}.png`, `${name}.svg`];
  const candidates = [
    ...themes.flatMap((theme) => SIZES.flatMap((size) => files.map((file) => join(theme, size, 'apps', file)))),
    ...files.map((file) => join(pixmaps, file)),
  ];
  // These two keep their logo beside the program.
  if (name.includes('google-chrome')) candidates.push('/opt/google/chrome/product_logo_128.png');
  if (name.includes('chrome-remote-desktop')) {
    candidates.push('/opt/google/chrome-remote-desktop/chrome-remote-desktop.png');
  }
  return candidates.find((file) => existsSync(file)) ?? null;
}

function dataUrl(file: string): string | null {
  return orNone(() => {
    const stats = statSync(file);
    if (!stats.isFile() || stats.size > MAX_BYTES) return null;
    const type = file.endsWith('.svg') ? 'svg+xml' : 'png';
    return `data:image/${type};base64,${readFileSync(file).toString('base64')}`;
  });
}

function orNone<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
