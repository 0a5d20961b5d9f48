import { bindFunctions } from '../../platform/native';

export const ESPEAK = 'libespeak-ng.so.1';

const SYNCHRONOUS = 2;
const UTF8 = 1;
const IPA = 2;

interface Espeak {
  espeak_Initialize(output: number, buffer: number, data: null, options: number): number;
  /** 0 when it has the voice. */
  espeak_SetVoiceByName(name: string): number;
  /** Moves the text on by one clause, and to null at its end. */
  espeak_TextToPhonemes(text: [unknown], mode: number, phonemes: number): string | null;
}

/** How words sound, in a language: from the system's library, whose licence keeps it out of the program. */
export function openEspeak(): (words: string, voice: string) => string {
  const espeak = bindFunctions<Espeak>(
    {
      espeak_Initialize: 'int espeak_Initialize(int, int, const char *, int)',
      espeak_SetVoiceByName: 'int espeak_SetVoiceByName(const char *)',
      espeak_TextToPhonemes: 'const char *espeak_TextToPhonemes(_Inout_ void **, int, int)',
    },
    () => ESPEAK,
  );
  if (espeak.espeak_Initialize(SYNCHRONOUS, 0, null, 0) <= 0) throw new Error('espeak_Initialize failed');

  return (words, voice) => {
    if (espeak.espeak_SetVoiceByName(voice) !== 0) throw new Error(`espeak has no voice ${voice}`);
    const text = Buffer.from(`${words}\0`);
    const place: [unknown] = [text];
    const clauses: string[] = [];
    while (place[0]) clauses.push(espeak.espeak_TextToPhonemes(place, UTF8, IPA) ?? '');
    return (
      clauses
        .join(' ')
        // It notes where it changes to another language and back, which nobody wants to hear.
        .replaceAll(/\([a-z-]+\)/gi, '')
        .trim()
        // The voices have learnt a sign and its mark as two.
        .normalize('NFD')
    );
  };
}
