/*
 * Posts key events, reads window titles and polls the fn key by calling macOS frameworks from
 * within the process. The key functions are bound at the first call that needs them and shared
 * from then on. Chords, undo and typed text go through `attempt`, which turns exceptions into
 * error results, and end in `postKey`. Titles use a binding of their own, so one half can fail to
 * load while the other works. A started fn watch runs on a timer until it is stopped.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { reasonOf } from '../core/errors';
import type { KeyResult, PlatformLogger, PushToTalkHandlers } from './contract';
import { type Accessibility, bindAccessibility, bindKeyEvents, type KeyEvents, type MacObject } from './darwin-library';

const HID_EVENT_TAP = 0;
const HARDWARE_STATE = 1;
const COMMAND = 0x00100000;
const SHIFT = 0x00020000;
const KEY = { V: 9, Z: 6, fn: 63 };
const UTF8 = 0x08000100;

/** The system reads no more UTF-16 units from one event. */
const TYPE_CHUNK = 20;
/** Lets the application keep up. */
const TYPE_GAP_MS = 3;
/** Bounds how late a recording starts after fn goes down. */
const POLL_MS = 40;
/**
 * Counts bytes of UTF-8 with the terminating zero, so 4095 are left for the title. A longer one
 * makes `CFStringGetCString` fail and is answered with "", not cut short.
 */
const TITLE_BYTES = 4096;

export interface DarwinInputPorts {
  platform?: string;
  keyEvents?: () => KeyEvents;
  accessibility?: () => Accessibility;
}

export type DarwinInput = ReturnType<typeof createDarwinInput>;

/** Keys, typed text, window titles and the fn key on macOS, without a process for each. */
export function createDarwinInput(ports: DarwinInputPorts = {}) {
  const { platform = process.platform, keyEvents = bindKeyEvents, accessibility = bindAccessibility } = ports;
  const titles = createTitles(accessibility);
  let events: KeyEvents | null = null;
  let loadError: string | null = null;
  let fnTimer: NodeJS.Timeout | null = null;

  function available(): boolean {
    if (platform !== 'darwin') return false;
    // Both outcomes are final: a binding is reused, and a load error is reported again without
    // another try.
    if (events || loadError !== null) return events !== null;
    try {
      events = keyEvents();
    } catch (error) {
      loadError = reasonOf(error);
    }
    return events !== null;
  }

  // A function, since `loadError` is filled in later. The fallback text serves other platforms,
  // where no load is tried.
  const missing = () => ({ ok: false, error: loadError ?? 'ApplicationServices unavailable' });

  function attempt(post: (native: KeyEvents) => void): KeyResult {
    if (!available() || !events) return missing();
    try {
      post(events);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }

  async function typeText(text: string): Promise<KeyResult> {
    const pieces = typeChunks(text);
    // Nothing is posted for empty text, yet it still fails where key events cannot be had.
    if (pieces.length === 0) return attempt(() => {});
    for (const [index, piece] of pieces.entries()) {
      if (index > 0) await pause(TYPE_GAP_MS);
      // Key code 0 is only a carrier: the Unicode string set on the event decides what is typed.
      const typed = attempt((native) => postKey(native, 0, 0, piece));
      if (!typed.ok) return typed;
    }
    return { ok: true };
  }

  function startFnWatch({ onDown, onUp }: PushToTalkHandlers, logger: PlatformLogger): KeyResult {
    if (!available() || !events) return missing();
    // A second start keeps the running timer with its first handlers; the new ones are not used.
    if (fnTimer) return { ok: true };
    const native = events;
    let held = false;
    let observed = false;
    // Asked for and not listened to: an event tap can be switched off by the system without a word. By key code, since
    // the flag of fn is also set on arrow keys.
    const tick = () => {
      const down = stateOf(native);
      // A failed read counts as no change: down, unreadable, down gives one `onDown` and no
      // `onUp`.
      if (down === undefined || down === held) return;
      // Set before the handler runs, so a handler that throws is not called again at every tick.
      held = down;
      if (down && !observed) {
        observed = true;
        logger.info('fn observed for the first time; push-to-talk is live');
      }
      try {
        if (down) onDown();
        else onUp();
      } catch (error) {
        logger.warn(`push-to-talk ${down ? 'start' : 'stop'} failed: ${reasonOf(error)}`);
      }
    };
    // `unref` keeps this timer from holding the process open by itself.
    fnTimer = setInterval(tick, POLL_MS).unref();
    logger.info(`fn watch started (polling keycode ${KEY.fn} every ${POLL_MS}ms)`);
    return { ok: true };
  }

  return {
    available,
    // The chord only chooses the modifiers, the key is V in each case: `cmd+shift+v` posts key 9
    // with flags 0x00120000.
    sendChord: (chord: string) =>
      attempt((native) => postKey(native, KEY.V, chord.includes('shift') ? COMMAND | SHIFT : COMMAND)),
    sendUndo: () => attempt((native) => postKey(native, KEY.Z, COMMAND)),
    typeText,
    focusedWindowTitle: titles,
    startFnWatch,
    stopFnWatch(): void {
      if (fnTimer) clearInterval(fnTimer);
      // Without this, a later start would take the cleared timer for a running one and poll
      // nothing.
      fnTimer = null;
    },
  };
}

function stateOf(native: KeyEvents): boolean | undefined {
  try {
    return native.CGEventSourceKeyState(HARDWARE_STATE, KEY.fn);
  } catch {
    return undefined;
  }
}

/** Down and up. The flags replace what the person still holds, so that fn or Control does not ride along. */
function postKey(native: KeyEvents, key: number, flags: number, text?: Uint16Array): void {
  for (const down of [true, false]) {
    const event = native.CGEventCreateKeyboardEvent(null, key, down);
    if (!event) throw new Error('the system made no key event');
    try {
      native.CGEventSetFlags(event, flags);
      if (text) native.CGEventKeyboardSetUnicodeString(event, text.length, text);
      native.CGEventPost(HID_EVENT_TAP, event);
    } finally {
      // The event belongs to this function, so it is given back even when posting throws.
      native.CFRelease(event);
    }
  }
}

/** Pieces of UTF-16 units; a surrogate pair is never split between two. */
function typeChunks(text: string): Uint16Array[] {
  const units = Uint16Array.from({ length: text.length }, (_, index) => text.charCodeAt(index));
  const pieces: Uint16Array[] = [];
  for (let at = 0; at < units.length; ) {
    let end = Math.min(at + TYPE_CHUNK, units.length);
    const last = units[end - 1] ?? 0;
    // With a high surrogate at index 19 of 30 units, the first piece ends at 19 instead of 20 and
    // the next begins with the whole pair. Only a full piece is shortened, so the loop still
    // advances.
    if (end < units.length && last >= 0xd800 && last <= 0xdbff) end -= 1;
    pieces.push(units.slice(at, end));
    at = end;
  }
  return pieces;
}

/** Gives the reader of focused windows' titles; its answer is "" whenever the system will not say. */
function createTitles(bind: () => Accessibility): (pid: number) => string {
  // `undefined` means not tried yet, `null` means tried without success.
  let bound: { native: Accessibility; focusedWindow: MacObject; title: MacObject } | null | undefined;

  function binding() {
    if (bound !== undefined) return bound;
    // Set before `bind` runs, so that a throw leaves `null` behind and later reads give up at
    // once.
    bound = null;
    const native = bind();
    const name = (text: string) => native.CFStringCreateWithCString(null, text, UTF8);
    const [focusedWindow, title] = [name('AXFocusedWindow'), name('AXTitle')];
    if (focusedWindow && title) bound = { native, focusedWindow, title };
    return bound;
  }

  function read(pid: number, obtained: MacObject[]): string {
    const names = binding();
    // `!(pid > 0)` also turns NaN away. Trust is asked at each read, so a grant given later takes
    // effect without binding again.
    if (!names || !(pid > 0) || !names.native.AXIsProcessTrusted()) return '';
    const { native, focusedWindow, title } = names;
    const keep = (object: MacObject | null) => {
      // Put in front, so that the release runs backwards: title, window, application.
      if (object) obtained.unshift(object);
      return object;
    };
    const copy = (element: MacObject | null, name: MacObject) => {
      const value: [MacObject | null] = [null];
      const failed = !element || native.AXUIElementCopyAttributeValue(element, name, value) !== 0;
      return failed ? null : keep(value[0]);
    };
    const text = copy(copy(keep(native.AXUIElementCreateApplication(pid)), focusedWindow), title);
    // An attribute may hold another type of object, and only a string may go to
    // `CFStringGetCString`.
    if (!text || native.CFGetTypeID(text) !== native.CFStringGetTypeID()) return '';
    const buffer = Buffer.alloc(TITLE_BYTES);
    if (!native.CFStringGetCString(text, buffer, buffer.length, UTF8)) return '';
    const end = buffer.indexOf(0);
    return buffer.toString('utf8', 0, end < 0 ? buffer.length : end);
  }

  return (pid) => {
    const obtained: MacObject[] = [];
    try {
      return read(pid, obtained);
    } catch {
      return '';
    } finally {
      for (const object of obtained) release(bound?.native, object);
    }
  };
}

/**
 * Swallows a failure so that the remaining objects are still released and the title already read
 * is still returned.
 */
function release(native: Accessibility | undefined, object: MacObject): void {
  try {
    native?.CFRelease(object);
  } catch {
    // Nothing more can be done for it.
  }
}
