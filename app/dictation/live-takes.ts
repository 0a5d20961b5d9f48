import type { Logger } from '../core/logger';
import type { ApiRequest } from '../service/api-request';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { Kept } from './kept';
import { LiveTake } from './live';
import type { KeptKind } from './pending';

export interface LiveTakesPorts {
  logger: Pick<Logger, 'info'>;
  apiRequest: ApiRequest;
  session: { token(): string | null; owner(): string | null };
  accountCanAct(): boolean;
  settings(): { readonly apiBaseUrl: string; readonly liveDictation: boolean; readonly sourceLanguage: string };
  kept: Pick<Kept, 'pendingStore' | 'keptInFlight'>;
}

export type LiveTakes = ReturnType<typeof createLiveTakes>;

const LIVE_TAKES_KEPT = 3;

/** What the page has streamed of a recording: as good as the recording itself, up to there. */
export interface Spoken {
  audio: Uint8Array;
  kind: KeptKind;
  private: boolean;
  sourceLanguage: string;
}

interface Entry {
  take: LiveTake;
  /** Whose words these are. */
  account: string;
  heard: Uint8Array[];
  /** The same on disk, for the next run, should this one end before the recording does. */
  keptId: string | null;
  options: Omit<Spoken, 'audio' | 'kind'>;
}

/** The live takes by their recordings' numbers. The last dictation may still be on its way when the next begins. */
export function createLiveTakes({ logger, apiRequest, session, accountCanAct, settings, kept }: LiveTakesPorts) {
  const liveTakes = new Map<unknown, Entry>();
  const find = (serial: unknown) => liveTakes.get(serial)?.take;

  function forget(serial: unknown): void {
    const keptId = liveTakes.get(serial)?.keptId;
    liveTakes.delete(serial);
    if (!keptId) return;
    kept.pendingStore.forget(keptId);
    kept.keptInFlight.delete(keptId);
  }

  function drop(serial: unknown): void {
    find(serial)?.cancel();
    forget(serial);
  }

  function keepPiece(entry: Entry, piece: Uint8Array): void {
    entry.heard.push(piece);
    if (entry.keptId) kept.pendingStore.add(entry.keptId, piece);
    else if (entry.heard.length === 1) {
      entry.keptId = kept.pendingStore.keep(piece, { opts: entry.options, owner: entry.account });
      if (entry.keptId) kept.keptInFlight.add(entry.keptId);
    }
  }

  function startLiveTake(serial: unknown, options: Entry['options']): boolean {
    const { apiBaseUrl, liveDictation, sourceLanguage } = settings();
    const token = session.token();
    const speaker = session.owner();
    if (!liveDictation || !LiveTake.available() || !token || !speaker || !accountCanAct()) return false;
    drop(serial);
    for (const [oldest] of [...liveTakes].slice(0, Math.max(0, liveTakes.size - LIVE_TAKES_KEPT + 1))) drop(oldest);
    const take = new LiveTake({
      request: (method, path, request) => {
        // Renewed meanwhile, perhaps.
        const latest = session.owner() === speaker ? session.token() : token;
        return apiRequest(apiBaseUrl, method, path, { token: latest, ...request });
      },
      log: logger,
      sourceLanguage: options.sourceLanguage || sourceLanguage || 'auto',
      isPrivate: options.private,
    });
    liveTakes.set(serial, { take, account: speaker, heard: [], keptId: null, options });
    return true;
  }

  /** For the dictation that finishes it. One that another account began is of no use. */
  function claimLiveTake(serial: unknown): LiveTake | null {
    const found = liveTakes.get(serial);
    forget(serial);
    if (!found || found.account === session.owner()) return found?.take ?? null;
    found.take.cancel();
    return null;
  }

  /** Of a page that will never hand it over. */
  function claimSpoken(serial: unknown): Spoken | null {
    const found = liveTakes.get(serial);
    drop(serial);
    return found && found.heard.length > 0
      ? { ...found.options, audio: Buffer.concat(found.heard), kind: 'webm' }
      : null;
  }

  const requests: Pick<RequestHandlers, 'live-start' | 'live-cancel'> = {
    'live-start': ({ serial, sourceLanguage, private: isPrivate }) => {
      const language = typeof sourceLanguage === 'string' ? sourceLanguage : '';
      const started = startLiveTake(serial, { sourceLanguage: language, private: isPrivate === true });
      return started ? { ok: true } : { ok: false, status: 0 };
    },
    'live-cancel': ({ serial }) => {
      drop(serial);
      return { ok: true };
    },
  };
  const oneWays: Pick<OneWayHandlers, 'live-chunk' | 'live-up'> = {
    'live-chunk': ({ serial, audio }) => {
      if (!(audio instanceof Uint8Array)) return;
      const entry = liveTakes.get(serial);
      entry?.take.push(audio);
      if (entry) keepPiece(entry, audio);
    },
    'live-up': ({ serial }) => find(serial)?.up(),
  };
  return { requests, oneWays, claimLiveTake, claimSpoken };
}
