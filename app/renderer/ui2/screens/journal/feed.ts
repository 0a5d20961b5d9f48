import type { HistoryEntry } from '../../../../shared/journal';
import { dayOfTime } from '../../../kit/day';
import { langsOf } from '../../core/languages';

export type Filter = 'all' | 'tr' | 'star' | 'local' | 'voice';

/** What stands elsewhere than in the entry. */
export interface Facts {
  isPinned(id: string): boolean;
  /** It was heard on this computer. */
  isLocal(id: string): boolean;
}

export interface Group {
  /** The calendar day, "pinned", or empty for times that cannot be read. */
  key: string;
  entries: HistoryEntry[];
}

const PASSES: Record<Filter, (entry: HistoryEntry, facts: Facts) => boolean> = {
  all: () => true,
  tr(entry) {
    const { from, to } = langsOf(entry);
    return from !== to;
  },
  star: ({ id }, { isPinned }) => isPinned(id),
  local: ({ id }, { isLocal }) => isLocal(id),
  voice: ({ voice }) => voice === true,
};

export const passes = (filter: Filter, entry: HistoryEntry, facts: Facts) => PASSES[filter](entry, facts);

/** By day, in the order in which the days come; in front those that are pinned, unless there are no others. */
export function groupsOf(entries: readonly HistoryEntry[], filter: Filter, { isPinned }: Facts): Group[] {
  const groups = new Map<string, HistoryEntry[]>([['pinned', []]]);
  for (const entry of entries) {
    const key = filter !== 'star' && isPinned(entry.id) ? 'pinned' : dayOfTime(entry.created_at);
    const group = groups.get(key);
    if (group) group.push(entry);
    else groups.set(key, [entry]);
  }
  return [...groups].map(([key, grouped]) => ({ key, entries: grouped })).filter((group) => group.entries.length > 0);
}

/** The groups as far as so many entries go. */
export function firstOf(groups: readonly Group[], count: number): Group[] {
  let left = count;
  const cut = groups.map(({ key, entries }) => {
    const shown = entries.slice(0, left);
    left -= shown.length;
    return { key, entries: shown };
  });
  return cut.filter(({ entries }) => entries.length > 0);
}
