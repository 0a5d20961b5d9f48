/*
 * Turns a whisper.cpp model file into an ear. `whisperInit` tries the builds in order and keeps
 * the first that starts; the ear then converts samples to 16 bits, tidies the language and the
 * prompt, and trims the answer.
 */
import { reasonOf } from '../../core/errors';
import { RATE } from '../../shared/sound';
import type { ModelHost } from '../hosts/model-host';

/**
 * One second.
 */
const SILENCE = new Int16Array(RATE);

type Init = ModelHost['whisper']['initWhisper'];

/** The graphics card where one can be used, else the processor. */
async function whisperInit(initWhisper: Init, filePath: string, log: (line: string) => void) {
  const isMac = process.platform === 'darwin';
  for (const variant of isMac ? (['default'] as const) : (['vulkan', 'default'] as const)) {
    // A Mac has a single build, which uses the graphics chip on arm64 only; elsewhere the variant
    // itself decides.
    const useGpu = isMac ? process.arch === 'arm64' : variant === 'vulkan';
    const name = isMac ? (useGpu ? 'metal' : 'cpu') : variant;
    try {
      const context = await initWhisper({ filePath, useGpu }, variant);
      log(`whisper.cpp ${name} build`);
      return context;
    } catch (failure) {
      // Noted, not thrown, so that the next variant gets its turn. Only when none is left does the
      // load fail.
      log(`whisper.cpp ${name} build not usable (${reasonOf(failure)})`);
    }
  }
  throw new Error('whisper.cpp could not start');
}

/** Each value is cut to what it can be. */
export function toInt16(samples: Float32Array): Int16Array {
  const cut = new Int16Array(samples.length);
  for (const [index, value] of samples.entries()) {
    // Without this, 1.5 would become 49,150, which wraps round to -16,386 in 16 bits: a loud
    // click.
    const within = Math.max(-1, Math.min(1, value));
    // The negative side reaches one step further than the positive one.
    cut[index] = within * (within < 0 ? 32_768 : 32_767);
  }
  return cut;
}

export interface WhisperEarPorts {
  host: Pick<ModelHost, 'whisper'>;
  threads: number;
  log(line: string): void;
}

export async function loadWhisperEar(file: string, { host, threads, log }: WhisperEarPorts) {
  const context = await whisperInit(host.whisper.initWhisper, file, log);
  // A graphics card has to prepare itself at the first time, and the person's first words should not wait for that.
  await context.transcribeData(SILENCE, { language: 'en', temperature: 0, maxThreads: 4 }).catch(() => {});
  return {
    isThere: context.isThere,
    release: context.release,
    async hear(samples: Float32Array, language: string, prompt: string): Promise<{ text: string; lang?: string }> {
      // `pt-BR` is sent as `pt`. An empty prompt sends no key, and a long one keeps its first 600
      // characters.
      const { text, language: lang } = await context.transcribeData(toInt16(samples), {
        language: language.split('-')[0] || 'auto',
        temperature: 0,
        maxThreads: threads,
        ...(prompt && { prompt: prompt.slice(0, 600) }),
      });
      return { text: text.trim(), ...(lang && { lang }) };
    },
  };
}
