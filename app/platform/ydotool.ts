import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import type { InputResult, RunOptions, X11Input } from './contract';
import { hasBinary, run } from './run';

const CHORDS = ['ctrl+v', 'ctrl+shift+v', 'shift+Insert', 'ctrl+z'] as const;
export type YdotoolChord = (typeof CHORDS)[number];
export const isYdotoolChord = (chord: string): chord is YdotoolChord => CHORDS.some((known) => known === chord);

/** What an American keyboard has on its keys, from the key with this code on. The tool knows no other. */
const KEYS: readonly (readonly [first: number, plain: string, shifted: string])[] = [
  [2, '1234567890-=', '!@#$%^&*()_+'],
  [16, 'qwertyuiop[]', 'QWERTYUIOP{}'],
  [30, `asdfghjkl;'\``, 'ASDFGHJKL:"~'],
  [43, '\\zxcvbnm,./', '|ZXCVBNM<>?'],
  [57, ' ', ' '],
];
const NAMED: Readonly<Record<string, number>> = { ctrl: 29, shift: 42, Insert: 110 };
/** Without its service the older one plugs in a new keyboard for each chord, which the desktop has to notice first. */
const PLUGGED_IN = ['--delay', '250'];
/** X counts its keys from here. */
const FIRST_X_KEY = 8;

/** 0 when it has no such key. */
function americanCode(character: string): number {
  for (const [first, ...rows] of KEYS) {
    const at = Math.max(...rows.map((row) => row.indexOf(character)));
    if (at >= 0) return first + at;
  }
  return 0;
}

function americanLetter(code: number): string {
  const row = KEYS.findLast(([first]) => first <= code);
  return row?.[1][code - row[0]] ?? '';
}

const DEVICE = '/dev/uinput';
const SOCKET = '.ydotool_socket';

function mayWrite(file: string): boolean {
  try {
    accessSync(file, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** The tool that types where no X server does. It has two languages. */
export function createYdotool(x11Input: Pick<X11Input, 'chordKeycodes'>) {
  let asked: Promise<boolean> | undefined;
  let takesCodes: boolean | undefined;

  /** Before version 1.0 it knows keys by name alone, and types each code's first digit. Its help ends with an error there. */
  async function askVersion(): Promise<boolean> {
    asked ??= run('ydotool', ['--help']).then(({ ok }) => ok);
    takesCodes = await asked;
    return takesCodes;
  }

  /** Where these keys lie on the person's own keyboard. */
  function ownCodes(names: readonly string[]): number[] {
    const { codes = [] } = x11Input.chordKeycodes(names.join('+'));
    return codes.map((code) => code - FIRST_X_KEY);
  }

  function codesOf(chord: YdotoolChord): number[] {
    const names = chord.split('+');
    const own = ownCodes(names);
    return names.map((name, place) => {
      const code = own[place] ?? 0;
      return code > 0 ? code : (NAMED[name] ?? americanCode(name));
    });
  }

  function keysOf(chord: YdotoolChord, byCode: boolean): string[] {
    const codes = codesOf(chord);
    if (byCode) return [...codes.map((code) => `${code}:1`), ...codes.toReversed().map((code) => `${code}:0`)];
    return [...PLUGGED_IN, chord.replace(/[a-z]$/, () => americanLetter(codes.at(-1) ?? 0))];
  }

  /** It leaves out what it does not know, and types the letters of other keyboards wrong. */
  function canType(text: string): boolean {
    const characters = [...new Set(text.replace(/[\t\n]/g, ''))];
    const codes = characters.map(americanCode);
    if (codes.includes(0)) return false;
    const own = ownCodes(characters.map((character) => `U${character.charCodeAt(0).toString(16)}`));
    return own.every((code, place) => code === codes[place]);
  }

  async function send(method: string, args: string[], options?: RunOptions): Promise<InputResult> {
    const { ok, error } = await run('ydotool', args, options);
    // The other version may have been installed meanwhile.
    if (!ok) asked = undefined;
    if (ok || isReady()) return { ok, method, error };
    // It says no more than that it has ended.
    return { ok, method, error: takesCodes ? 'ydotoold is not running' : `ydotool may not write to ${DEVICE}` };
  }

  /** It may open its device, or its service does that for it. Newer versions know the second way alone. */
  function isReady(): boolean {
    if (!hasBinary('ydotool')) return false;
    if (takesCodes === undefined) void askVersion();
    const { YDOTOOL_SOCKET, XDG_RUNTIME_DIR = '/tmp' } = process.env;
    const sockets = YDOTOOL_SOCKET ? [YDOTOOL_SOCKET] : [XDG_RUNTIME_DIR, '/tmp'].map((at) => path.join(at, SOCKET));
    return sockets.some(mayWrite) || (takesCodes !== true && mayWrite(DEVICE));
  }

  return {
    isThere: () => hasBinary('ydotool'),
    isReady,
    press: async (chord: YdotoolChord) => send('ydotool', ['key', ...keysOf(chord, await askVersion())]),
    async type(text: string, timeoutMs: number): Promise<InputResult> {
      const method = 'ydotool-type';
      if (!canType(text)) return { ok: false, method, error: 'ydotool can only type English on an English keyboard' };
      const when = (await askVersion()) ? [] : PLUGGED_IN;
      return send(method, ['type', ...when, '--file', '-'], { input: text, timeoutMs });
    },
  };
}
