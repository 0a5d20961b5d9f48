import type { Logger } from '../../core/logger';
import type { OneWayHandlers, RequestHandlers } from '../../shared/channels';
import type { LocalEar } from './ear';
import { create, type LocalTake } from './local-take';

export interface LocalTakesPorts {
  logger: Pick<Logger, 'info'>;
  /** None: no model is installed. */
  localEar: LocalEar | null;
}

export type LocalTakes = ReturnType<typeof createLocalTakes>;

const OPEN_AT_MOST = 3;

export function createLocalTakes({ logger, localEar }: LocalTakesPorts) {
  const localTakes = new Map<unknown, LocalTake>();

  function drop(serial: unknown): void {
    localTakes.get(serial)?.cancel();
    localTakes.delete(serial);
  }

  function startLocalTake(serial: unknown, sourceLanguage: unknown): boolean {
    if (!localEar) return false;
    drop(serial);
    for (const [oldest] of [...localTakes].slice(0, Math.max(0, localTakes.size - OPEN_AT_MOST + 1))) drop(oldest);
    const recognize = localEar.recognizer(typeof sourceLanguage === 'string' ? sourceLanguage : '');
    localTakes.set(serial, create(recognize, logger.info));
    return true;
  }

  const requests: Pick<RequestHandlers, 'local-start' | 'local-cancel'> = {
    'local-start': ({ serial, sourceLanguage }) =>
      startLocalTake(serial, sourceLanguage) ? { ok: true } : { ok: false, status: 0 },
    'local-cancel': ({ serial }) => {
      drop(serial);
      return { ok: true };
    },
  };
  const oneWays: Pick<OneWayHandlers, 'local-chunk' | 'local-up' | 'local-audio'> = {
    'local-chunk': ({ serial, pcm }) => {
      if (pcm instanceof Uint8Array) localTakes.get(serial)?.push(samplesOf(pcm));
    },
    'local-up': ({ serial }) => localTakes.get(serial)?.up(),
    'local-audio': ({ serial, audio }) =>
      localEar?.localAudioArrived(serial, audio instanceof Uint8Array ? audio : null),
  };

  return {
    requests,
    oneWays,
    /** For the dictation that finishes it. */
    claimLocalTake(serial: unknown): LocalTake | null {
      const take = localTakes.get(serial) ?? null;
      localTakes.delete(serial);
      return take;
    },
  };
}

/** Bytes from a page lie aligned. */
export const samplesOf = (bytes: Uint8Array): Float32Array =>
  new Float32Array(bytes.buffer, bytes.byteOffset, Math.floor(bytes.byteLength / 4));
