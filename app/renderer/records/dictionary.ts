import type { MurvoBridge } from '../../shared/channels';
import type { Refusal } from '../../shared/channels/define';
import { type Ask, NO_ANSWER } from './asking';
import { type Answer, createWhole } from './whole';

export interface DictionaryPorts {
  api: Pick<MurvoBridge, 'getDictionary' | 'saveDictionary' | 'dictionaryAdd'>;
  ask: Ask;
}

export type Dictionary = ReturnType<typeof createDictionary>;

/** "known": it was there already. "full": there was no room for it. Neither is a failure. */
export type AddedWord = { ok: true; outcome: 'added' | 'known' | 'full' | 'empty' } | Refusal;

/** The service keeps no more. */
const DICTIONARY_MAX = 200;
const TERM_MAX = 80;

/** The service compares words without regard to case. */
export const fold = (word: string) => word.trim().toLowerCase();
export const holds = (words: readonly string[], word: string) => words.some((other) => fold(other) === fold(word));

type Told = { ok: true; terms?: readonly unknown[] } | Refusal;
const termsIn = (answer: Told | null): Answer<readonly string[]> => {
  if (!answer?.ok) return answer ?? NO_ANSWER;
  return Array.isArray(answer.terms) ? { ok: true, value: answer.terms.map(String) } : NO_ANSWER;
};

/**
 * The personal dictionary: names and words that are always spelled right.
 *
 * On arriving at a screen: `loadDictionary()`. A word typed among the others goes in with `addTerm`, one that is offered
 * somewhere else with `addWord`; the word typed is dropped from its field only when the answer is `ok` and not "full".
 */
export function createDictionary({ api, ask }: DictionaryPorts) {
  const words = createWhole<readonly string[]>('dictionary', [], async () =>
    termsIn(await ask(() => api.getDictionary())),
  );
  const save = async (terms: readonly string[]) => termsIn(await ask(() => api.saveDictionary([...terms])));

  return {
    dictionaryTerms: words.value,
    isKnown: words.isKnown,
    isRead: words.isRead,
    isLoading: words.isLoading,
    hasFailed: words.hasFailed,
    onChange: words.onChange,
    kept: words.kept,
    restore: words.restore,
    loadDictionary: words.load,

    /** In the list at once, and out again when the service refuses it. */
    async addTerm(raw: string): Promise<AddedWord> {
      const term = raw.trim().slice(0, TERM_MAX).trim();
      if (!term) return { ok: true, outcome: 'empty' };
      if (holds(words.value(), term)) return { ok: true, outcome: 'known' };
      let isSent = false;
      const answer = await words.change({
        overwrites: true,
        apply: (terms) => (holds(terms, term) || terms.length >= DICTIONARY_MAX ? terms : [...terms, term]),
        send(terms) {
          isSent = true;
          return save(terms);
        },
      });
      if (!answer.ok) return answer;
      if (!holds(answer.value, term)) return { ok: true, outcome: 'full' };
      return { ok: true, outcome: isSent ? 'added' : 'known' };
    },

    removeTerm: (term: string) =>
      words.change({
        overwrites: true,
        apply: (terms) => (terms.includes(term) ? terms.filter((other) => other !== term) : terms),
        send: save,
      }),

    /** One word and nothing else: it needs no list that was read, and shows once the service has it. */
    async addWord(word: string): Promise<AddedWord> {
      let isAdded = false;
      const answer = await words.change({
        async send() {
          const told = await ask(() => api.dictionaryAdd(word));
          isAdded = told?.ok === true && told.added;
          return termsIn(told);
        },
      });
      if (!answer.ok) return answer;
      if (isAdded) return { ok: true, outcome: 'added' };
      // The service tells a double and a word without room alike: only the list's length tells them apart.
      return { ok: true, outcome: answer.value.length >= DICTIONARY_MAX ? 'full' : 'known' };
    },
  };
}
