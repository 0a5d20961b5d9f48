import { tell } from '../../core/helper-answers';
import { RATE } from '../../shared/sound';
import { createSecondThoughts } from './second-thoughts';
import type { Held } from './shelf';
import {
  createDetector,
  createRecognizer,
  createSynthesizer,
  type DetectorSettings,
  type RecognizerFiles,
  type Speech,
  type VoiceFiles,
  WINDOW,
} from './speech-toolkit';

const isSound = (value: unknown): value is Float32Array => value instanceof Float32Array;

export async function loadRecognizer({ files }: Record<string, unknown>): Promise<Held> {
  const recognize = await createRecognizer(files as RecognizerFiles);
  // The end of a dictation would wait for a guess that the person has talked past.
  return { isParallel: true, work: ({ samples }) => recognize(isSound(samples) ? samples : new Float32Array()) };
}

export async function loadVoice({ files }: Record<string, unknown>): Promise<Held & { sampleRate: number }> {
  const voice = await createSynthesizer(files as VoiceFiles);
  return {
    sampleRate: voice.sampleRate,
    work: ({ speech, part }) =>
      voice.speak(speech as Speech, (samples) => {
        if (part) tell({ part, samples });
      }),
  };
}

/** After a loud voice it misses a much quieter one, unless it forgets. That is a second and a half. */
const FORGET_AFTER = Math.round((1.5 * RATE) / WINDOW);

const STRICTER = 0.7;

/** Hears a stretch of sound by itself, and is harder to convince. */
function createStricter(settings: DetectorSettings) {
  let detector: ReturnType<typeof createDetector> | null = null;
  return (windows: readonly Float32Array[]): boolean => {
    detector ??= createDetector({ ...settings, threshold: Math.max(STRICTER, settings.threshold) });
    detector.reset();
    return windows.some(detector.accept);
  };
}

/** Answers for each window of its sound. */
export function loadDetector({ settings }: Record<string, unknown>): Held {
  const { accept, reset } = createDetector(settings as DetectorSettings);
  const thinkAgain = createSecondThoughts(createStricter(settings as DetectorSettings));
  let quiet = 0;
  const judge = (window: Float32Array) => {
    const speaks = accept(window);
    quiet = speaks ? 0 : quiet + 1;
    if (quiet === FORGET_AFTER) reset();
    return thinkAgain(window, speaks);
  };
  return {
    work({ samples }) {
      const sound = isSound(samples) ? samples : new Float32Array();
      return Array.from({ length: Math.floor(sound.length / WINDOW) }, (_, at) =>
        judge(sound.slice(at * WINDOW, (at + 1) * WINDOW)),
      );
    },
  };
}
