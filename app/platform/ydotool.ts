import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import type { InputResult, RunOptions } from './contract';
import { americanLetter, type KeyCodes, ONLY_ENGLISH } from './key-codes';
import { handsOff, type TypingOptions } from './own-keyboard';
import { hasBinary, run } from './run';

/** Without its service the older one plugs in a new keyboard for each chord, which the desktop has to notice first. */
const PLUGGED_IN = ['--delay', '250'];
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
export function createYdotool(keys: KeyCodes) {
  let asked: Promise<boolean> | undefined;
  let takesCodes: boolean | undefined;

  /** Before version 1.0 it knows keys by name alone, and types each code's first digit. Its help ends with an error there. */
  async function askVersion(): Promise<boolean> {
    asked ??= run('ydotool', ['--help']).then(({ ok }) => ok);
    takesCodes = await asked;
    return takesCodes;
  }

  function keysOf(chord: string, byCode: boolean): string[] {
    const codes = keys.ofChord(chord);
    if (byCode) return [...codes.map((code) => `${code}:1`), ...codes.toReversed().map((code) => `${code}:0`)];
    return [...PLUGGED_IN, chord.replace(/(?<=\+)[a-z]$/, (own) => americanLetter(codes.at(-1) ?? 0) || own)];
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
    press: async (chord: string) => send('ydotool', ['key', ...keysOf(chord, await askVersion())]),
    async type(text: string, { timeoutMs, holdsBack }: TypingOptions): Promise<InputResult> {
      const method = 'ydotool-type';
      // It leaves out what it does not know, and types the letters of other keyboards wrong.
      if (!keys.ofText(text)) return { ok: false, method, error: ONLY_ENGLISH };
      const when = (await askVersion()) ? [] : PLUGGED_IN;
      const held = await handsOff(holdsBack);
      if (held) return { ok: false, method, error: held };
      return send(method, ['type', ...when, '--file', '-'], { input: text, timeoutMs });
    },
  };
}
