/*
 * Checks `wordDiff` on short pairs of texts and on one pair beyond its limit.
 */
import { expect, it } from 'vitest';
import { type DiffPart, wordDiff } from './diff';

it.each<[string, string, string, DiffPart[]]>([
  ['case and punctuation are no change', 'so there', 'So, there.', [['=', 'So, there.']]],
  [
    'of a replaced word the old one comes first',
    'see you friday',
    'see you monday',
    [
      ['=', 'see you '],
      ['-', 'friday'],
      ['+', 'monday'],
    ],
  ],
  [
    'words of any script',
    'ну привет мир',
    'Привет мир',
    [
      ['-', 'ну '],
      ['=', 'Привет мир'],
    ],
  ],
])('tells what changed: %s', (_case, before, after, parts) => {
  expect(wordDiff(before, after)).toEqual(parts);
});

it('gives up on texts that would keep the window from answering', () => {
  // Spaces are tokens too, so each text has 1200 of them, and 1200 × 1200 = 1,440,000 cells is
  // over the limit of 1,200,000.
  expect(wordDiff('a '.repeat(600), 'b '.repeat(600))).toBeNull();
});
