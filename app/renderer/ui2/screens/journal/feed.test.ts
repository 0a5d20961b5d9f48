import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HistoryEntry } from '../../../../shared/journal';
import { type Filter, firstOf, groupsOf, passes } from './feed';

const NOW = new Date(2026, 0, 2, 12);
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const entry = (id: string, more: Partial<HistoryEntry> = {}): HistoryEntry => ({
  id,
  created_at: NOW.toISOString(),
  raw_text: '',
  final_text: '',
  ...more,
});
const facts = { isPinned: (id: string) => id.startsWith('pinned'), isLocal: (id: string) => id === 'heard here' };

it.each<[Filter, HistoryEntry, boolean]>([
  ['tr', entry('a', { source_lang: 'ru', target_lang: 'en' }), true],
  ['tr', entry('a', { source_lang: 'auto', target_lang: 'en' }), true],
  ['tr', entry('a', { source_lang: 'ru', target_lang: 'hy' }), false],
  ['tr', entry('a', { source_lang: 'ru' }), false],
  ['star', entry('pinned'), true],
  ['star', entry('a'), false],
  ['local', entry('heard here'), true],
  ['local', entry('a'), false],
  ['voice', entry('a', { voice: true }), true],
  ['voice', entry('a'), false],
  ['all', entry('a'), true],
])('under "%s" keeps %o: %s', (filter, given, isKept) => {
  expect(passes(filter, given, facts)).toBe(isKept);
});

const at = (...time: [number, number, number, number, number]) => new Date(...time).toISOString();
const FEED = [
  entry('tomorrow', { created_at: at(2026, 0, 3, 9, 0) }),
  entry('today', { created_at: at(2026, 0, 2, 0, 10) }),
  entry('pinned yesterday', { created_at: at(2026, 0, 1, 23, 55) }),
  entry('yesterday', { created_at: at(2026, 0, 1, 23, 50) }),
  entry('a year ago', { created_at: at(2025, 0, 1, 9, 0) }),
  entry('pinned long ago', { created_at: at(2024, 0, 1, 9, 0) }),
  entry('unknown', { created_at: 'soon' }),
];
const seen = (groups: ReturnType<typeof groupsOf>) =>
  groups.map(({ key, entries }) => [key, ...entries.map(({ id }) => id)]);

it('groups by local day, and puts what is pinned in front of the days', () => {
  expect(seen(groupsOf(FEED, 'all', facts))).toEqual([
    ['pinned', 'pinned yesterday', 'pinned long ago'],
    ['2026-01-02', 'tomorrow', 'today'],
    ['2026-01-01', 'yesterday'],
    ['2025-01-01', 'a year ago'],
    ['', 'unknown'],
  ]);
});

it('leaves the pinned ones in their days when there are no others', () => {
  const pinned = FEED.filter(({ id }) => facts.isPinned(id));
  expect(seen(groupsOf(pinned, 'star', facts))).toEqual([
    ['2026-01-01', 'pinned yesterday'],
    ['2024-01-01', 'pinned long ago'],
  ]);
});

it('cuts a long feed without an empty day at its end', () => {
  expect(seen(firstOf(groupsOf(FEED, 'all', facts), 4))).toEqual([
    ['pinned', 'pinned yesterday', 'pinned long ago'],
    ['2026-01-02', 'tomorrow', 'today'],
  ]);
});
