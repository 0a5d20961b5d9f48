import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { RATE } from '../../shared/sound';

/** The one door to the speech toolkit: its recognizer, its voices and its detector of speech. */

/** Samples that the detector judges at once. */
export const WINDOW = 512;

export interface RecognizerFiles {
  encoder: string;
  decoder: string;
  joiner: string;
  tokens: string;
  threads: number;
}

export interface VoiceFiles {
  model: string;
  tokens: string;
  threads: number;
  /** For voices that read characters themselves. */
  lexicon?: string;
  /** Several, with commas in between. */
  ruleFsts?: string;
}

export interface Speech {
  text: string;
  /** Sentence by sentence, for a voice that does not read its text itself. */
  phonemes?: readonly string[];
  speed: number;
}

export interface Spoken {
  samples: Float32Array;
  sampleRate: number;
}

export interface DetectorSettings {
  model: string;
  /** From 0 to 1. */
  threshold: number;
}

interface Recognizer {
  createStream(): { acceptWaveform(sound: Spoken): void };
  decodeAsync(stream: object): Promise<{ text?: string }>;
}

interface Synthesizer {
  sampleRate: number;
  generateAsync(request: object): Promise<Spoken>;
}

interface Detector {
  acceptWaveform(samples: Float32Array): void;
  isDetected(): boolean;
  isEmpty(): boolean;
  pop(): void;
  reset(): void;
}

interface Toolkit {
  OfflineRecognizer: { createAsync(config: object): Promise<Recognizer> };
  OfflineTts: { createAsync(config: object): Promise<Synthesizer> };
  Vad: new (config: object, bufferSeconds: number) => Detector;
}

const toolkit = (): Toolkit => createRequire(import.meta.url)('sherpa-onnx-node');

/** The toolkit ends the process over a damaged list. */
async function checkTokens(file: string): Promise<void> {
  const lines = (await readFile(file, 'utf8')).split('\n').filter((line) => line.trim() !== '');
  const isWhole = lines.every((line, index) => /\s(\d+)\s*$/.exec(line)?.[1] === String(index));
  if (!isWhole || !lines.at(-1)?.startsWith('<blk> ')) throw new Error('the list of tokens is damaged');
}

export async function createRecognizer({ encoder, decoder, joiner, tokens, threads }: RecognizerFiles) {
  await checkTokens(tokens);
  const recognizer = await toolkit().OfflineRecognizer.createAsync({
    featConfig: { sampleRate: RATE, featureDim: 80 },
    modelConfig: {
      transducer: { encoder, decoder, joiner },
      tokens,
      numThreads: threads,
      provider: 'cpu',
      modelType: 'nemo_transducer',
      debug: 0,
    },
  });
  return async (samples: Float32Array): Promise<string> => {
    const stream = recognizer.createStream();
    stream.acceptWaveform({ samples, sampleRate: RATE });
    return (await recognizer.decodeAsync(stream)).text ?? '';
  };
}

/** Freed by the garbage collector while it speaks, a voice ends the process. */
const speaking = new Set<Synthesizer>();

export async function createSynthesizer({ model, tokens, lexicon, ruleFsts, threads }: VoiceFiles) {
  const voice = await toolkit().OfflineTts.createAsync({
    model: { vits: { model, tokens, ...(lexicon && { lexicon }) }, numThreads: threads, provider: 'cpu', debug: 0 },
    ...(ruleFsts && { ruleFsts }),
    maxNumSentences: 1,
  });
  return {
    sampleRate: voice.sampleRate,
    /** `heard`: each clause, as soon as it is made. */
    async speak({ text, phonemes, speed }: Speech, heard: (samples: Float32Array) => void): Promise<Spoken> {
      const codePoints = phonemes?.map((sentence) => Array.from(sentence, (sound) => sound.codePointAt(0)));
      speaking.add(voice);
      try {
        return await voice.generateAsync({
          text,
          enableExternalBuffer: false,
          generationConfig: { sid: 0, speed, ...(codePoints && { phonemeCodepoints: codePoints }) },
          onProgress({ samples }: Spoken) {
            try {
              // The next clause is made in the same place.
              if (samples.length > 0) heard(samples.slice());
            } catch {
              // The rest has to be spoken all the same.
            }
            return 1;
          },
        });
      } finally {
        speaking.delete(voice);
      }
    },
  };
}

/** Tells of one window after another whether somebody speaks. */
export function createDetector({ model, threshold }: DetectorSettings) {
  const sileroVad = {
    model,
    threshold,
    minSilenceDuration: 0.08,
    minSpeechDuration: 0.08,
    windowSize: WINDOW,
    maxSpeechDuration: 20,
  };
  const config = { sileroVad, sampleRate: RATE, numThreads: 1, provider: 'cpu', debug: 0 };
  const detector = new (toolkit().Vad)(config, 60);
  return {
    accept(samples: Float32Array): boolean {
      detector.acceptWaveform(samples);
      const speaks = detector.isDetected();
      while (!detector.isEmpty()) detector.pop();
      return speaks;
    },
    reset: () => detector.reset(),
  };
}
