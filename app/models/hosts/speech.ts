import { tell } from '../../core/helper-answers';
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
  return { work: ({ samples }) => recognize(isSound(samples) ? samples : new Float32Array()) };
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

/** Answers for each window of its sound. */
export function loadDetector({ settings }: Record<string, unknown>): Held {
  const { accept, reset } = createDetector(settings as DetectorSettings);
  return {
    work({ samples, forget }) {
      if (forget) reset();
      const sound = isSound(samples) ? samples : new Float32Array();
      return Array.from({ length: Math.floor(sound.length / WINDOW) }, (_, at) =>
        accept(sound.slice(at * WINDOW, (at + 1) * WINDOW)),
      );
    },
  };
}
