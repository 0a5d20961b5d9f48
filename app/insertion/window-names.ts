import type { PlatformAdapter } from '../platform/contract';
import { afterLastDot, capitalised, macApp, type NamedApp, TERMINAL, unknownApp } from '../platform/known-apps';

interface KnownApp {
  /** Parts of the lower-cased window class or program name. */
  keys: readonly string[];
  name: string;
  c: string;
  l: string;
  /** What the program adds to the end of its window titles. */
  ending?: RegExp;
}

const ending = (text: string) => new RegExp(`\\s*[-–—]\\s*(?:${text})$`, 's');

/** The first row that fits counts. */
const PICK_APPS: readonly KnownApp[] = [
  { keys: ['telegram'], name: 'Telegram', c: '#2AABEE', l: 'T', ending: ending('Telegram.*') },
  {
    keys: ['google-chrome', 'chromium', 'chrome'],
    name: 'Chrome',
    c: '#4285F4',
    l: 'C',
    ending: ending('Google Chrome|Chromium'),
  },
  { keys: ['msedge'], name: 'Edge', c: '#0078D7', l: 'E', ending: ending('.*Microsoft.*Edge') },
  { keys: ['firefox', 'navigator'], name: 'Firefox', c: '#FF7139', l: 'F', ending: ending('Mozilla Firefox') },
  { keys: ['winword'], name: 'Word', c: '#2B579A', l: 'W' },
  { keys: ['scrcpy'], name: 'Phone', c: '#3DDC84', l: 'S' },
  {
    keys: ['code', 'vscodium'],
    name: 'VS Code',
    c: '#0078D4',
    l: 'V',
    ending: ending('Visual Studio Code|VSCodium'),
  },
  { keys: ['slack'], name: 'Slack', c: '#611F69', l: 'S', ending: ending('Slack') },
  { keys: ['discord'], name: 'Discord', c: '#5865F2', l: 'D', ending: ending('Discord') },
  { keys: ['obsidian'], name: 'Obsidian', c: '#7C3AED', l: 'O', ending: ending('Obsidian.*') },
  { keys: ['thunderbird'], name: 'Thunderbird', c: '#0A84FF', l: 'T', ending: ending('Mozilla Thunderbird') },
  { keys: ['libreoffice', 'soffice'], name: 'LibreOffice', c: '#18A303', l: 'L', ending: ending('LibreOffice.*') },
  { keys: ['gedit', 'org.gnome.texteditor', 'gnome-text-editor'], name: 'Text Editor', c: '#E66100', l: 'T' },
  { keys: ['nautilus', 'org.gnome.nautilus'], name: 'Files', c: '#4A86CF', l: 'F' },
  { keys: ['whatsapp'], name: 'WhatsApp', c: '#25D366', l: 'W' },
  { keys: ['zoom'], name: 'Zoom', c: '#2D8CFF', l: 'Z' },
];

export const knownApp = (cls: string, isTerminal: boolean): Omit<KnownApp, 'keys'> | undefined => {
  const key = cls.toLowerCase();
  return PICK_APPS.find(({ keys }) => keys.some((part) => key.includes(part))) ?? (isTerminal ? TERMINAL : undefined);
};

/** Names a program by its window class, program name or, on macOS, bundle id. */
export function createWindowNames(platform: Pick<PlatformAdapter, 'id' | 'appInfo' | 'windowKind'>) {
  const isTerminalClass = (cls: string) => platform.windowKind(cls) === 'terminal';
  return {
    appOfClass(cls: string): NamedApp | null {
      const key = cls.toLowerCase();
      if (!key) return null;
      if (platform.id === 'darwin') return macApp(key, platform.appInfo?.(key)?.name);
      const known = knownApp(key, isTerminalClass(key));
      if (known) return { name: known.name, c: known.c, l: known.l, cls: key };
      return unknownApp(capitalised(afterLastDot(key)), key);
    },
    isTerminalClass,
    macBundlePath: (id: string): string => platform.appInfo?.(id)?.path ?? '',
  };
}
