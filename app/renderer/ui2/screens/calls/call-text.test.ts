/*
 * Checks the text made for copying a call, and the search for the line nearest to a moment.
 */
import { expect, it } from 'vitest';
import type { CallLine } from '../../../../shared/calls';
import { copyOfCall, nearestLine } from './call-text';

/**
 * Times are in seconds: 760 is written 12:40, and 7503 is 125:03, as minutes do not turn into
 * hours.
 */
const lines: CallLine[] = [
  { id: 1, at: 7, end: 9, text: 'Guten Tag.', trans: 'Good day.' },
  { id: 2, at: 760, end: 765, text: 'It costs 14 euros.', mark: ['money'] },
  { id: 'me1', at: 7503, end: 7505, text: 'Fine.', trans: 'Gut.', me: true },
];

it('writes a call as text: its summary, what matters, everything', () => {
  const summary = { gist: 'A price.', points: [{ text: '14 euros', at: 760 }], lang: 'en', made: '' };
  expect(copyOfCall({ summary, lines }, (phrase) => phrase)).toBe(
    [
      ...['Итог:', 'A price.', '• 14 euros', ''],
      ...['Важное:', '12:40  Собеседник: It costs 14 euros.', '', 'Весь разговор:'],
      ...['00:07  Собеседник: Good day.', '       Guten Tag.', '12:40  Собеседник: It costs 14 euros.'],
      ...['125:03  Вы: Fine.', '       Gut.'],
    ].join('\n'),
  );
  // An empty call gives no headings either.
  expect(copyOfCall({ lines: [] }, (phrase) => phrase)).toBe('');
});

// 383.5 is exactly halfway, 376.5 from both 7 and 760, and the earlier line wins. No moment gives
// -1.
it.each([
  [8, 0],
  [383.5, 0],
  [384, 1],
  [9999, 2],
  [null, -1],
])('leads from %s s to the line that is nearest', (at, index) => {
  expect(nearestLine(lines, at)).toBe(index);
});
