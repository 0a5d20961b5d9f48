import type { Logger } from '../core/logger';
import type { ApiClient } from '../service/api-client';
import { type createWordsCalls, normalizeTerms, WORDS_NO_ADDED, wordsRefusal } from '../service/words-calls';
import type { RequestHandlers } from '../shared/channels';
import { trimmed } from './clean';

export interface DictionaryPorts {
  logger: Pick<Logger, 'info'>;
  words: Pick<ReturnType<typeof createWordsCalls>, 'wordsCall'>;
  apiClient: Pick<ApiClient, 'addDictionaryTerm'>;
  /** This computer writes with them too. */
  ownWordsChanged(): void;
}

/** `asker` names the channel in the log. */
export type AddDictionaryTerm = (
  term: unknown,
  asker: string,
) => Promise<Awaited<ReturnType<RequestHandlers['dictionary-add']>>>;

/** One word at a time: writing the whole list would lose what another device has just added. */
export function createAddDictionaryTerm({ logger, words, apiClient, ...ports }: DictionaryPorts): AddDictionaryTerm {
  return async (given, asker) => {
    const term = trimmed(given);
    if (!term) return wordsRefusal(0, 'empty term', WORDS_NO_ADDED);
    const reply = await words.wordsCall(
      asker,
      (base, token) => apiClient.addDictionaryTerm(base, token, term),
      WORDS_NO_ADDED,
    );
    if (!reply.ok) return reply;
    ports.ownWordsChanged();
    const data = { terms: normalizeTerms(reply.body).map(String), added: reply.body.added === true };
    // Never the word itself: it may be a name, an illness or an address.
    if (data.added) logger.info(`words: dictionary term added (${data.terms.length} total)`);
    return { ok: true, ...data, body: data };
  };
}
