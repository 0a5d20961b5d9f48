import koffi from 'koffi';
import { describe, expect, it, vi } from 'vitest';
import { createWindowsInput } from './windows-input';
import { type WindowsKeys, type WindowsPrograms, windowsLibrary } from './windows-library';

const write = (text: string) => (_: bigint, buffer: Uint8Array) =>
  Buffer.from(buffer.buffer).write(text, 'utf16le') / 2;
const missing = () => expect.fail('not found');

/** A desktop with one window in front, and what reached its keyboard. */
function desktop(change: { keys?: Partial<WindowsKeys>; programs?: Partial<WindowsPrograms> | null } = {}) {
  const sent: { count: number; bytes: Buffer; size: number }[] = [];
  const closed = vi.fn(() => 1);
  const keys: WindowsKeys = {
    SendInput(count, records, size) {
      sent.push({ count, bytes: Buffer.from(records), size });
      return count;
    },
    GetForegroundWindow: () => 9n,
    GetClassNameW: write('Chrome_WidgetWin_1'),
    GetWindowThreadProcessId(_, pid) {
      pid[0] = 77;
      return 1;
    },
    ...change.keys,
  };
  const programs: WindowsPrograms = {
    OpenProcess: (access, _, pid) => (access === 0x1000 && pid === 77 ? 5n : null),
    QueryFullProcessImageNameW(_, __, buffer, units) {
      units[0] = write('C:\\Tools\\NOTEPAD.EXE')(5n, buffer);
      return 1;
    },
    CloseHandle: closed,
    ...change.programs,
  };
  const library = {
    keys: () => keys,
    titles: () => ({ GetWindowTextW: write('Größe – Editor') }),
    programs: () => (change.programs === null ? missing() : programs),
  };
  return { input: createWindowsInput({ platform: 'win32', library }), sent, closed };
}

/** The fields of each record; everything else must be zero. */
function fieldsOf(bytes: Buffer): string[] {
  return Array.from({ length: bytes.length / 40 }, (_, index) => {
    const record = bytes.subarray(index * 40, index * 40 + 40);
    const rest = Buffer.concat([record.subarray(4, 8), record.subarray(16)]);
    expect([record.readUInt32LE(0), rest.every((byte) => byte === 0)]).toEqual([1, true]);
    const [key, unit, flags] = [record.readUInt16LE(8), record.readUInt16LE(10), record.readUInt32LE(12)];
    return [key, unit, flags].map((value) => value.toString(16)).join(' ');
  });
}

describe('keys', () => {
  it.each([
    ['ctrl+v', ['10 0 2', '12 0 2', '5b 0 2', '11 0 0', '56 0 0', '56 0 2', '11 0 2']],
    ['ctrl+shift+v', ['12 0 2', '5b 0 2', '11 0 0', '10 0 0', '56 0 0', '56 0 2', '10 0 2', '11 0 2']],
    ['undo', ['10 0 2', '12 0 2', '5b 0 2', '11 0 0', '5a 0 0', '5a 0 2', '11 0 2']],
    ['type a😀', ['0 61 4', '0 61 6', '0 d83d 4', '0 d83d 6', '0 de00 4', '0 de00 6']],
  ])('go out as one batch for %s', (what, records) => {
    const { input, sent } = desktop();
    const text = what.startsWith('type ') ? what.slice(5) : undefined;
    const done = text ? input.typeText(text) : what === 'undo' ? input.sendUndo() : input.sendChord(what);
    expect(done).toEqual({ ok: true });
    expect(sent.map(({ count, size, bytes }) => [count, size, fieldsOf(bytes)])).toEqual([
      [records.length, 40, records],
    ]);
  });

  it('reports what the system did not take', () => {
    const { input, sent } = desktop({ keys: { SendInput: () => 3 } });
    expect(input.sendChord('ctrl+v')).toEqual({ ok: false, error: 'SendInput accepted 3/7 events' });
    expect([input.typeText(''), sent]).toEqual([{ ok: true }, []]);
  });

  it('are unavailable on other systems and after one failed load', () => {
    const elsewhere = createWindowsInput({ platform: 'linux' });
    expect(elsewhere.sendUndo()).toEqual({ ok: false, error: 'user32 unavailable' });
    expect([elsewhere.focusedWindowClass(), elsewhere.focusedWindowTitle(), elsewhere.focusedAppId()]).toEqual([
      '',
      '',
      '',
    ]);
    const keys = vi.fn(missing);
    const broken = createWindowsInput({ platform: 'win32', library: { keys, titles: missing, programs: missing } });
    expect([broken.available(), broken.typeText('a')]).toEqual([false, { ok: false, error: 'not found' }]);
    expect(keys).toHaveBeenCalledTimes(1);
  });
});

describe('what has the focus', () => {
  it('is told by class, title and program', () => {
    const { input, closed } = desktop();
    expect([input.focusedWindowClass(), input.focusedWindowTitle(), input.focusedAppId()]).toEqual([
      ...['Chrome_WidgetWin_1', 'Größe – Editor', 'notepad'],
    ]);
    expect(closed).toHaveBeenCalledWith(5n);
  });

  it.each<[string, Parameters<typeof desktop>[0], string]>([
    ['the program functions are missing', { programs: null }, 'Chrome_WidgetWin_1'],
    ['the program may not be asked', { programs: { OpenProcess: () => null } }, 'Chrome_WidgetWin_1'],
    ['its path is too long', { programs: { QueryFullProcessImageNameW: () => 0 } }, 'Chrome_WidgetWin_1'],
    ['nothing is in front', { keys: { GetForegroundWindow: () => null } }, ''],
  ])('falls back to the class when %s', (_, change, answer) => {
    expect(desktop(change).input.focusedAppId()).toBe(answer);
  });
});

it('binds functions that the native interface can read', () => {
  const read: string[] = [];
  const library = windowsLibrary((path) => ({
    func(prototype) {
      koffi.proto(prototype);
      read.push(path);
      return () => {};
    },
  }));
  library.keys();
  library.titles();
  library.programs();
  expect(read).toEqual([...Array(5).fill('user32.dll'), ...Array(3).fill('kernel32.dll')]);
});
