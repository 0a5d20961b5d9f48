import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { AccountWork } from '../service/account-call';
import type { ApiClient } from '../service/api-client';
import {
  type createWordsCalls,
  WORDS_NO_PEOPLE,
  WORDS_NO_PROFESSIONS,
  WORDS_NO_PROFILE,
  WORDS_NO_ROLES,
  WORDS_NO_TERMS,
  wordsRefusal,
} from '../service/words-calls';
import type { RequestHandlers } from '../shared/channels';
import { between, filledTexts, pathId, text, texts, trimmed } from './clean';

export interface WordsPorts {
  logger: Pick<Logger, 'info'>;
  words: Pick<ReturnType<typeof createWordsCalls>, 'wordsCall'>;
  apiClient: ApiClient;
  /** Other places offer them too. */
  rolesChanged(): void;
  ownWordsChanged(): void;
}

type WordsChannels =
  | 'professions-get'
  | 'professions-put'
  | 'profession-terms'
  | 'profession-term-excluded'
  | 'writing-profile-get'
  | 'writing-profile-put'
  | 'people-create'
  | 'people-update'
  | 'people-delete'
  | 'role-create'
  | 'role-update'
  | 'role-delete';

const TERMS_PAGE = 200;
const TERMS_MOST = 500;

/** Without it nothing is asked. The service's own words where it has some, so that the screen handles both alike. */
type Needed = readonly [value: string, status: number, message: string];
const named = (name: string): Needed => [name, 422, 'name must not be empty'];

/** What the service writes the person's texts with: professions, profile, people and roles. */
export function wordsHandlers(ports: WordsPorts): Pick<RequestHandlers, WordsChannels> {
  const { logger, words, apiClient } = ports;
  const { wordsCall } = words;

  /** `done` is the log line of a change: never the person's own words. */
  async function change<Shape extends object>(
    channel: WordsChannels,
    shape: Shape,
    { needed = [], done }: { needed?: readonly Needed[]; done: string },
    request: AccountWork<unknown>,
  ) {
    const missing = needed.find(([value]) => !value);
    if (missing) return wordsRefusal(missing[1], missing[2], shape);
    const reply = await wordsCall(channel, request, shape);
    if (reply.ok) logger.info(`words: ${done}`);
    return reply;
  }

  async function changeRoles(
    channel: WordsChannels,
    what: { needed: readonly Needed[]; done: string },
    request: AccountWork<unknown>,
  ) {
    const reply = await change(channel, WORDS_NO_ROLES, what, request);
    if (reply.ok) ports.rolesChanged();
    return reply;
  }

  return {
    'professions-get': () => wordsCall('professions-get', apiClient.professions, WORDS_NO_PROFESSIONS),
    'professions-put': ({ ids }) => {
      const picked = filledTexts(ids);
      const done = `trades saved (${picked.length} picked)`;
      return change('professions-put', WORDS_NO_PROFESSIONS, { done }, (base, token) =>
        apiClient.putProfessions(base, token, picked),
      );
    },
    'profession-terms': async (asked) => {
      const page = termsPage(asked);
      if (!page.id) return wordsRefusal(0, 'no profession id', WORDS_NO_TERMS);
      const request = (base: string, token: string) => apiClient.professionTerms(base, token, page);
      return wordsCall('profession-terms', request, WORDS_NO_TERMS);
    },
    'profession-term-excluded': (asked) => {
      const term = trimmed(asked.term);
      // Of the two mistakes a needless strike-out is the safer one.
      const excluded = asked.excluded !== false;
      const done = `pack term ${excluded ? 'struck out' : 'brought back'}`;
      const needed: Needed[] = [[term, 0, 'empty term']];
      return change('profession-term-excluded', WORDS_NO_TERMS, { needed, done }, (base, token) =>
        apiClient.setProfessionTermExcluded(base, token, term, excluded),
      );
    },

    'writing-profile-get': () => wordsCall('writing-profile-get', apiClient.writingProfile, WORDS_NO_PROFILE),
    'writing-profile-put': async (asked) => {
      const patch = profilePatch(asked);
      const keys = Object.keys(patch).join(', ');
      const needed: Needed[] = [[keys, 0, 'nothing to save']];
      const done = `writing profile saved (${keys})`;
      const reply = await change('writing-profile-put', WORDS_NO_PROFILE, { needed, done }, (base, token) =>
        apiClient.putWritingProfile(base, token, patch),
      );
      if (reply.ok && patch.banned_words) ports.ownWordsChanged();
      return reply;
    },

    'people-create': (asked) => {
      const [name, note] = [trimmed(asked.name), text(asked.note)];
      return change('people-create', WORDS_NO_PEOPLE, { needed: [named(name)], done: 'person added' }, (base, token) =>
        apiClient.createPersona(base, token, name, note),
      );
    },
    'people-update': (asked) => {
      const [id, name, note] = [pathId(asked.id), trimmed(asked.name), text(asked.note)];
      const needed: Needed[] = [[id, 0, 'no person id'], named(name)];
      return change('people-update', WORDS_NO_PEOPLE, { needed, done: 'person updated' }, (base, token) =>
        apiClient.updatePersona(base, token, id, name, note),
      );
    },
    'people-delete': (asked) => {
      const id = pathId(asked.id);
      const needed: Needed[] = [[id, 0, 'no person id']];
      return change('people-delete', WORDS_NO_PEOPLE, { needed, done: 'person deleted' }, (base, token) =>
        apiClient.deletePersona(base, token, id),
      );
    },

    'role-create': (asked) => {
      const [name, note, preset] = [trimmed(asked.name), text(asked.note), trimmed(asked.preset)];
      const done = `role added${preset && ` from trade ${preset}`}`;
      return changeRoles('role-create', { needed: [named(name)], done }, (base, token) =>
        apiClient.createRole(base, token, name, note, preset),
      );
    },
    'role-update': (asked) => {
      const [id, name, note] = [pathId(asked.id), trimmed(asked.name), text(asked.note)];
      const needed: Needed[] = [[id, 0, 'no role id'], named(name)];
      return changeRoles('role-update', { needed, done: 'role updated' }, (base, token) =>
        apiClient.updateRole(base, token, id, name, note),
      );
    },
    'role-delete': (asked) => {
      const id = pathId(asked.id);
      const needed: Needed[] = [[id, 0, 'no role id']];
      return changeRoles('role-delete', { needed, done: 'role deleted' }, (base, token) =>
        apiClient.deleteRole(base, token, id),
      );
    },
  };
}

/** Within the service's own bounds, so that the screen asks for its next page at the right place. */
function termsPage({ id, q, lang, offset, limit }: Readonly<Record<string, unknown>>) {
  return {
    id: pathId(id),
    q: trimmed(q),
    lang: trimmed(lang).toLowerCase(),
    offset: Math.max(0, Math.trunc(Number(offset)) || 0),
    limit: between(1, Math.trunc(Number(limit) || TERMS_PAGE), TERMS_MOST),
  };
}

/** Only what was sent: the other half may have been edited a moment before. */
function profilePatch(asked: unknown): { about?: string; banned_words?: string[] } {
  const sent = isRecord(asked) ? asked : {};
  return {
    ...('about' in sent && { about: text(sent.about) }),
    ...('banned_words' in sent && { banned_words: texts(sent.banned_words) }),
  };
}
