import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { byDay, firstOf, type Group } from './day-groups';

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 0, 2, 12) }));
afterEach(() => void vi.useRealTimers());

const at = (id: string, ...time: [number, number, number, number, number]) => ({
  id,
  at: new Date(...time).toISOString(),
});
const ALL = [
  at('tomorrow', 2026, 0, 3, 9, 0),
  at('today', 2026, 0, 2, 0, 10),
  at('pinned yesterday', 2026, 0, 1, 23, 55),
  at('yesterday', 2026, 0, 1, 23, 50),
  at('a year ago', 2025, 0, 1, 9, 0),
  at('pinned long ago', 2024, 0, 1, 9, 0),
  { id: 'unknown', at: 'soon' },
];

const facts = {
  timeOf: (item: (typeof ALL)[number]) => item.at,
  isPinned: ({ id }: (typeof ALL)[number]) => id.startsWith('pinned'),
};
const seen = (groups: readonly Group<{ id: string }>[]) =>
  groups.map(({ key, items }) => [key, ...items.map(({ id }) => id)]);

it('groups by local day, and puts what is pinned in front of the days', () => {
  expect(seen(byDay(ALL, facts))).toEqual([
    ['pinned', 'pinned yesterday', 'pinned long ago'],
    ['2026-01-02', 'tomorrow', 'today'],
    ['2026-01-01', 'yesterday'],
    ['2025-01-01', 'a year ago'],
    ['', 'unknown'],
  ]);
});

it('cuts a long list without an empty day at its end', () => {
  expect(seen(firstOf(byDay(ALL, facts), 4))).toEqual([
    ['pinned', 'pinned yesterday', 'pinned long ago'],
    ['2026-01-02', 'tomorrow', 'today'],
  ]);
});
