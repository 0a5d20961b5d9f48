import { createRequire } from 'node:module';
import type { LibraryHandle } from 'koffi';
import type { ClipRead } from './clip-host';

/** One answer at a time goes to each place, so a late one is never taken for that of a later question. */
export const PLACES = 8;

export interface ClipAnswer {
  place: number;
  refused: boolean;
}

/** The X side of reading the clipboard. */
export interface ClipConnection {
  hasOwner(): boolean;
  /** Asks the owner to lay the text into one of the places. */
  ask(place: number): void;
  /** What has come since the last call. */
  answers(): ClipAnswer[];
  take(place: number): ClipRead;
  /** Rises whenever somebody copies. Where that can't be known it never equals itself. */
  copies(): number;
}

const EVENT_BYTES = 192;
const SELECTION_NOTIFY = 31;
const NEW_OWNER = 1;
/** Where the event has its fields, each 64 bits wide. */
const REQUESTOR = 32;
const PROPERTY = 56;
/** In units of 32 bits. */
const MOST_UNITS = 65_536;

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

/** Tells of every copy, and costs nothing in between. False where that can't be known. */
export function watchCopies(copied: () => void): boolean {
  const connection = connect();
  if (!connection || watchOwner(connection) === null) return false;
  const { koffi, x11, display } = connection;
  const nextEvent = x11.func('int XNextEvent(void *, void *)');
  const event: unknown = koffi.alloc('uint8_t', EVENT_BYTES);
  // On a thread of its own, which sleeps until there is one.
  const wait = () =>
    nextEvent.async(display, event, () => {
      copied();
      wait();
    });
  wait();
  return true;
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

  const [clipboard, utf8, incremental, property] = ['CLIPBOARD', 'UTF8_STRING', 'INCR', 'MURVO_CLIP'].map(atom);
  // Windows rather than properties of one window: a refusal names no property.
  const windows = Array.from({ length: PLACES }, () => Number(createWindow(display, root, 0, 0, 1, 1, 0, 0, 0)));

  const event = Buffer.alloc(EVENT_BYTES);
  const changeEvent = watchOwner(connection);
  let copies = changeEvent === null ? Number.NaN : 0;
  const heard: ClipAnswer[] = [];

  function readEvents(): void {
    while (pending(display) > 0) {
      nextEvent(display, event);
      const type = event.readInt32LE(0);
      if (type === changeEvent) copies += 1;
      if (type !== SELECTION_NOTIFY) continue;
      const place = windows.indexOf(Number(event.readBigUInt64LE(REQUESTOR)));
      heard.push({ place, refused: event.readBigUInt64LE(PROPERTY) === 0n });
    }
  }

  return {
    hasOwner: () => Number(ownerOf(display, clipboard)) !== 0,
    ask(place) {
      deleteProperty(display, windows[place], property);
      convert(display, clipboard, utf8, property, windows[place], 0);
      flush(display);
    },
    answers() {
      readEvents();
      return heard.splice(0);
    },
    take(place) {
      const [type, format, count, left, data] = [[0], [0], [0], [0], [null]];
      getProperty(display, windows[place], property, 0, MOST_UNITS, 1, 0, type, format, count, left, data);
      try {
        // It would come piece by piece.
        if (type[0] === incremental) return { text: null, large: true };
        if (!data[0] || format[0] !== 8) return { text: '' };
        if (Number(left[0]) > 0) return { text: null, more: true };
        return { text: Buffer.from(koffi.view(data[0], Number(count[0]))).toString() };
      } finally {
        if (data[0]) free(data[0]);
      }
    },
    copies() {
      readEvents();
      return copies;
    },
  };
}
