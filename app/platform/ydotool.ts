import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import type { InputResult, RunOptions } from './contract';
import { hasBinary, run } from './run';

/** Linux input event codes, ":1" a press and ":0" a release. */
const CODES = {
  'ctrl+v': ['29:1', '47:1', '47:0', '29:0'],
  'ctrl+shift+v': ['29:1', '42:1', '47:1', '47:0', '42:0', '29:0'],
  'shift+Insert': ['42:1', '110:1', '110:0', '42:0'],
  'ctrl+z': ['29:1', '44:1', '44:0', '29:0'],
};
export type YdotoolChord = keyof typeof CODES;
export const isYdotoolChord = (chord: string): chord is YdotoolChord => Object.hasOwn(CODES, chord);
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
export function createYdotool() {
  let asked: Promise<boolean> | undefined;
  let takesCodes: boolean | undefined;

  /** Before version 1.0 it knows keys by name alone, and types each code's first digit. Its help ends with an error there. */
  async function askVersion(): Promise<boolean> {
    asked ??= run('ydotool', ['--help']).then(({ ok }) => ok);
    takesCodes = await asked;
    return takesCodes;
  }

  async function send(method: string, args: string[], options?: RunOptions): Promise<InputResult> {
    const { ok, error } = await run('ydotool', args, options);
    return { ok, method, error };
  }

  return {
    isThere: () => hasBinary('ydotool'),

    /** It may open its device, or its service does that for it. Newer versions know the second way alone. */
    isReady(): boolean {
      if (!hasBinary('ydotool')) return false;
      if (takesCodes === undefined) void askVersion();
      const { YDOTOOL_SOCKET, XDG_RUNTIME_DIR = '/tmp' } = process.env;
      const sockets = YDOTOOL_SOCKET ? [YDOTOOL_SOCKET] : [XDG_RUNTIME_DIR, '/tmp'].map((at) => path.join(at, SOCKET));
      return sockets.some(mayWrite) || (takesCodes !== true && mayWrite(DEVICE));
    },

    press: async (chord: YdotoolChord) => send('ydotool', ['key', ...((await askVersion()) ? CODES[chord] : [chord])]),
    type: (text: string, timeoutMs: number) =>
      send('ydotool-type', ['type', '--file', '-'], { input: text, timeoutMs }),
  };
}
