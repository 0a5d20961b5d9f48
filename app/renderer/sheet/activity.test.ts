/*
 * Checks padding, trend and curve on short series of made-up days.
 */
import { expect, it } from 'vitest';
import { BASE_LINE, type Day, padDaily, pointsOf, smoothPath, trendPercent } from './activity';

const days = (...words: number[]): Day[] =>
  words.map((count, at) => ({ date: `2026-03-${String(at + 1).padStart(2, '0')}`, words: count }));

it('puts few days at the right end of two weeks, and keeps more than two', () => {
  const padded = padDaily(days(3, 0, 5));
  expect(padded).toHaveLength(14);
  // Three days leave 11 to fill, and 11 days before 1 March 2026 is 18 February.
  expect(padded[0]).toEqual({ date: '2026-02-18', words: 0 });
  expect(padded.slice(-3)).toEqual(days(3, 0, 5));
  expect(padDaily(days(...Array(20).fill(1)))).toHaveLength(20);
  expect(padDaily([])).toEqual([]);
});

// Halves of 200 and 125 give -37.5, which `Math.round` takes up to -37. Of five days the middle
// one counts to the second half: 2 against 5 is 150.
it.each([
  [days(100, 100, 80, 45), -37],
  [days(1, 1, 1, 2, 2), 150],
  [days(0, 0, 5, 5), null],
  [days(1, 2, 3), null],
])('%j has the trend %s', (given, trend) => {
  expect(trendPercent(given)).toBe(trend);
});

it('draws a busy day among quiet ones without leaving the base line', () => {
  const points = pointsOf(days(0, 0, 500, 0, 0));
  expect(points[2]).toEqual([300, 20]);
  // Takes the second number of each pair, control points included.
  const heights = [...smoothPath(points).matchAll(/[\d.]+ ([\d.]+)/g)].map(([, y]) => Number(y));
  expect(Math.max(...heights)).toBe(BASE_LINE);
  expect(smoothPath(pointsOf(days(7)))).toBe('M10.0 20.0');
});
