import { reasonOf } from '../core/errors';
import type { KeyResult } from './contract';
import {
  type WindowsKeys,
  type WindowsLibrary,
  type WindowsPrograms,
  type WindowsTitles,
  windowsLibrary,
} from './windows-library';

/**
 * The whole structure in its 64-bit layout. The keyboard's share alone would be 32 bytes, but the system steps through
 * the records by this size.
 */
const INPUT_SIZE = 40;
const INPUT_KEYBOARD = 1;
const [KEY_UP, UNICODE] = [2, 4];
const VK = { ctrl: 0x11, shift: 0x10, alt: 0x12, win: 0x5b, v: 0x56, z: 0x5a } as const;
const PROCESS_QUERY_LIMITED_INFORMATION = 0x1000;

interface KeyRecord {
  key: number;
  /** A UTF-16 unit in place of a key. */
  unit?: number;
  flags: number;
}

const down = (key: keyof typeof VK): KeyRecord => ({ key: VK[key], flags: 0 });
const up = (key: keyof typeof VK): KeyRecord => ({ key: VK[key], flags: KEY_UP });

/** The trigger's own keys may still be held and would make another chord of this one, so they are let go first. */
const CHORDS = {
  paste: [up('shift'), up('alt'), up('win'), down('ctrl'), down('v'), up('v'), up('ctrl')],
  terminalPaste: [
    ...[up('alt'), up('win'), down('ctrl'), down('shift')],
    ...[down('v'), up('v'), up('shift'), up('ctrl')],
  ],
  undo: [up('shift'), up('alt'), up('win'), down('ctrl'), down('z'), up('z'), up('ctrl')],
};

function recordsOf(keys: readonly KeyRecord[]): Buffer {
  const records = Buffer.alloc(keys.length * INPUT_SIZE);
  keys.forEach(({ key, unit = 0, flags }, index) => {
    const at = index * INPUT_SIZE;
    records.writeUInt32LE(INPUT_KEYBOARD, at);
    records.writeUInt16LE(key, at + 8);
    records.writeUInt16LE(unit, at + 10);
    records.writeUInt32LE(flags, at + 12);
  });
  return records;
}

export type WindowsInput = ReturnType<typeof createWindowsInput>;

/** Keys, typed text and what has the focus on Windows, without a process for each. */
export function createWindowsInput(ports: { platform?: string; library?: WindowsLibrary } = {}) {
  const { platform = process.platform, library = windowsLibrary() } = ports;
  let loaded: { keys?: WindowsKeys; titles?: WindowsTitles; programs?: WindowsPrograms } | null = null;
  let loadError: string | null = null;

  /** Once. What only titles or program names need never takes the keys with it. */
  function native() {
    if (loaded || platform !== 'win32') return loaded ?? {};
    loaded = {};
    try {
      loaded.keys = library.keys();
    } catch (error) {
      loadError = reasonOf(error);
      return loaded;
    }
    loaded.titles = orNothing(library.titles);
    loaded.programs = orNothing(library.programs);
    return loaded;
  }

  function send(keys: readonly KeyRecord[]): KeyResult {
    const { keys: user32 } = native();
    if (!user32) return { ok: false, error: loadError ?? 'user32 unavailable' };
    if (keys.length === 0) return { ok: true };
    try {
      // One call: the system puts nobody else's keys between these.
      const taken = user32.SendInput(keys.length, recordsOf(keys), INPUT_SIZE);
      if (taken === keys.length) return { ok: true };
      return { ok: false, error: `SendInput accepted ${taken}/${keys.length} events` };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }

  function focusedWindowClass(): string {
    const { keys } = native();
    return textOf(256, (buffer, units) => {
      const window = keys?.GetForegroundWindow();
      return window && keys ? keys.GetClassNameW(window, buffer, units) : 0;
    });
  }

  function programPath(): string {
    const { keys, programs } = native();
    const window = keys?.GetForegroundWindow();
    if (!keys || !programs || !window) return '';
    const pid: [number] = [0];
    keys.GetWindowThreadProcessId(window, pid);
    const program = pid[0] && programs.OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, 0, pid[0]);
    if (!program) return '';
    try {
      return textOf(1024, (buffer, units) => {
        const size: [number] = [units];
        return programs.QueryFullProcessImageNameW(program, 0, buffer, size) ? size[0] : 0;
      });
    } finally {
      programs.CloseHandle(program);
    }
  }

  return {
    available: () => native().keys !== undefined,
    sendChord: (chord: string) => send(chord.includes('shift') ? CHORDS.terminalPaste : CHORDS.paste),
    sendUndo: () => send(CHORDS.undo),
    typeText: (text: string) =>
      send(
        Array.from({ length: text.length }, (_, index) => text.charCodeAt(index)).flatMap((unit) => [
          { key: 0, unit, flags: UNICODE },
          { key: 0, unit, flags: UNICODE | KEY_UP },
        ]),
      ),
    focusedWindowClass,
    focusedWindowTitle(): string {
      const { keys, titles } = native();
      return textOf(1024, (buffer, units) => {
        const window = keys?.GetForegroundWindow();
        return window && titles ? titles.GetWindowTextW(window, buffer, units) : 0;
      });
    },
    /** "chrome", "notepad": every program built on Chromium has the same window class. */
    focusedAppId(): string {
      const file = orNothing(programPath)?.split('\\').at(-1) ?? '';
      return file.replace(/\.exe$/i, '').toLowerCase() || focusedWindowClass();
    },
  };
}

function orNothing<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** The text that a call wrote, or "" when it failed. */
function textOf(units: number, read: (buffer: Buffer, units: number) => number): string {
  const buffer = Buffer.alloc(units * 2);
  const length = orNothing(() => read(buffer, units)) ?? 0;
  return buffer.toString('utf16le', 0, Math.max(0, length) * 2);
}
