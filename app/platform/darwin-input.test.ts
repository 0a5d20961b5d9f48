import koffi from 'koffi';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createDarwinInput } from './darwin-input';
import { type Accessibility, bindAccessibility, bindKeyEvents, type KeyEvents, type MacObject } from './darwin-library';

const [COMMAND, SHIFT] = [0x100000, 0x20000];

/** The system's side of posted keys: what reached the keyboard, and which events were not given back. */
function macOs() {
  const posted: string[] = [];
  const held = new Map<MacObject, { line: string; flags: number; text: string }>();
  let made = 0n;
  let fnDown = false;
  const change = (event: MacObject, more: { flags?: number; text?: string }) =>
    void Object.assign(held.get(event) ?? expect.fail('no such event'), more);
  const events: KeyEvents = {
    CGEventCreateKeyboardEvent(_, key, down) {
      made += 1n;
      held.set(made, { line: `${key} ${down ? 'down' : 'up'}`, flags: -1, text: '' });
      return made;
    },
    CGEventSetFlags: (event, flags) => change(event, { flags }),
    CGEventKeyboardSetUnicodeString: (event, length, units) =>
      change(event, { text: String.fromCharCode(...units.slice(0, length)) }),
    CGEventPost(tap, event) {
      const { line, flags, text } = held.get(event) ?? expect.fail('no such event');
      posted.push([tap, line, flags, text].join(' ').trim());
    },
    CGEventSourceKeyState: (state, key) => state === 1 && key === 63 && fnDown,
    CFRelease: (event) => void held.delete(event),
  };
  const input = createDarwinInput({ platform: 'darwin', keyEvents: () => events });
  const fn = (down: boolean) => {
    fnDown = down;
  };
  return { input, events, posted, held, fn };
}

describe('keys', () => {
  it.each([
    ['cmd+v', 9, COMMAND],
    ['ctrl+v', 9, COMMAND],
    ['ctrl+shift+v', 9, COMMAND | SHIFT],
    ['undo', 6, COMMAND],
  ])('posts %s with exactly its own modifiers', (chord, key, flags) => {
    const { input, posted, held } = macOs();
    expect(chord === 'undo' ? input.sendUndo() : input.sendChord(chord)).toEqual({ ok: true });
    expect(posted).toEqual([`0 ${key} down ${flags}`, `0 ${key} up ${flags}`]);
    expect(held.size).toBe(0);
  });

  it.each([
    ['', []],
    ['x'.repeat(20), [20]],
    ['x'.repeat(21), [20, 1]],
    [`${'x'.repeat(19)}😀y`, [19, 3]],
  ])('types "%s" in pieces that keep each character whole', async (text, lengths) => {
    const { input, posted } = macOs();
    expect(await input.typeText(text)).toEqual({ ok: true });
    const typed = posted.filter((line) => line.startsWith('0 0 down 0 ')).map((line) => line.slice(11));
    expect(typed.map((piece) => piece.length)).toEqual(lengths);
    expect(typed.join('')).toBe(text);
    expect(posted).toHaveLength(typed.length * 2);
  });

  it('reports a failing call and gives the event back', () => {
    const { input, events, held } = macOs();
    events.CGEventPost = () => expect.fail('refused');
    expect(input.sendChord('cmd+v')).toEqual({ ok: false, error: 'refused' });
    expect(held.size).toBe(0);
  });

  it('stays unavailable after one failed load, and on other systems', async () => {
    const keyEvents = vi.fn(() => expect.fail('no framework'));
    const broken = createDarwinInput({ platform: 'darwin', keyEvents });
    expect([broken.available(), broken.available()]).toEqual([false, false]);
    expect(await broken.typeText('')).toEqual({ ok: false, error: 'no framework' });
    const elsewhere = createDarwinInput({ platform: 'linux', keyEvents });
    expect(elsewhere.sendUndo()).toEqual({ ok: false, error: 'ApplicationServices unavailable' });
    expect(keyEvents).toHaveBeenCalledTimes(1);
  });
});

describe('the fn key', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('is told when it goes down and up, whatever the handlers do', () => {
    const { input, fn } = macOs();
    const log: unknown[] = [];
    const logger = { info: (line: unknown) => log.push(line), warn: (line: unknown) => log.push(line) };
    const handlers = { onDown: vi.fn(() => expect.fail('busy')), onUp: vi.fn() };
    input.startFnWatch(handlers, logger);
    expect(input.startFnWatch({ onDown: expect.fail, onUp: expect.fail }, logger)).toEqual({ ok: true });
    for (const down of [true, true, false, true]) {
      fn(down);
      vi.advanceTimersByTime(40);
    }
    input.stopFnWatch();
    fn(false);
    vi.advanceTimersByTime(400);
    expect(handlers.onDown).toHaveBeenCalledTimes(2);
    expect(handlers.onUp).toHaveBeenCalledTimes(1);
    expect(log).toEqual([
      'fn watch started (polling keycode 63 every 40ms)',
      'fn observed for the first time; push-to-talk is live',
      'push-to-talk start failed: busy',
      'push-to-talk start failed: busy',
    ]);
  });
});

describe("a window's title", () => {
  function titles(change: Partial<Accessibility> = {}) {
    const objects: string[] = [];
    const released: string[] = [];
    const make = (name: string) => BigInt(objects.push(name));
    const nameOf = (object: MacObject) => objects[Number(object) - 1] ?? '';
    const native: Accessibility = {
      AXIsProcessTrusted: () => true,
      AXUIElementCreateApplication: (pid) => make(`app ${pid}`),
      AXUIElementCopyAttributeValue(element, name, value) {
        value[0] = make(`${nameOf(name)} of ${nameOf(element)}`);
        return 0;
      },
      CFGetTypeID: () => 7,
      CFStringGetTypeID: () => 7,
      CFStringGetCString: (_, buffer, size, encoding) => {
        Buffer.from(`Größe ${size} ${encoding.toString(16)}\0rest`).copy(buffer);
        return true;
      },
      CFStringCreateWithCString: (_, text) => make(text),
      CFRelease: (object) => void released.push(nameOf(object)),
      ...change,
    };
    const read = createDarwinInput({ platform: 'darwin', accessibility: () => native }).focusedWindowTitle;
    return { read, released };
  }
  const [window, title] = ['AXFocusedWindow of app 5', 'AXTitle of AXFocusedWindow of app 5'];

  it('is read, and everything obtained is released', () => {
    const { read, released } = titles();
    expect(read(5)).toBe('Größe 4096 8000100');
    expect(released).toEqual([title, window, 'app 5']);
  });

  it.each<[string, Partial<Accessibility>, string[]]>([
    ['without trust', { AXIsProcessTrusted: () => false }, []],
    ['without a focused window', { AXUIElementCopyAttributeValue: () => -25212 }, ['app 5']],
    ['of another kind than text', { CFGetTypeID: () => 8 }, [title, window, 'app 5']],
    ['that does not fit', { CFStringGetCString: () => false }, [title, window, 'app 5']],
    ['that fails to be read', { CFGetTypeID: () => expect.fail('x') }, [title, window, 'app 5']],
  ])('is empty %s', (_, change, given) => {
    const { read, released } = titles(change);
    expect([read(5), read(0), read(Number.NaN)]).toEqual(['', '', '']);
    expect(released).toEqual(given);
  });
});

it('binds functions that the native interface can read', () => {
  const read = new Map<string, string>();
  const open = (path: string) => ({
    func(prototype: string) {
      // A name can be declared once in a process.
      koffi.proto(prototype.replace(/(\w+)\(/, `$1_${read.size}(`));
      read.set(prototype + read.size, path.split('/').at(-1) ?? '');
      return () => {};
    },
  });
  bindKeyEvents(open);
  bindAccessibility(open);
  const inFoundation = [...read].filter(([, framework]) => framework === 'CoreFoundation');
  expect([read.size, inFoundation.length]).toEqual([14, 6]);
});
