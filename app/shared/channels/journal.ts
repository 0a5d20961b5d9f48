import type { Activity, CommunicationPortrait, HistoryEntry, Insights, StyleProfile } from '../journal';
import type { Dictionary, DictionaryAddition } from '../words';
import { answers, type Outcome, type Reply, request } from './define';

type Items = Reply<{ items: HistoryEntry[] }>;
/** The data stand twice, for the two windows that read them. */
type Twice<Data extends object> = Reply<Data & { body: Data }>;

export const journalMethods = {
  history: request('history', () => undefined, answers<Items>()),
  historyMany: request('history-many', (limit?: number) => ({ limit }), answers<Items>()),
  editHistory: request('edit-history', (id: string, finalText: string) => ({ id, finalText }), answers<Outcome>()),
  deleteHistoryItem: request('delete-history-item', (id: string) => ({ id }), answers<Outcome>()),
  clearHistory: request('clear-history', () => undefined, answers<Outcome>()),
  searchHistory: request(
    'search-history',
    (q: string, lang?: string) => ({ q, lang }),
    answers<Reply<{ results: HistoryEntry[]; count: number }>>(),
  ),
  getDictionary: request('get-dictionary', () => undefined, answers<Twice<Dictionary>>()),
  saveDictionary: request('save-dictionary', (terms: string[]) => ({ terms }), answers<Twice<Dictionary>>()),
  dictionaryAdd: request('dictionary-add', (word: string) => ({ word }), answers<Twice<DictionaryAddition>>()),
  addDictionaryTerm: request('dictionary-term-add', (term: string) => ({ term }), answers<Twice<DictionaryAddition>>()),
  frequentWords: request('frequent-words', () => undefined, answers<string[]>()),
  getInsights: request('get-insights', () => undefined, answers<Reply<{ insights: Insights }>>()),
  insightsActivity: request(
    'insights-activity',
    (unit: Activity['unit'], anchor?: string, weekStart?: number) => ({ unit, anchor, weekStart }),
    answers<Reply<{ activity: Activity | null }>>(),
  ),
  getPortrait: request('get-portrait', () => undefined, answers<Reply<{ portrait: CommunicationPortrait }>>()),
  getStyleProfile: request('get-style-profile', () => undefined, answers<Reply<{ profile: StyleProfile }>>()),
  resetStyle: request('reset-style', () => undefined, answers<Outcome>()),
};
