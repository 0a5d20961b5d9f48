import type { HistoryEntry } from '../../../../shared/journal';
import { langsOf } from '../../../kit/languages';
import { byDay } from '../../core/day-groups';

export type Filter = 'all' | 'tr' | 'star' | 'local' | 'voice';

/** What stands elsewhere than in the entry. */
export interface Facts {
  isPinned(id: string): boolean;
  /** It was heard on this computer. */
  isLocal(id: string): boolean;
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

/** What is pinned stands in front, unless there are no others. */
export const groupsOf = (entries: readonly HistoryEntry[], filter: Filter, { isPinned }: Facts) =>
  byDay(entries, {
    timeOf: (entry) => entry.created_at,
    isPinned: ({ id }) => filter !== 'star' && isPinned(id),
  });
