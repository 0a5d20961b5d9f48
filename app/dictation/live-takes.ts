import type { Logger } from '../core/logger';
import type { ApiRequest } from '../service/api-request';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import { LiveTake } from './live';

export interface LiveTakesPorts {
  logger: Pick<Logger, 'info'>;
  apiRequest: ApiRequest;
  session: { token(): string | null };
  accountCanAct(): boolean;
  settings(): { readonly apiBaseUrl: string; readonly liveDictation: boolean; readonly sourceLanguage: string };
}

export type LiveTakes = ReturnType<typeof createLiveTakes>;

const LIVE_TAKES_KEPT = 3;

/** The live takes by their recordings' numbers. The last dictation may still be on its way when the next begins. */
export function createLiveTakes({ logger, apiRequest, session, accountCanAct, settings }: LiveTakesPorts) {
  const liveTakes = new Map<unknown, { take: LiveTake; token: string }>();
  const find = (serial: unknown) => liveTakes.get(serial)?.take;

  function drop(serial: unknown): void {
    find(serial)?.cancel();
    liveTakes.delete(serial);
  }

  function startLiveTake(serial: unknown, options: { sourceLanguage: string; isPrivate: boolean }): boolean {
    const { apiBaseUrl, liveDictation, sourceLanguage } = settings();
    const token = session.token();
    if (!liveDictation || !LiveTake.available() || !token || !accountCanAct()) return false;
    drop(serial);
    for (const [oldest] of [...liveTakes].slice(0, Math.max(0, liveTakes.size - LIVE_TAKES_KEPT + 1))) drop(oldest);
    const take = new LiveTake({
      request: (method, path, request) => apiRequest(apiBaseUrl, method, path, { token, ...request }),
      log: logger,
      sourceLanguage: options.sourceLanguage || sourceLanguage || 'auto',
      isPrivate: options.isPrivate,
    });
    liveTakes.set(serial, { take, token });
    return true;
  }

  /** For the dictation that finishes it. One that was begun in another session is of no use. */
  function claimLiveTake(serial: unknown): LiveTake | null {
    const found = liveTakes.get(serial);
    liveTakes.delete(serial);
    if (!found || found.token === session.token()) return found?.take ?? null;
    found.take.cancel();
    return null;
  }

  const requests: Pick<RequestHandlers, 'live-start' | 'live-cancel'> = {
    'live-start': ({ serial, sourceLanguage, private: isPrivate }) => {
      const options = { sourceLanguage: typeof sourceLanguage === 'string' ? sourceLanguage : '' };
      const started = startLiveTake(serial, { ...options, isPrivate: isPrivate === true });
      return started ? { ok: true } : { ok: false, status: 0 };
    },
    'live-cancel': ({ serial }) => {
      drop(serial);
      return { ok: true };
    },
  };
  const oneWays: Pick<OneWayHandlers, 'live-chunk' | 'live-up'> = {
    'live-chunk': ({ serial, audio }) => {
      if (audio instanceof Uint8Array) find(serial)?.push(audio);
    },
    'live-up': ({ serial }) => find(serial)?.up(),
  };
  return { requests, oneWays, claimLiveTake };
}
