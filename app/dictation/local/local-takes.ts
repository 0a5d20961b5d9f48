import type { Logger } from '../../core/logger';
import type { OneWayHandlers, RequestHandlers } from '../../shared/channels';
import type { Spoken } from '../live-takes';
import { create, type LocalTake, type Recognize } from './local-take';

export interface LocalTakesPorts {
  logger: Pick<Logger, 'info'>;
  recognizer(sourceLanguage: string | undefined): Recognize;
}

const OPEN_AT_MOST = 3;

/** The recordings that this computer hears while they are spoken, by their numbers. */
export function createLocalTakes({ logger, recognizer }: LocalTakesPorts) {
  const localTakes = new Map<unknown, { take: LocalTake; sourceLanguage?: string }>();

  function drop(serial: unknown): void {
    localTakes.get(serial)?.take.cancel();
    localTakes.delete(serial);
  }

  function start(serial: unknown, sourceLanguage?: string): void {
    drop(serial);
    for (const [oldest] of [...localTakes].slice(0, Math.max(0, localTakes.size - OPEN_AT_MOST + 1))) drop(oldest);
    localTakes.set(serial, { take: create(recognizer(sourceLanguage), logger.info), sourceLanguage });
  }

  const requests: Pick<RequestHandlers, 'local-start' | 'local-cancel'> = {
    'local-start': ({ serial, sourceLanguage }) => {
      start(serial, typeof sourceLanguage === 'string' ? sourceLanguage : undefined);
      return { ok: true };
    },
    'local-cancel': ({ serial }) => {
      drop(serial);
      return { ok: true };
    },
  };
  const oneWays: Pick<OneWayHandlers, 'local-chunk' | 'local-up'> = {
    'local-chunk': ({ serial, pcm }) => localTakes.get(serial)?.take.push(samplesOf(pcm)),
    'local-up': ({ serial }) => localTakes.get(serial)?.take.up(),
  };

  return {
    requests,
    oneWays,
    /** For whoever finishes it. */
    claim(serial: unknown): LocalTake | null {
      const take = localTakes.get(serial)?.take ?? null;
      localTakes.delete(serial);
      return take;
    },
    /** Of a page that will never hand it over. */
    claimSpoken(serial: unknown): Omit<Spoken, 'private'> | null {
      const found = localTakes.get(serial);
      drop(serial);
      if (!found || found.take.seconds() === 0) return null;
      return { audio: bytesOf(found.take.samples()), kind: 'pcm', sourceLanguage: found.sourceLanguage ?? '' };
    },
  };
}

/** 32-bit floats, as they come from a page or from the disk. */
export function samplesOf(bytes: unknown): Float32Array {
  if (!(bytes instanceof Uint8Array)) return new Float32Array();
  const aligned = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
  return new Float32Array(aligned.buffer, aligned.byteOffset, Math.floor(aligned.byteLength / 4));
}

export const bytesOf = ({ buffer, byteOffset, byteLength }: Float32Array) =>
  new Uint8Array(buffer, byteOffset, byteLength);
