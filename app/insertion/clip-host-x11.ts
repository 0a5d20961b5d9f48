import { createRequire } from 'node:module';
import type { LibraryHandle } from 'koffi';

/** One answer at a time goes to each place, so a late one is never taken for that of a later question. */
export const PLACES = 8;

export type Source = 'CLIPBOARD' | 'PRIMARY';

export interface ClipAnswer {
  place: number;
  what: 'answer' | 'refusal' | 'piece';
}

export interface ClipData {
  bytes: Buffer;
  /** It is longer than was to be taken. */
  cut: boolean;
  /** There is nothing yet: the data come piece by piece, and end with an empty one. */
  inPieces: boolean;
}

/** The X side of reading the clipboard. */
export interface ClipConnection {
  hasOwner(): boolean;
  /** Asks the owner to lay the clip, or what is selected, into one of the places, in this form. */
  ask(place: number, form: string, from: Source): void;
  /** What has come since the last call. */
  answers(): ClipAnswer[];
  take(place: number, mostBytes: number): ClipData;
  /** For one into which an owner may still lay what nobody waits for. */
  renew(place: number): void;
  /** Whether this form is in an answer to "TARGETS". */
  isOffered(form: string, targets: Buffer): boolean;
  /** Rises whenever somebody copies. Where that can't be known it never equals itself. */
  copies(): number;
}

const EVENT_BYTES = 192;
const PROPERTY_NOTIFY = 28;
const SELECTION_NOTIFY = 31;
const NEW_OWNER = 1;
const PROPERTY_CHANGES = 1 << 22;
/** Where the event has its fields, each 64 bits wide. */
const WINDOW = 32;
const PROPERTY = 56;
const CHANGE = 56;
/** Xlib hands out 32-bit items as C's long. */
const LONG_BYTES = 8;

function connect() {
  if (!process.env.DISPLAY) return null;
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const x11 = koffi.load('libX11.so.6');
  const display: unknown = x11.func('void *XOpenDisplay(const char *)')(null);
  if (!display) return null;
  const internAtom = x11.func('ulong XInternAtom(void *, const char *, int)');
  return {
    koffi,
    x11,
    display,
    root: x11.func('ulong XDefaultRootWindow(void *)')(display) as unknown,
    atom: (name: string): number => Number(internAtom(display, name, 0)),
  };
}

type Connection = NonNullable<ReturnType<typeof connect>>;

/** Xlib calls it for every event; let go of, it would be unloaded. */
let fixes: LibraryHandle | undefined;

/** The number of the event that tells of a new owner; null where the display or the computer can't tell. */
function watchOwner({ koffi, display, root, atom }: Connection): number | null {
  try {
    fixes ??= koffi.load('libXfixes.so.3');
    const [first, error] = [[0], [0]];
    const known = fixes.func('int XFixesQueryExtension(void *, _Out_ int *, _Out_ int *)')(display, first, error);
    if (!known) return null;
    const select = fixes.func('void XFixesSelectSelectionInput(void *, ulong, ulong, ulong)');
    select(display, root, atom('CLIPBOARD'), NEW_OWNER);
    return first[0] ?? null;
  } catch {
    return null;
  }
}

/** Null without a display. */
export function openClipboard(): ClipConnection | null {
  const connection = connect();
  if (!connection) return null;
  const { koffi, x11, display, root, atom } = connection;

  const createWindow = x11.func('ulong XCreateSimpleWindow(void *, ulong, int, int, uint, uint, uint, ulong, ulong)');
  const ownerOf = x11.func('ulong XGetSelectionOwner(void *, ulong)');
  const convert = x11.func('int XConvertSelection(void *, ulong, ulong, ulong, ulong, ulong)');
  const deleteProperty = x11.func('int XDeleteProperty(void *, ulong, ulong)');
  const flush = x11.func('int XFlush(void *)');
  const pending = x11.func('int XPending(void *)');
  const nextEvent = x11.func('int XNextEvent(void *, void *)');
  const free = x11.func('int XFree(void *)');
  const getProperty = x11.func(
    `int XGetWindowProperty(void *, ulong, ulong, long, long, int, ulong,
     _Out_ ulong *, _Out_ int *, _Out_ ulong *, _Out_ ulong *, _Out_ void **)`,
  );

  const selectInput = x11.func('int XSelectInput(void *, ulong, long)');

  const [clipboard, incremental, property] = ['CLIPBOARD', 'INCR', 'MURVO_CLIP'].map(atom);
  // Windows rather than properties of one window: a refusal names no property.
  const createPlace = () => {
    const window = Number(createWindow(display, root, 0, 0, 1, 1, 0, 0, 0));
    selectInput(display, window, PROPERTY_CHANGES);
    return window;
  };
  const windows = Array.from({ length: PLACES }, createPlace);

  /** The places whose answer is a list of atoms. */
  const lists = new Set<number>();
  const event = Buffer.alloc(EVENT_BYTES);
  const changeEvent = watchOwner(connection);
  let copies = changeEvent === null ? Number.NaN : 0;
  const heard: ClipAnswer[] = [];

  function readEvents(): void {
    while (pending(display) > 0) {
      nextEvent(display, event);
      const type = event.readInt32LE(0);
      if (type === changeEvent) copies += 1;
      const place = windows.indexOf(Number(event.readBigUInt64LE(WINDOW)));
      if (type === SELECTION_NOTIFY) {
        heard.push({ place, what: event.readBigUInt64LE(PROPERTY) === 0n ? 'refusal' : 'answer' });
      } else if (type === PROPERTY_NOTIFY && event.readInt32LE(CHANGE) === 0) heard.push({ place, what: 'piece' });
    }
  }

  return {
    hasOwner: () => Number(ownerOf(display, clipboard)) !== 0,
    ask(place, form, from) {
      if (form === 'TARGETS') lists.add(place);
      else lists.delete(place);
      deleteProperty(display, windows[place], property);
      convert(display, atom(from), atom(form), property, windows[place], 0);
      flush(display);
    },
    answers() {
      readEvents();
      return heard.splice(0);
    },
    take(place, mostBytes) {
      const [type, format, count, left, data] = [[0], [0], [0], [0], [null]];
      const units = Math.ceil(mostBytes / 4);
      getProperty(display, windows[place], property, 0, units, 1, 0, type, format, count, left, data);
      try {
        const inPieces = type[0] === incremental;
        const isList = lists.has(place);
        const size = Number(count[0]) * (isList ? LONG_BYTES : 1);
        const isThere = data[0] && !inPieces && format[0] === (isList ? 32 : 8);
        // Copied: the memory is Xlib's.
        const bytes = isThere ? Buffer.from(new Uint8Array(koffi.view(data[0], size))) : Buffer.alloc(0);
        return { bytes, cut: Number(left[0]) > 0, inPieces };
      } finally {
        if (data[0]) free(data[0]);
      }
    },
    renew(place) {
      // The old one stays: simple programs die of a window that has gone.
      windows[place] = createPlace();
    },
    isOffered(form, targets) {
      const wanted = BigInt(atom(form));
      for (let at = 0; at < targets.length; at += LONG_BYTES) if (targets.readBigUInt64LE(at) === wanted) return true;
      return false;
    },
    copies() {
      readEvents();
      return copies;
    },
  };
}
