import type { Background } from '../core/background';
import type { Logger } from '../core/logger';
import { pause } from '../core/pause';
import type { Clip, Store } from '../core/store';
import type { PlatformAdapter } from '../platform/contract';
import type { RequestHandlers } from '../shared/channels';
import type { Settings } from '../shared/settings';
import type { ClipboardContent } from '../shell/contract';
import { mergeClips } from './clipsync';
import { type ClipExchangePorts, createClipExchange } from './clipsync-service';
import { isSameClip } from './same-clip';

export interface ClipboardHistoryPorts extends Omit<ClipExchangePorts, 'merge'> {
  logger: Pick<Logger, 'warn'>;
  background: Background;
  platform: Pick<PlatformAdapter, 'id'>;
  store: Pick<Store, 'loadClipboard' | 'saveClipboard' | 'forgetClipboard'>;
  settings(): Pick<Settings, 'apiBaseUrl' | 'privateByDefault'>;
  /** Everybody who has dictated on this computer. */
  owners(): ReadonlySet<string>;
  /** Null: not now. */
  readClipboardText(timeoutMs: number): Promise<string | null>;
  /** False: nobody has copied anything since the last call. */
  hasNews(): boolean;
  write(content: ClipboardContent): void;
  /** As the person's own copy, which no insertion may replace. */
  copy(text: string): Promise<void>;
  tray: { refresh(): void; isOwn(): boolean };
}

const CLIPBOARD_HISTORY_MAX = 20;
/** Snippets to paste again, not documents. */
const CLIP_TEXT_MAX = 2000;
const WATCH_MS = 1500;
const READ_MS = 500;
/** Some programs copy what is selected while it is still growing. */
const SETTLE_MS = 100;
const PULL_PATIENCE_MS = 1000;
const OWN_WRITE_MS = 10_000;
/** A menu that is replaced as a whole waits until the copying is over: opened meanwhile, it would be half empty. */
const TRAY_AFTER_MS = { live: 400, replaced: 20_000 };

/** What the person has copied lately. The program's own writes are none of it. */
export function createClipboardHistory(ports: ClipboardHistoryPorts) {
  const { store, background } = ports;
  /** Of everybody who was signed in here. */
  let clips: Clip[] = [];
  /** As they were at the start. What is still on the clipboard may be somebody else's, and is no news. */
  let lastRun: readonly Clip[] = [];
  const exchange = createClipExchange({
    ...ports,
    merge(incoming) {
      const changed = merge(incoming);
      if (changed) persistClipboard();
      return changed;
    },
  });
  let clipboardSeen: string | null = null;
  /** Our own writes that the watch has not met yet: the desktop takes them a moment later. */
  let ownWrites: { text: string; at: number }[] = [];
  let watching = false;
  let reading = false;
  let settling: NodeJS.Timeout | undefined;
  let unread = true;
  /** What is on the clipboard now belongs to what was forgotten, although the watch may not have met it yet. */
  let forgetting = false;
  let trayTimer: NodeJS.Timeout | undefined;

  function trayClipsLater(): void {
    clearTimeout(trayTimer);
    const isLive = ports.tray.isOwn() || ports.platform.id === 'darwin';
    trayTimer = setTimeout(ports.tray.refresh, isLive ? TRAY_AFTER_MS.live : TRAY_AFTER_MS.replaced);
  }

  /** With those that were copied while nobody was signed in, and those of an older version. */
  const isTheirs = ({ owner }: Clip) => !owner || owner === ports.session.owner();
  const theirClips = (): Clip[] => clips.filter(isTheirs);

  function replaceTheirs(theirs: readonly Clip[]): void {
    clips = [...theirs, ...clips.filter((clip) => !isTheirs(clip))];
    trayClipsLater();
  }

  /** From then on they all name whoever is signed in. */
  function merge(incoming: readonly Clip[]): boolean {
    const owner = ports.session.owner() ?? '';
    const theirs = theirClips();
    const changed = mergeClips(theirs, incoming, CLIPBOARD_HISTORY_MAX) || theirs.some((clip) => clip.owner !== owner);
    replaceTheirs(theirs.map((clip) => ({ ...clip, owner })));
    return changed;
  }

  function persistClipboard(): void {
    if (ports.settings().privateByDefault || clips.length === 0) store.forgetClipboard();
    else store.saveClipboard(clips);
  }

  /** A write that was never met is forgotten in time, so that the person can copy the same text. */
  function isOwn(text: string): boolean {
    const fresh = ownWrites.filter(({ at }) => Date.now() - at < OWN_WRITE_MS);
    const place = fresh.findLastIndex((write) => isSameClip(text, write.text));
    // A tool may tidy it when we have met it already.
    ownWrites = fresh.slice(Math.max(place, 0));
    return place >= 0;
  }

  function clipboardTook(raw: string): void {
    const text = raw.trim();
    const own = isOwn(text);
    if (text === clipboardSeen) return;
    const isLeft = clipboardSeen === null && lastRun.some((clip) => clip.text === text);
    clipboardSeen = text;
    if (own || isLeft) return;
    if (!text || text.length > CLIP_TEXT_MAX || text === theirClips()[0]?.text) return;
    merge([{ text, at: Date.now() }]);
    persistClipboard();
    background('clipboard', () => exchange.uploadClip(text));
  }

  async function look(): Promise<void> {
    if (reading) return;
    reading = true;
    const text = await ports.readClipboardText(READ_MS).catch(() => null);
    reading = false;
    unread = text === null;
    if (text === null) return;
    if (!forgetting) return clipboardTook(text);
    forgetting = false;
    clipboardSeen = text.trim();
  }

  /** The next copy may come before the watch looks again. */
  function copied(): void {
    clearTimeout(settling);
    settling = setTimeout(() => (reading ? copied() : void look()), SETTLE_MS);
  }

  function watchClipboard(): void {
    if (watching) return;
    watching = true;
    setInterval(() => {
      if (!reading && (ports.hasNews() || unread)) void look();
    }, WATCH_MS);
  }

  /** With what other devices have copied, if the service tells soon; else that is there the next time. */
  async function recentClips(): Promise<readonly Clip[]> {
    await Promise.race([exchange.pullClipboard(), pause(PULL_PATIENCE_MS)]);
    return theirClips();
  }

  function forgetHere(): void {
    replaceTheirs([]);
    forgetting = true;
    void look();
    persistClipboard();
  }

  const requests: Pick<RequestHandlers, 'clipboard-recent' | 'clipboard-write' | 'clipboard-forget'> = {
    'clipboard-recent': async () => (await recentClips()).map(({ text }) => text),
    'clipboard-write': async (text) => {
      await ports.copy(typeof text === 'string' ? text : '');
      return { ok: true };
    },
    'clipboard-forget': () => {
      const newest = theirClips()[0]?.at ?? 0;
      forgetHere();
      background('clipboard', () => exchange.forget(newest));
      return true;
    },
  };

  return {
    requests,
    copied,
    clipboardHistory: (): readonly Clip[] => theirClips(),
    recentClips,
    forgetHere,
    persistClipboard,

    /** For what the program puts there for itself; a copy that the person asks for is an ordinary write. */
    writeOwnClipboard(content: ClipboardContent): void {
      const text = (content.text ?? '').trim();
      if (text.length <= CLIP_TEXT_MAX) ownWrites.push({ text, at: Date.now() });
      ports.write(content);
    },

    /** With the clips of the last run. */
    startClipboardWatch(): void {
      if (clips.length === 0 && !ports.settings().privateByDefault) {
        lastRun = store.loadClipboard();
        clips = [...lastRun];
        // The saved session is restored later in this same turn.
        setImmediate(() => {
          // An older version did not tell whose they are. Where others dictate too, each finds theirs at the service.
          const isShared = () => [...ports.owners()].some((owner) => owner !== ports.session.owner());
          clips = clips.filter(({ owner }) => owner !== undefined || !isShared());
          background('clipboard', exchange.pullClipboard);
        });
      }
      watchClipboard();
    },
  };
}
