import os from 'node:os';
import path from 'node:path';
import type { Logger } from '../core/logger';
import type { PlatformAdapter } from '../platform/contract';
import type { EarStatus, ModelStatus, ModelTier } from '../shared/models';
import { RATE } from '../shared/sound';
import type { HeardSpeech, Recognition } from '.';
import { type Catalogue, tierOf } from './catalogue';
import { createModelFolders } from './downloads/folders';
import { loadParakeetEar } from './ears/parakeet';
import { createSeat } from './ears/seat';
import { loadWhisperEar } from './ears/whisper';
import { createHardware } from './hardware';
import { createModelHost } from './hosts/model-host';

export interface LocalEarPorts {
  catalogue: Catalogue;
  userData: string;
  logger: Pick<Logger, 'info' | 'warn'>;
  /** The built script of the models' process. */
  script: string;
  run: PlatformAdapter['run'];
}

const IDLE_MS = 30 * 60_000;
const LANE_IDLE_MS = 5 * 60_000;
/** Beyond six, more threads take the processor and save no time. */
const THREADS = Math.max(2, Math.min(6, os.cpus().length - 2));

export type LocalEar = ReturnType<typeof createLocalEar>;

/** This computer's own recognizer: its models, from their download to what they hear. */
export function createLocalEar({ catalogue, userData, logger, script, run }: LocalEarPorts) {
  const log = (line: string) => logger.info(`local ear: ${line}`);
  const listeners = new Set<(status: EarStatus) => void>();
  const last = new Map<ModelTier, { ms: number; seconds: number }>();

  function changed(): void {
    if (listeners.size === 0) return;
    const now = status();
    for (const listener of [...listeners]) {
      try {
        listener(now);
      } catch {
        // The others still have to learn of it.
      }
    }
  }

  const hardware = createHardware({ run, changed });
  const folders = createModelFolders({ catalogue, userData, logger, changed });
  const hostFor = (name: string, isUrgent: boolean) => createModelHost({ name, script, isUrgent, log: logger.info });
  const whisper = hostFor('whisper', false);
  const parakeet = hostFor('parakeet', true);
  const callsParakeet = hostFor('parakeet-calls', true);
  for (const host of [whisper, parakeet]) host.onExit(changed);

  async function load(tier: ModelTier) {
    const since = Date.now();
    const { id, engine, files } = catalogue[tier];
    const folder = folders.dirOf(tier);
    const ear =
      engine === 'sherpa'
        ? await loadParakeetEar(folder, THREADS, parakeet)
        : await loadWhisperEar(path.join(folder, files[0]?.name ?? ''), { host: whisper, threads: THREADS, log });
    if (!ear.isThere()) throw new Error('the model process stopped');
    log(`${id} loaded and warmed in ${Date.now() - since} ms`);
    return ear;
  }

  const seat = createSeat({
    load,
    idleMs: IDLE_MS,
    changed(what) {
      if (what === 'let go') log('let go after a quiet while');
      changed();
    },
  });

  const lane = createSeat({
    async load(tier: ModelTier) {
      const since = Date.now();
      const ear = await loadParakeetEar(folders.dirOf(tier), 1, callsParakeet);
      log(`the calls lane (Parakeet, one thread) loaded in ${Date.now() - since} ms`);
      return ear;
    },
    idleMs: LANE_IDLE_MS,
    changed(what) {
      if (what === 'let go') log('the calls lane let go');
    },
  });

  const isEar = (tier: ModelTier) => catalogue[tier].engine !== 'llama';
  const hasLane = (tier: ModelTier) => catalogue[tier].engine === 'sherpa';

  function status(): EarStatus {
    const statusOf = (tier: ModelTier): ModelStatus => ({ ...folders.status(tier), last: last.get(tier) ?? null });
    const models = {
      fast: statusOf('fast'),
      exact: statusOf('exact'),
      max: statusOf('max'),
      translate: statusOf('translate'),
    };
    const loadedTier = seat.loaded();
    return { ...models.fast, loaded: loadedTier !== null, loadedTier, models, cpu: hardware.hardware() };
  }

  return {
    status,
    onChange(listener: (status: EarStatus) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    async download(name = 'fast'): Promise<EarStatus> {
      const tier = tierOf(name);
      if (tier) await folders.download(tier);
      return status();
    },
    cancel(name = 'fast'): void {
      const tier = tierOf(name);
      if (tier) folders.cancel(tier);
    },
    async remove(name = 'fast'): Promise<EarStatus> {
      const tier = tierOf(name);
      if (!tier) return status();
      folders.cancel(tier);
      if (seat.next() === tier) await seat.release();
      if (hasLane(tier)) await lane.release();
      await folders.remove(tier);
      changed();
      return status();
    },
    /** Null: it is not installed. */
    modelFile(name: string): string | null {
      const tier = tierOf(name);
      const file = tier && folders.installed(tier) && catalogue[tier].files[0];
      return tier && file ? path.join(folders.dirOf(tier), file.name) : null;
    },
    /** Null: every language. */
    languages: (name = 'fast') => catalogue[tierOf(name) ?? 'fast'].languages,
    findCard: hardware.findCard,

    async recognize(samples: Float32Array, options: Recognition): Promise<HeardSpeech> {
      const tier = tierOf(options.tier) ?? 'fast';
      if (!isEar(tier)) throw new Error('not an ear');
      const isCall = options.lane === 'calls' && hasLane(tier);
      const place = isCall ? lane : seat;
      if (place.next() !== tier && !folders.installed(tier)) throw new Error('the model is not on this computer');
      const heard = await place.use<HeardSpeech>(tier, async (ear) => {
        const since = Date.now();
        const { text, lang } = await ear.hear(samples, options.language, options.prompt);
        return { text, ms: Date.now() - since, seconds: samples.length / RATE, tier, ...(lang && { lang }) };
      });
      if (isCall) return { ...heard, lane: 'calls' };
      last.set(tier, { ms: heard.ms, seconds: heard.seconds });
      changed();
      return heard;
    },

    /** Begins to load it, ahead of its use. */
    warm(name = 'fast', options: { lane?: 'calls' } = {}): void {
      const tier = tierOf(name);
      if (!tier || !isEar(tier) || !folders.installed(tier)) return;
      const isCall = options.lane === 'calls' && hasLane(tier);
      const place = isCall ? lane : seat;
      if (isCall || (seat.loaded() !== tier && !seat.isLoading())) place.use(tier, async () => {}).catch(() => {});
    },
  };
}
