import { tell } from '../../core/helper-answers';
import type { Held } from './shelf';
import {
  createRecognizer,
  createSynthesizer,
  type RecognizerFiles,
  type Speech,
  type VoiceFiles,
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
