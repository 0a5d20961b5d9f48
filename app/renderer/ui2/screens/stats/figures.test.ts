import { expect, it } from 'vitest';
import { appShares, headline, saved, typingTime } from './figures';

const tr = (phrase: string, ...values: unknown[]) => phrase.replace(/%(\d)/g, (_, place) => String(values[place - 1]));

it.each([
  [119.6, '2 ч 0 м'],
  [45.4, '45 мин'],
  [0, '0 мин'],
  [undefined, '—'],
])('%s saved minutes read "%s"', (minutes, text) => {
  expect(saved(minutes, tr)).toBe(text);
});

it.each([
  [1640, '41 мин'],
  [2400, '1 ч'],
  [9480, '3 ч 57 мин'],
  [0, '0 мин'],
])('typing %i words takes "%s"', (words, text) => {
  expect(typingTime(words, tr)).toBe(text);
});

it.each([
  [undefined, 'готов'],
  [8, 'вдвое'],
  [12, 'короче'],
  [15, 'ровно'],
  [18, 'ровно'],
  [18.75, 'развёрнуто'],
])('sentences of %s words are told as "%s"', (words, part) => {
  expect(headline(words)).toContain(part);
});

it('shows the six programs used most, with their share of all', () => {
  const times = (name: string, count: number) => Array.from({ length: count }, () => ({ name }));
  const used = [...times('A', 3), ...times('B', 6), ...['C', 'D', 'E', 'F', 'G'].map((name) => ({ name })), { ms: 12 }];
  const shown = appShares(Object.fromEntries(used.map((app, at) => [`id${at}`, app])));
  expect(shown.map(({ name, share, bar }) => [name, share, bar])).toEqual([
    ['B', 43, 100],
    ['A', 21, 50],
    ...['C', 'D', 'E', 'F'].map((name) => [name, 7, 17]),
  ]);
});
