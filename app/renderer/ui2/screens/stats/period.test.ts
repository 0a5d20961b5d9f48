import { expect, it } from 'vitest';
import type { Activity } from '../../../../shared/journal';
import { periodView } from './period';

const words = (language: string) => ({
  lang: () => language,
  tr: (phrase: string, ...values: unknown[]) => phrase.replace('%1', String(values[0])),
});
const TODAY = '2026-01-07';
const period = (unit: Activity['unit'], start: string, end = start, counts: number[] = []): Activity => ({
  unit,
  start,
  end,
  today: TODAY,
  buckets: counts.map((dictations, at) => ({ key: `2026-01-${String(at + 5).padStart(2, '0')}`, dictations })),
  dictations: 0,
  words: 0,
});

it.each([
  ['ru', period('day', TODAY), 'Сегодня, 7 января'],
  ['en', period('day', '2026-01-06'), 'Вчера, January 6'],
  ['ru', period('day', '2025-12-31'), '31 декабря 2025'],
  ['ru', period('week', '2026-01-05', '2026-01-11'), '5 — 11 янв'],
  ['ru', period('week', '2025-08-29', '2025-09-04'), '29 авг — 4 сен'],
  ['de', period('week', '2026-01-05', '2026-01-11'), '5. Jan. — 11. Jan.'],
  ['ru', period('month', '2026-01-01', '2026-01-31'), 'Январь'],
  ['es', period('month', '2025-12-01', '2025-12-31'), 'Diciembre 2025'],
])('in %s names %o "%s"', (language, activity, title) => {
  expect(periodView(activity, words(language)).title).toBe(title);
});

it('sums a day to bars of four hours', () => {
  const counts = Array.from({ length: 24 }, (_, hour) => (hour < 8 ? 1 : 0));
  const { bars, largest } = periodView(period('day', TODAY, TODAY, counts), words('en'));
  expect(bars.map(({ value, label }) => `${label}: ${value}`)).toEqual([
    '0: 4',
    '4: 4',
    '8: 0',
    '12: 0',
    '16: 0',
    '20: 0',
  ]);
  expect(largest).toBe(4);
});

it.each([
  [31, '1 7 14 21 28 31'],
  [30, '1 7 14 21 28 30'],
  [29, '1 7 14 21 29'],
  [28, '1 7 14 21 28'],
])('labels a month of %i days at %s', (days, labels) => {
  const counts = Array.from({ length: days }, () => 0);
  const { bars, largest } = periodView(period('month', '2026-01-01', '2026-01-31', counts), words('en'));
  expect(
    bars
      .map(({ label }) => label)
      .join(' ')
      .replace(/ +/g, ' '),
  ).toBe(labels);
  expect(largest).toBe(1);
});

it('names the days of a week', () => {
  const { bars } = periodView(period('week', '2026-01-05', '2026-01-11', [3, 0, 1, 0, 0, 0, 2]), words('ru'));
  expect(bars.map(({ label }) => label)).toEqual(['пн', 'вт', 'ср', 'чт', 'пт', 'сб', 'вс']);
});
