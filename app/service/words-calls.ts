import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { Refusal } from '../shared/channels/define';
import type { ModelFamilies, NamedChoice } from '../shared/records';
import type { AccountWork } from './account-call';
import type { ApiClient } from './api-client';
import type { AuthedCall, AuthedReply } from './replies';

/** The service's own ceiling: the window would read 0 as a ceiling of one. */
const MAX_PROFESSIONS = 4;

/** What the words screen finds when a request failed. */
export const WORDS_NO_PROFESSIONS = { selected: '', selected_ids: [], max_selected: MAX_PROFESSIONS, options: [] };
export const WORDS_NO_TERMS = { total: 0, terms: [], excluded: [] };
export const WORDS_NO_PROFILE = { about: '', banned_words: [] };
export const WORDS_NO_PEOPLE = { personas: [] };
export const WORDS_NO_ROLES = { roles: [] };
export const WORDS_NO_ADDED = { terms: [], added: false };

export type WordsFallback<Shape> = Shape & { body: Shape };
export type WordsReply<Shape> = AuthedReply<Shape, WordsFallback<Shape>>;

/** The empty data stands twice, for a screen that reads `body` without a look at `ok`. */
export const wordsFallback = <Shape extends object>(shape: Shape): WordsFallback<Shape> => ({
  ...structuredClone(shape),
  body: structuredClone(shape),
});

/** A refusal made on this side, in the form of the service's own. */
export const wordsRefusal = <Shape extends object>(
  status: number,
  message: string,
  shape: Shape,
): Refusal & WordsFallback<Shape> => ({ ok: false, status, message, ...wordsFallback(shape) });

export function normalizeTerms(body: unknown): unknown[] {
  return isRecord(body) && Array.isArray(body.terms) ? body.terms : [];
}

export interface WordsCallsPorts {
  logger: Pick<Logger, 'warn'>;
  authedCall: AuthedCall;
  apiClient: Pick<ApiClient, 'models' | 'setModel' | 'roles' | 'personas'>;
}

/** Account data as reply records, for the windows, the pill and the tray. */
export function createWordsCalls({ logger, authedCall, apiClient }: WordsCallsPorts) {
  function logWordsFailure<Reply extends { ok: true } | Refusal>(what: string, reply: Reply): Reply {
    // The sign-out has written its own line about a 401.
    if (!reply.ok && reply.status !== 401) {
      logger.warn(`words: ${what} failed: ${reply.message || `HTTP ${reply.status}`}`);
    }
    return reply;
  }

  return {
    logWordsFailure,

    async wordsCall<Shape extends object>(
      what: string,
      request: AccountWork<unknown>,
      shape: Shape,
    ): Promise<WordsReply<Shape>> {
      return logWordsFailure(what, await authedCall<Shape, WordsFallback<Shape>>(request, wordsFallback(shape)));
    },

    handleGetModels: () => authedCall<ModelFamilies, ModelFamilies>(apiClient.models, { families: [], selected: null }),
    handleSetModel: (family: string) => authedCall((base, token) => apiClient.setModel(base, token, family), {}),
    handleGetRoles: () =>
      authedCall<{ roles: NamedChoice[] }, { roles: NamedChoice[] }>(apiClient.roles, { roles: [] }),
    handleGetPersonas: () =>
      authedCall<{ personas: NamedChoice[] }, { personas: NamedChoice[] }>(apiClient.personas, { personas: [] }),
  };
}
