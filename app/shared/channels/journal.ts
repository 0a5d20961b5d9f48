import { type Answer, answers, request } from './define';

export const journalMethods = {
  history: request('history', () => undefined, answers<Answer>()),
  historyMany: request('history-many', (limit: number) => ({ limit }), answers<Answer>()),
  editHistory: request('edit-history', (id: string, finalText: string) => ({ id, finalText }), answers<Answer>()),
  deleteHistoryItem: request('delete-history-item', (id: string) => ({ id }), answers<Answer>()),
  clearHistory: request('clear-history', () => undefined, answers<Answer>()),
  searchHistory: request('search-history', (q: string, lang?: string) => ({ q, lang }), answers<Answer>()),
  getDictionary: request('get-dictionary', () => undefined, answers<Answer>()),
  saveDictionary: request('save-dictionary', (terms: string[]) => ({ terms }), answers<Answer>()),
  dictionaryAdd: request('dictionary-add', (word: string) => ({ word }), answers<Answer>()),
  addDictionaryTerm: request('dictionary-term-add', (term: string) => ({ term }), answers<Answer>()),
  frequentWords: request('frequent-words', () => undefined, answers<Answer>()),
  getInsights: request('get-insights', () => undefined, answers<Answer>()),
  insightsActivity: request(
    'insights-activity',
    (unit: string, anchor?: string, weekStart?: number) => ({ unit, anchor, weekStart }),
    answers<Answer>(),
  ),
  getPortrait: request('get-portrait', () => undefined, answers<Answer>()),
  getStyleProfile: request('get-style-profile', () => undefined, answers<Answer>()),
  resetStyle: request('reset-style', () => undefined, answers<Answer>()),
};
