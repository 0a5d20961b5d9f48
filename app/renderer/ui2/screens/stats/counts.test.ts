import { expect, it } from 'vitest';
import type { HistoryEntry } from '../../../../shared/journal';
import { countIn, inPeriod, type PeriodCounts, periodDid, periodPhrase, wordsOf } from './counts';

const said = (raw_text: string, final_text: string, more: Partial<HistoryEntry> = {}): HistoryEntry => ({
  id: '',
  created_at: '',
  raw_text,
  final_text,
  ...more,
});

it.each([
  ['Ну, ну, значит', 'ну', 2],
  ['ну-ну', 'ну', 2],
  ['ну ну', 'ну', 2],
  ['Ну', 'ну', 1],
  ['нуну', 'ну', 0],
  ['C++ and c+++', 'C++', 2],
  ['a.b axb', 'a.b', 1],
  ['anything', '', 0],
])('in "%s" finds "%s" %i times', (text, phrase, times) => {
  expect(countIn(text, phrase)).toBe(times);
});

it('keeps hyphens inside of words, and parts them at all other signs', () => {
  expect(wordsOf('По-свойски, ну: 15:00!')).toEqual(['по-свойски', 'ну', '15', '00']);
});

it.each<[string, HistoryEntry, Partial<PeriodCounts>]>([
  ['fillers that are gone', said('эм, ну, как бы да', 'Ну да'), { fillers: 2 }],
  ['no fillers that the text has more of', said('да', 'Ну, значит, да'), {}],
  ['a slip that holds another', said('ой нет, в семь', 'В 7'), { slips: 2, digits: 1 }],
  ['one phrase that is both', said('i mean yes', 'Yes'), { fillers: 1, slips: 1 }],
  ['numbers as digits', said('в три часа', 'В 15:00'), { digits: 1 }],
  ['no number that only lost its gap', said('1 000', '1000'), {}],
  ['each use of a word from the dictionary', said('murvo', 'Murvo and murvo, not Murvos'), { dict: 2 }],
  ['a banned word that did not get through', said('much synergy', 'Much'), { banned: 1 }],
  ['a translation', said('', '', { source_lang: 'ru', target_lang: 'EN' }), { translated: 1 }],
  ['one from an unknown language', said('', '', { target_lang: 'en' }), { translated: 1 }],
  ['one into Armenian', said('', '', { source_lang: 'hy', target_lang: 'HYE' }), { translated: 1 }],
  ['no translation: as spoken', said('', '', { source_lang: 'ru', target_lang: 'hy' }), {}],
  ['no translation: the same language', said('', '', { source_lang: 'en', target_lang: 'EN' }), {}],
])('counts %s', (_, entry, counts) => {
  const none = { fillers: 0, digits: 0, translated: 0, dict: 0, slips: 0, banned: 0 };
  expect(periodDid([entry], ['Murvo'], ['synergy'])).toEqual({ ...none, ...counts });
});

const times = (count: number, text: string, source_lang?: string) =>
  Array.from({ length: count }, () => said('', text, { source_lang }));

it.each([
  ['three dictations', times(3, 'Я хочу сказать'), { text: 'я хочу сказать', times: 3, languages: 0 }],
  ['one dictation that repeats it', times(1, 'the big cat, the big cat, the big cat, the big cat'), null],
  ['nothing but small words', times(5, 'и в на по'), null],
  [
    'the longer of two',
    [...times(5, 'let me know by'), ...times(5, 'thanks for everything')],
    { text: 'let me know by', times: 5, languages: 0 },
  ],
  [
    'the one said more often',
    [...times(5, 'please send the signed copy'), ...times(6, 'thanks for everything')],
    { text: 'thanks for everything', times: 6, languages: 0 },
  ],
  [
    'its languages',
    [...times(2, 'ship it today please', 'EN'), ...times(1, 'ship it today please', 'ru')],
    { text: 'ship it today please', times: 3, languages: 2 },
  ],
])('finds the frequent phrase: %s', (_, entries, phrase) => {
  expect(periodPhrase(entries)).toEqual(phrase);
});

it('takes the days of the period by the local calendar, both ends included', () => {
  const at = (...time: [number, number, number, number, number]) =>
    said('', '', { created_at: new Date(...time).toISOString() });
  const entries = [at(2026, 0, 4, 23, 59), at(2026, 0, 5, 0, 1), at(2026, 0, 11, 23, 59), at(2026, 0, 12, 0, 1)];
  const unreadable = said('', '', { created_at: 'soon' });
  expect(inPeriod([...entries, unreadable], { start: '2026-01-05', end: '2026-01-11' })).toEqual(entries.slice(1, 3));
});
