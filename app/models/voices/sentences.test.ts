/*
 * Checks how a text is cut into pieces, with upper-casing in place of sounds, so an expected piece
 * shows which words went through soundsOf and which marks did not.
 */
import { expect, it } from 'vitest';
import { toSentences } from './sentences';

const upper = (words: string) => words.toUpperCase();

/**
 * By clause, "Hello there" has two words, fewer than the three a first piece needs, so its comma
 * does not close it; "my friend" makes four.
 */
const FRIEND = 'Hello there, my friend, how are you today? Fine.';

it.each([
  ['sentences', FRIEND, false, ['HELLO THERE, MY FRIEND, HOW ARE YOU TODAY?', 'FINE.']],
  [
    'clauses as soon as they hold a few words',
    FRIEND,
    true,
    ['HELLO THERE, MY FRIEND,', 'HOW ARE YOU TODAY?', 'FINE.'],
  ],
  ['numbers whole', 'It costs 1,000 or 3.5 at 5:30.', true, ['IT COSTS 1,000 OR 3.5 AT 5:30.']],
  ['a number at the end of a sentence', 'In 2024. Then,5 more', false, ['IN 2024.', 'THEN, 5 MORE']],
  ['fullwidth marks as the voices know them', '今天天气很好，我们走。好', true, ['今天天气很好,', '我们走.', '好']],
  ['what has no end', 'so we', true, ['SO WE']],
  ['nothing of marks alone', '?! ... —', false, ['—']],
  ['nothing', ' … ', false, []],
])('hands the voice %s', (_, text, byClause, sentences) => {
  expect(toSentences(text, upper, byClause)).toEqual(sentences);
});

it('leaves out what has no sound, and ends the sentence there all the same', () => {
  // The dash adds no part, yet the full stop behind it still closes the piece that holds "one,".
  const silent = (words: string) => (words === '—' ? '' : words);
  expect(toSentences('one, —. two', silent, false)).toEqual(['one,', 'two']);
});
