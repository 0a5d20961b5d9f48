import type { Logger } from '../core/logger';
import { type Place, pack, unpack } from '../shared/page-wire';
import type { PageGone, PageMessages, Picture, Rectangle, ShellWindow, WindowEvents, WindowOptions } from './contract';
import { createEmitter } from './events';
import type { Host, Told } from './host';
import { createWindowState, type WindowState } from './window-state';

export interface WindowPorts {
  host: Host;
  logger: Pick<Logger, 'warn'>;
  /** What the host needs beside the options: the page's address and the texts of its scripts. */
  pageOf(options: WindowOptions): { url: string; isolatedScript: string; pageScript: string };
  /** Where a new window goes. */
  place(options: WindowOptions): Rectangle;
  /** The display's number of the window that gets the keys; none where it does not tell. */
  keyboardWindow(): number | null;
  gone(window: ManagedWindow): void;
}

/** What the rest of the shell needs of a window beside what everybody sees. */
export interface ManagedWindow extends ShellWindow {
  /** Something that the host told about this window. */
  hear(kind: string, told: Told, bytes: Buffer): void;
  hostDied(): void;
  /** The same window once more, in a host that doesn't have it. */
  rebuild(): void;
}

const REASONS: Record<number, PageGone['reason']> = { 0: 'exited', 1: 'abnormal-exit', 2: 'crashed', 3: 'killed' };

const isPlace = (place: unknown): place is Place =>
  Array.isArray(place) && Array.isArray(place[0]) && typeof place[1] === 'number';

interface FromPage {
  channel: string;
  id: number | undefined;
  payload: unknown;
}

/** A page is outside: only what has the right shape is a message. */
function readMessage(text: string, bytes: Uint8Array): FromPage | null {
  try {
    const message: unknown = JSON.parse(text);
    if (typeof message !== 'object' || message === null) return null;
    const { channel, id, payload, places } = message as Record<string, unknown>;
    if (typeof channel !== 'string') return null;
    const known = Array.isArray(places) ? places.filter(isPlace) : [];
    return { channel, id: typeof id === 'number' ? id : undefined, payload: unpack(payload, known, bytes) };
  } catch {
    return null;
  }
}

function stateFrom(told: Told): WindowState {
  const { visible, minimised, covered, maximised, fullScreen, focused, x, y, width, height, zoom } = told;
  return { visible, minimised, covered, maximised, fullScreen, focused, x, y, width, height, zoom } as WindowState;
}

const CHANGES = [
  ['visible', 'show', 'hide'],
  ['minimised', 'minimise', 'restore'],
  ['covered', 'cover', 'uncover'],
  ['maximised', 'maximise', 'unmaximise'],
  ['fullScreen', 'enter-full-screen', 'leave-full-screen'],
  ['focused', 'focus', 'blur'],
] as const;

export function createManagedWindow(id: number, options: WindowOptions, ports: WindowPorts): ManagedWindow {
  const { host, logger } = ports;
  const events = createEmitter<WindowEvents>((error) => logger.warn(`a window's listener failed: ${String(error)}`));
  const state = createWindowState({
    ...ports.place(options),
    visible: false,
    minimised: false,
    covered: false,
    maximised: false,
    fullScreen: false,
    focused: false,
    zoom: 1,
  });
  /** The last wish of each kind, for a host that takes over. */
  const lasting = new Map<string, object>();
  let destroyed = false;
  let loading = true;
  let pageGone = false;
  /** Each page numbers its questions from one, so an answer must not outlive the page that asked. */
  let pages = 0;
  let wasReady = false;
  let native = 0;
  /** How a window of a host that died comes back once its page is there to be seen. */
  let comeBack: 'show' | 'showInactive' | null = null;
  let closeGuard: (() => boolean) | null = null;
  /** The size to go back to from maximised. */
  let normal = ports.place(options);

  function send(operation: string, details: object = {}, changes: Partial<WindowState> = {}): void {
    if (destroyed) return;
    host.send({ do: operation, window: id, seq: state.ask(changes), ...details });
  }

  function sendLasting(operation: string, details: object, changes: Partial<WindowState> = {}): void {
    lasting.delete(operation);
    lasting.set(operation, details);
    send(operation, details, changes);
  }

  function create(): void {
    const { kind, title, minWidth, minHeight, transparent, ground } = options;
    const looks = { title, minWidth, minHeight, transparent, ground, overlay: kind === 'overlay' };
    host.send({ do: 'create', window: id, options: { ...looks, ...normal, ...ports.pageOf(options) } });
  }

  function toPage(message: object, payload: unknown): void {
    if (destroyed) return;
    const { value, places, bytes } = pack(payload);
    const text = JSON.stringify({ ...message, payload: value, places: places.length > 0 ? places : undefined });
    host.sendToPage(id, text, bytes.length > 0 ? Buffer.concat(bytes) : undefined);
  }

  async function answer(messages: PageMessages, { channel, id: question, payload }: FromPage): Promise<void> {
    const asker = pages;
    const reply = (message: object, value?: unknown) => {
      if (asker === pages) toPage({ id: question, ...message }, value);
    };
    try {
      reply({}, await messages.request(channel, payload, self));
    } catch (error) {
      reply({ error: error instanceof Error ? error.message : String(error) });
    }
  }

  function take(told: Told): void {
    const now = stateFrom(told);
    const before = state.tell(now, Number(told.seq));
    native = Number(told.native);
    if (!now.maximised && !now.fullScreen) normal = self.bounds();
    for (const [name, on, off] of CHANGES) {
      if (now[name] !== before[name]) events.emit(now[name] ? on : off, undefined);
    }
    if (now.width !== before.width || now.height !== before.height) {
      events.emit('resize', { width: now.width, height: now.height });
    }
    if (now.x !== before.x || now.y !== before.y) events.emit('move', { x: now.x, y: now.y });
  }

  function loaded(): void {
    loading = false;
    pageGone = false;
    if (comeBack) send(comeBack, {}, { visible: true });
    comeBack = null;
    events.emit('page-loaded', undefined);
    if (wasReady) return;
    wasReady = true;
    events.emit('ready-to-show', undefined);
  }

  function died(gone: PageGone): void {
    loading = false;
    pageGone = true;
    events.emit('page-gone', gone);
  }

  function destroy(): void {
    if (destroyed) return;
    send('destroy');
    destroyed = true;
    ports.gone(self);
    queueMicrotask(() => events.emit('destroyed', undefined));
  }

  function close(): void {
    if (destroyed || (closeGuard && !closeGuard())) return;
    destroy();
  }

  const hears: Record<string, (told: Told, bytes: Buffer) => void> = {
    state: take,
    message({ text }, bytes) {
      const length = Number(text);
      const read = readMessage(bytes.toString('utf8', 0, length), bytes.subarray(length));
      if (!read) return;
      if (read.id === undefined) options.messages.send(read.channel, read.payload, self);
      else void answer(options.messages, read);
    },
    loading() {
      loading = true;
      pages += 1;
      events.emit('page-loading', undefined);
    },
    loaded,
    failed() {
      loading = false;
      pageGone = true;
      events.emit('page-failed', { reason: 'the page could not be loaded' });
    },
    gone: ({ status, code }) => died({ reason: REASONS[Number(status)] ?? 'crashed', code: Number(code) }),
    console({ level, text, source, line }) {
      const known = level === 1 || level === 2 || level === 3 ? level : 0;
      events.emit('console', { level: known, text: String(text), source: String(source), line: Number(line) });
    },
    refused: ({ address }) => events.emit('navigation-refused', { address: String(address) }),
    'close-asked': close,
  };

  const self: ManagedWindow = {
    id,
    push: (channel, payload) => toPage({ push: channel }, payload),

    show: () => send('show', {}, { visible: true, minimised: false }),
    showInactive: () => send('showInactive', {}, { visible: true }),
    hide() {
      comeBack = null;
      send('hide', {}, { visible: false });
    },
    focus: () => send('focus'),
    blur: () => send('blur'),
    minimise: () => send('minimise', {}, { minimised: true }),
    maximise: () => send('maximise', {}, { maximised: true }),
    restore: () => send('restore', {}, state.get('minimised') ? { minimised: false } : { maximised: false }),
    leaveFullScreen: () => send('leaveFullScreen', {}, { fullScreen: false }),
    close,
    destroy,
    moveToTop: () => send('moveToTop'),

    setBounds(bounds) {
      send('setBounds', { bounds }, bounds);
      normal = self.bounds();
    },
    setShape: (region, pressed = region) => sendLasting('setShape', { region, pressed }),
    setGround: (colour) => sendLasting('setGround', { colour }),
    setAlwaysOnTop: (on) => sendLasting('setAlwaysOnTop', { on }),
    setVisibleOnAllWorkspaces: (on) => sendLasting('setVisibleOnAllWorkspaces', { on }),
    setIgnorePointer: (on) => sendLasting('setIgnorePointer', { on }),
    setOpacity: (opacity) => sendLasting('setOpacity', { opacity }),

    isDestroyed: () => destroyed,
    isVisible: () => !destroyed && state.get('visible'),
    isMinimised: () => state.get('minimised'),
    isCovered: () => state.get('covered'),
    isMaximised: () => state.get('maximised'),
    isFullScreen: () => state.get('fullScreen'),
    isFocused: () => !destroyed && state.get('focused'),
    hasKeyboard() {
      const holder = ports.keyboardWindow();
      return holder === null ? self.isFocused() : self.isVisible() && holder === native;
    },
    bounds: () => ({ x: state.get('x'), y: state.get('y'), width: state.get('width'), height: state.get('height') }),
    contentHeight: () => state.get('height'),

    isLoading: () => loading,
    isPageGone: () => pageGone,
    reload() {
      if (pageGone) {
        // A page that follows a dead one in the same view may start without its scripts.
        host.send({ do: 'destroy', window: id });
        self.rebuild();
        return;
      }
      loading = true;
      send('load');
    },
    zoom: () => state.get('zoom'),
    setZoom: (factor) => sendLasting('setZoom', { factor }, { zoom: factor }),

    guardClose(guard) {
      closeGuard = guard;
    },
    startFileDrag(path: string, picture: Picture) {
      send('dragFile', { path, picture: Buffer.from(picture.png()).toString('base64') });
    },
    on: events.on,

    hear(kind, told, bytes) {
      if (!destroyed) hears[kind]?.(told, bytes);
    },
    hostDied() {
      if (!pageGone) died({ reason: 'host-died', code: 0 });
    },
    rebuild() {
      const was = { visible: self.isVisible(), minimised: self.isMinimised(), maximised: self.isMaximised() };
      comeBack = was.visible && !was.minimised ? (self.isFocused() ? 'show' : 'showInactive') : null;
      loading = true;
      pageGone = false;
      create();
      for (const [operation, details] of lasting) send(operation, details);
      if (was.visible && was.minimised) send('minimise');
      if (was.maximised) send('maximise');
      // Until the page is there to be seen, the window counts as what it was.
      state.ask(was);
    },
  };

  create();
  return self;
}
