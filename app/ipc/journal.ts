import { reasonOf } from '../core/errors';
import { isRecord } from '../core/records';
import { timeZone } from '../core/time-zone';
import type { AccountCall, AccountWork } from '../service/account-call';
import { statusOf } from '../service/answers';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import { normalizeTerms } from '../service/words-calls';
import type { RequestHandlers } from '../shared/channels';
import type { Reply } from '../shared/channels/define';
import type { Activity, CommunicationPortrait, HistoryEntry, Insights, StyleProfile } from '../shared/journal';
import type { AccountRequest } from './account-request';
import { between, filledTexts, pathId, text } from './clean';
import type { AddDictionaryTerm } from './dictionary';

export interface JournalPorts {
  authedCall: AuthedCall;
  accountCall: AccountCall;
  accountRequest: AccountRequest;
  apiClient: ApiClient;
  addDictionaryTerm: AddDictionaryTerm;
  ownWordsChanged(): void;
}

type JournalChannels =
  | 'history'
  | 'history-many'
  | 'edit-history'
  | 'delete-history-item'
  | 'clear-history'
  | 'search-history'
  | 'get-dictionary'
  | 'save-dictionary'
  | 'dictionary-add'
  | 'dictionary-term-add'
  | 'frequent-words'
  | 'get-insights'
  | 'insights-activity'
  | 'get-portrait'
  | 'get-style-profile'
  | 'reset-style';

type Request = AccountWork<unknown>;

const HISTORY_MANY = 500;
const HISTORY_MOST = 1000;
const FREQUENT_WORDS = 24;
const NO_SUCH_ENTRY = { ok: false, status: 0, message: 'no such entry' } as const;

const list = <Item>(value: unknown): Item[] => (Array.isArray(value) ? value : []);

/** What the service keeps of the person's dictations and words. */
export function journalHandlers(ports: JournalPorts): Pick<RequestHandlers, JournalChannels> {
  const { authedCall, accountRequest, apiClient, addDictionaryTerm } = ports;

  /** The answer as the window reads it; a failure has the same fields, empty. */
  async function read<Answer extends object, Data extends object>(
    request: Request,
    shape: (answer: Partial<Answer>) => Data,
  ): Promise<Reply<Data>> {
    const reply = await authedCall<Partial<Answer>, Data>(request, shape({}));
    return reply.ok ? { ok: true, ...shape(reply.body) } : reply;
  }

  const items = ({ items }: { items?: unknown }) => ({ items: list<HistoryEntry>(items) });
  const terms = (answer: object) => {
    const data = { terms: normalizeTerms(answer).map(String) };
    return { ...data, body: data };
  };
  /** Rows disappear from the window at once and come back with a failure: it needs the true reason. */
  const erase = (request: Request, isGone = (_status: number) => false) =>
    accountRequest<{ ok: true } | { ok: false; status: number; message: string }>(
      async (...asked) => {
        await request(...asked);
        return { ok: true };
      },
      {
        refused: (failure) =>
          isGone(statusOf(failure))
            ? { ok: true }
            : { ok: false, status: statusOf(failure), message: reasonOf(failure) },
      },
    );

  return {
    history: () => read((base, token) => apiClient.history(base, token, 50), items),
    'history-many': async ({ limit }) => {
      const most = between(1, Number(limit) || HISTORY_MANY, HISTORY_MOST);
      const reply = await read((base, token) => apiClient.history(base, token, most), items);
      return reply.ok ? reply : { ok: false, status: reply.status, items: reply.items };
    },
    'edit-history': async ({ id, finalText }) => {
      const entry = pathId(id);
      if (!entry) return NO_SUCH_ENTRY;
      return read(
        (base, token) => apiClient.editHistory(base, token, entry, text(finalText)),
        () => ({}),
      );
    },
    'delete-history-item': async ({ id }) => {
      const entry = pathId(id);
      if (!entry) return NO_SUCH_ENTRY;
      return erase(
        (base, token) => apiClient.deleteHistoryItem(base, token, entry),
        (status) => status === 404,
      );
    },
    'clear-history': () => erase(apiClient.clearHistory),
    'search-history': ({ q, lang }) =>
      read(
        (base, token) => apiClient.searchHistory(base, token, text(q), text(lang)),
        ({ results, count }: { results?: unknown; count?: unknown }) => {
          const found = list<HistoryEntry>(results);
          return { results: found, count: typeof count === 'number' ? count : found.length };
        },
      ),

    'get-dictionary': () => read(apiClient.getDictionary, terms),
    'save-dictionary': async ({ terms: given }) => {
      const reply = await read((base, token) => apiClient.putDictionary(base, token, filledTexts(given)), terms);
      if (reply.ok) ports.ownWordsChanged();
      return reply;
    },
    'dictionary-add': ({ word }) => addDictionaryTerm(word, 'dictionary-add'),
    'dictionary-term-add': ({ term }) => addDictionaryTerm(term, 'dictionary-term-add'),
    'frequent-words': async () => {
      // A hint is no reason to sign anybody out, or for a line in the log.
      const answer = await ports.accountCall(apiClient.lexicon, () => null, { signsOut: false });
      const words = isRecord(answer) && isRecord(answer.words) ? answer.words : {};
      return Object.entries(words)
        .sort(([, one], [, other]) => Number(other) - Number(one))
        .slice(0, FREQUENT_WORDS)
        .map(([word]) => word);
    },

    'get-insights': () => read(apiClient.insights, (insights: Insights) => ({ insights })),
    'insights-activity': (asked) =>
      read(
        (base, token) => apiClient.insightsActivity(base, token, activityQuery(asked)),
        (activity: Partial<Activity>) => ({ activity: isActivity(activity) ? activity : null }),
      ),
    'get-portrait': () => read(apiClient.portrait, (portrait: CommunicationPortrait) => ({ portrait })),
    'get-style-profile': () => read(apiClient.styleProfile, (profile: StyleProfile) => ({ profile })),
    'reset-style': () => read(apiClient.resetStyleProfile, () => ({})),
  };
}

const isActivity = (answer: Partial<Activity>): answer is Activity =>
  Boolean(answer.start && answer.end && answer.today && Array.isArray(answer.buckets));

function activityQuery({ unit, anchor, weekStart }: { unit?: unknown; anchor?: unknown; weekStart?: unknown }) {
  const start = Number(weekStart);
  const day = text(anchor);
  return {
    unit: ['day', 'week', 'month'].find((known) => known === unit) ?? 'week',
    tz: timeZone(),
    week_start: String(start >= 1 && start <= 7 ? start : 1),
    ...(/^\d{4}-\d\d-\d\d$/.test(day) && { anchor: day }),
  };
}
