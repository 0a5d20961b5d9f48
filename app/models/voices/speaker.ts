import { createRequire } from 'node:module';
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import type { Logger } from '../../core/logger';
import type { SpeechOptions, SpokenText } from '..';
import type { ModelHost } from '../hosts/model-host';
import type { VoiceEntry } from './catalogue';
import { ESPEAK } from './espeak';
import type { voiceFiles } from './voice-files';

export interface SpeakerPorts {
  logger: Pick<Logger, 'info'>;
  entryOf(code: string): [language: string, entry: VoiceEntry] | null;
  files: ReturnType<typeof voiceFiles>;
  host: Pick<ModelHost, 'speech' | 'onExit'>;
}

type Loaded = ReturnType<ModelHost['speech']['loadVoice']>;

const MAX_LOADED = 2;
const USUAL_RATE = 22_050;
const NO_ESPEAK = 'no espeak-ng on this computer';

const speedOf = (speed: unknown) => Math.min(1.8, Math.max(0.6, Number(speed) || 1));

/** Reads texts aloud in the voice of their language. The voices are held in a process of their own. */
export function createSpeaker({ logger, entryOf, files, host }: SpeakerPorts) {
  const log = (line: string) => logger.info(`local voice: ${line}`);
  /** By language, in the order of their last use. */
  const loaded = new Map<string, Loaded>();
  host.onExit(() => loaded.clear());

  /** Null until somebody needs to know. */
  let espeak: boolean | null = null;

  function missEspeak(reason: string): void {
    if (espeak !== false) log(`${NO_ESPEAK} (${reason})`);
    espeak = false;
  }

  function hasEspeak(): boolean {
    if (espeak !== null) return espeak;
    try {
      const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
      // Only whether it is there: what it does with a text, it does in the voices' process.
      koffi.load(ESPEAK).unload();
      espeak = true;
    } catch (failure) {
      missEspeak(reasonOf(failure));
    }
    return espeak === true;
  }

  const readsItself = (language: string, entry: VoiceEntry) =>
    entry.kind === 'melo' || files.readingOf(entry, language).type === 'text';

  async function phonemesOf(text: string, language: string, entry: VoiceEntry, byClause: boolean): Promise<string[]> {
    const reading = files.readingOf(entry, language);
    if (reading.type === 'espeak' && !hasEspeak()) throw new Error(NO_ESPEAK);
    const { sentences, noEspeak } = await host.speech.phonemes({ text, reading, byClause, words: entry.words });
    if (noEspeak === undefined) return sentences;
    missEspeak(noEspeak);
    throw new Error(NO_ESPEAK);
  }

  async function loadAnew(entry: VoiceEntry): Loaded {
    if (!files.installed(entry)) throw new Error('the voice is not on this computer');
    const started = Date.now();
    const voice = await host.speech.loadVoice(files.partsOf(entry));
    log(`${entry.id} loaded in ${Date.now() - started} ms`);
    return voice;
  }

  /** Answers with the very promise that is kept: whoever waits for it speaks before the voice can be let go. */
  function load(language: string, entry: VoiceEntry): Loaded {
    const voice = loaded.get(language) ?? loadAnew(entry);
    const isNew = !loaded.delete(language);
    loaded.set(language, voice);
    if (!isNew) return voice;
    voice.catch(() => {
      if (loaded.get(language) === voice) loaded.delete(language);
    });
    const [oldest] = loaded;
    if (oldest && loaded.size > MAX_LOADED) {
      loaded.delete(oldest[0]);
      quietly(async () => (await oldest[1]).release());
    }
    return voice;
  }

  return {
    async synth(text: string, code: string, { speed, onChunk }: SpeechOptions = {}): Promise<SpokenText> {
      const found = entryOf(code);
      if (!found) throw new Error(`no voice for ${code}`);
      const [language, entry] = found;
      const phonemes =
        entry.kind === 'melo' ? undefined : await phonemesOf(text, language, entry, onChunk !== undefined);
      if (phonemes?.length === 0) return { samples: new Float32Array(), sampleRate: USUAL_RATE, ms: 0 };

      const voice = await load(language, entry);
      const started = Date.now();
      const heard = (samples: Float32Array) => quietly(() => onChunk?.(samples, voice.sampleRate || USUAL_RATE));
      const spoken = await voice.speak({ text, phonemes, speed: speedOf(speed) }, onChunk && heard);
      return { ...spoken, ms: Date.now() - started };
    },

    /** Loads the voice ahead of its use. */
    warm(code: string): void {
      const found = entryOf(code);
      if (found && files.installed(found[1])) quietly(() => load(...found));
    },

    /** Whether this computer can make the sounds of a language. */
    espeakOk(code: string): boolean {
      const found = entryOf(code);
      return (found !== null && readsItself(...found)) || hasEspeak();
    },

    /** Null while nobody has asked. */
    espeak: () => espeak,
  };
}
