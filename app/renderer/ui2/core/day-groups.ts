import { dayOfTime } from '../../kit/day';

export interface Group<Item> {
  /** The calendar day, "pinned", or empty for times that cannot be read. */
  key: string;
  items: Item[];
}

export interface GroupFacts<Item> {
  timeOf(item: Item): string | undefined;
  isPinned(item: Item): boolean;
}

/** By day, in the order in which the days come; in front what is pinned. */
export function byDay<Item>(all: readonly Item[], { timeOf, isPinned }: GroupFacts<Item>): Group<Item>[] {
  const groups = new Map<string, Item[]>([['pinned', []]]);
  for (const item of all) {
    const key = isPinned(item) ? 'pinned' : dayOfTime(timeOf(item));
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return [...groups].map(([key, items]) => ({ key, items })).filter(({ items }) => items.length > 0);
}

/** The groups as far as so many entries go. */
export function firstOf<Item>(groups: readonly Group<Item>[], count: number): Group<Item>[] {
  let left = count;
  const cut = groups.map(({ key, items }) => {
    const shown = items.slice(0, left);
    left -= shown.length;
    return { key, items: shown };
  });
  return cut.filter(({ items }) => items.length > 0);
}
