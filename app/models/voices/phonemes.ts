import { reasonOf } from '../../core/errors';
import { openEspeak } from './espeak';
import { toSentences } from './sentences';
import type { Reading } from './voice-files';

export interface PhonemesQuestion {
  text: string;
  reading: Reading;
  /** Stands between two words. */
  words?: string;
  byClause: boolean;
}

export interface Phonemes {
  sentences: string[];
  /** Why there are none. */
  noEspeak?: string;
}

let espeak: ReturnType<typeof openEspeak> | undefined;

/** What a voice is handed for a text. For the voices' own process: espeak-ng reads what strangers say in a call. */
export function phonemesOf({ text, reading, words, byClause }: PhonemesQuestion): Phonemes {
  // As the voices have learnt them: a letter and its mark are two.
  let sounds = (said: string) => said.toLowerCase().normalize('NFD');
  if (reading.type === 'espeak') {
    try {
      espeak ??= openEspeak();
    } catch (failure) {
      return { sentences: [], noEspeak: reasonOf(failure) };
    }
    const say = espeak;
    sounds = (said) => say(said, reading.espeak);
  }
  const separated = (said: string) => (words ? sounds(said).replace(/\s+/g, words) : sounds(said));
  return { sentences: toSentences(text, separated, byClause) };
}
