import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HistoryEntry } from '../../../../shared/journal';
import { type Filter, groupsOf, passes } from './feed';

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

it('puts the pinned ones in front, and leaves them in their days when there are no others', () => {
  const feed = [
    entry('today'),
    entry('pinned yesterday', { created_at: new Date(2026, 0, 1, 9).toISOString() }),
    entry('pinned long ago', { created_at: new Date(2024, 0, 1, 9).toISOString() }),
  ];
  const keys = (filter: Filter) => groupsOf(feed, filter, facts).map(({ key }) => key);
  expect(keys('all')).toEqual(['pinned', '2026-01-02']);
  expect(keys('star')).toEqual(['2026-01-02', '2026-01-01', '2024-01-01']);
});
