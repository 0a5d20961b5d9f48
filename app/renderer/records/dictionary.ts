import type { MurvoBridge } from '../../shared/channels';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';

export type Dictionary = ReturnType<typeof createDictionary>;

/** The service keeps no more. */
const DICTIONARY_MAX = 200;

/** A word that was not added is a double, or there was no room for it: only the list's length tells. */
export const dictionaryIsFull = (answer: { terms?: readonly string[] } | null | undefined) =>
  (answer?.terms?.length ?? 0) >= DICTIONARY_MAX;

/** The window's one copy of the personal dictionary. */
export function createDictionary(api: Pick<MurvoBridge, 'getDictionary' | 'dictionaryAdd'>) {
  let dictionaryTerms: readonly string[] = [];
  const changed = createAnnouncer('dictionary');

  /** Whoever edits the dictionary hands over the whole list that the service answered. */
  function murvoDictionaryChanged(terms: unknown) {
    if (!Array.isArray(terms)) return;
    dictionaryTerms = terms;
    changed.tell();
  }

  return {
    dictionaryTerms: () => dictionaryTerms,
    onChange: changed.hear,
    murvoDictionaryChanged,

    async loadDictionary(): Promise<readonly string[]> {
      const answer = await ask(() => api.getDictionary());
      murvoDictionaryChanged(answer?.terms ?? []);
      return dictionaryTerms;
    },

    /** One word and nothing else: the copy may be old or empty, and saving it would delete the others. */
    async addWord(word: string): Promise<{ outcome: 'added' | 'known' | 'full' | 'failed'; message?: string }> {
      const answer = await ask(() => api.dictionaryAdd(word));
      if (!answer?.ok) return { outcome: 'failed', message: answer?.message };
      murvoDictionaryChanged(answer.terms);
      if (answer.added) return { outcome: 'added' };
      return { outcome: dictionaryIsFull(answer) ? 'full' : 'known' };
    },
  };
}
