import { reasonOf } from '../../core/errors';
import type { Logger } from '../../core/logger';
import type { EarStatus, ModelTier } from '../../shared/models';
import type { Translation, Translator } from '..';
import { createSeat } from '../ears/seat';
import type { BackendDevice, ModelHost } from '../hosts/model-host';
import { guessLang } from './guess-language';
import { code } from './languages';
import { END_OF_TURN, outCap, prompt, START_OF_TURN } from './prompt';

export interface TranslatorPorts {
  logger: Pick<Logger, 'info'>;
  ear: { status(): Pick<EarStatus, 'models'>; modelFile(tier: ModelTier): string | null };
  host: Pick<ModelHost, 'llama'>;
  /** Bytes; null when nobody can tell. */
  freeVramNow(): Promise<number | null>;
}

interface Job {
  isDraft: boolean;
  text: string;
  src: string;
  tgt: string;
  resolve(translation: Translation | null): void;
  reject(failure: unknown): void;
}

type Model = Awaited<ReturnType<ModelHost['llama']['loadModel']>>;

/** The seat takes many; here there is only this one. */
const THE_ONE = 'translate';
const IDLE_MS = 600_000;
const N_CTX = 1024;
const MIN_GPU_BYTES = 3.2e9;
/** A card that is filled by another program can take the process with it. */
const NEED_FREE_BYTES = 3.2e9;

const memoryOf = ({ maxMemorySize }: BackendDevice) => maxMemorySize ?? 0;

/** Translates the lines of a call one after the other, with a language model on the graphics card. */
export function createTranslator({
  logger,
  ear,
  host,
  freeVramNow,
}: TranslatorPorts): Translator & { unload(): Promise<void> } {
  const log = (line: string) => logger.info(`local translate: ${line}`);

  let asking: Promise<boolean> | null = null;
  let gpu: boolean | null = null;
  let gpuName = '';

  const queue: Job[] = [];
  let working = false;
  let lastMs = 0;
  let lastError = '';
  let tooFull: { free: number; need: number } | null = null;

  async function findCard(): Promise<boolean> {
    try {
      const cards = (await host.llama.getBackendDevicesInfo('vulkan')).filter(({ type }) => type === 'gpu');
      const [card] = cards.sort((one, other) => memoryOf(other) - memoryOf(one));
      gpuName = card?.deviceName ?? '';
      gpu = card !== undefined && memoryOf(card) >= MIN_GPU_BYTES;
      if (!gpu) log('no graphics card for it (none is large enough)');
    } catch (failure) {
      gpu = false;
      log(`no graphics card for it (${reasonOf(failure)})`);
    }
    return gpu;
  }

  function hasGpu(): Promise<boolean> {
    asking ??= findCard();
    return asking;
  }

  async function checkRoom(): Promise<void> {
    const free = await freeVramNow();
    tooFull = free !== null && free < NEED_FREE_BYTES ? { free, need: NEED_FREE_BYTES } : null;
    if (tooFull) throw new Error(`the graphics card is busy (${(tooFull.free / 1e9).toFixed(1)} GB free)`);
  }

  async function load(): Promise<Model> {
    const file = ear.modelFile('translate');
    if (!file) throw new Error('the translator is not on this computer');
    if (!(await hasGpu())) throw new Error('no graphics card for the translator');
    await checkRoom();

    const started = Date.now();
    const loaded = await host.llama.loadModel({ model: file, n_ctx: N_CTX, n_gpu_layers: 99, n_threads: 2 }, 'vulkan');
    // The card makes itself ready with the first line, which should be nobody's.
    await complete(loaded, prompt('en', 'ru', 'Hello.'), 8, [END_OF_TURN]).catch(() => {});
    if (!loaded.isThere()) throw new Error('the model process stopped');
    log(`TranslateGemma loaded and warmed in ${Date.now() - started} ms${gpuName && ` (${gpuName})`}`);
    return loaded;
  }

  const complete = (chosen: Model, asked: string, most: number, stop: string[]) =>
    chosen.completion({ prompt: asked, n_predict: most, temperature: 0, stop });

  const seat = createSeat({
    load,
    idleMs: IDLE_MS,
    changed(what) {
      if (what === 'let go') log('let go after a quiet while');
    },
  });

  async function translateNow({ text, src, tgt }: Job): Promise<Translation> {
    const started = Date.now();
    const answer = await seat.use(THE_ONE, (model) =>
      complete(model, prompt(src, tgt, text), outCap(text), [END_OF_TURN, START_OF_TURN]),
    );
    lastMs = Date.now() - started;
    lastError = '';
    const said = answer.text.replaceAll(END_OF_TURN, '').replaceAll(START_OF_TURN, '').trim();
    return { text: said, ms: lastMs, src, tgt };
  }

  async function pump(): Promise<void> {
    if (working) return;
    const job = queue.shift();
    if (!job) return;
    working = true;
    try {
      job.resolve(await translateNow(job));
    } catch (failure) {
      lastError = reasonOf(failure);
      job.reject(failure);
    }
    working = false;
    void pump();
  }

  /** Finished lines go first, and of the drafts only the newest waits. */
  function enqueue(job: Job): void {
    const draft = queue.findIndex(({ isDraft }) => isDraft);
    if (!job.isDraft) queue.splice(draft < 0 ? queue.length : draft, 0, job);
    else {
      if (draft >= 0) queue.splice(draft, 1)[0]?.resolve(null);
      queue.push(job);
    }
    void pump();
  }

  return {
    async translate(text, from, to, { draft = false } = {}) {
      const said = text.trim();
      const tgt = code(to);
      const src = code(from === '' || from === 'auto' ? guessLang(text) : from);
      if (!said || !tgt || !src) return null;
      if (src === tgt) return { text: said, same: true, src, tgt, ms: 0 };
      return new Promise((resolve, reject) => enqueue({ isDraft: draft, text, src, tgt, resolve, reject }));
    },

    status() {
      const loaded = seat.loaded() !== null;
      const { installed, downloading, error, bytes } = ear.status().models.translate;
      return {
        installed,
        downloading,
        error: error || lastError || null,
        bytes,
        gpu,
        gpuName,
        loaded,
        busy: loaded ? null : tooFull,
        lastMs,
      };
    },

    hasGpu,

    async warm() {
      if (!ear.modelFile('translate')) return;
      try {
        await seat.use(THE_ONE, async () => {});
      } catch (failure) {
        lastError = reasonOf(failure);
      }
    },

    unload: seat.release,
    idle: () => !working && queue.length === 0,
  };
}
