import type { Profession } from '../../shared/words';

/** Gives the key back where there is no text. */
export type FindText = (key: string) => string;

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
const named = (key: string, findText: FindText) => {
  const name = findText(key);
  return name === key ? '' : name;
};
const groupKey = (group: string) => `wdGroup${group.split('_').map(capital).join('')}`;

export const profKey = (id: string) => `wdProf${capital(id.replace(/[^a-z0-9]/g, ''))}`;

/** The catalogue comes in English; the window has names of its own. */
export const createTradeNames = (findText: FindText) => ({
  tradeLabel: ({ id, label }: Profession) => named(profKey(id), findText) || label || id,
  groupLabel: (group: string) => named(groupKey(group), findText) || group,
});

/** Without case and accents: "cafe" finds "Café". */
const normalize = (text: string) =>
  text
    .normalize('NFD')
    .replace(/\p{Mn}/gu, '')
    .toLowerCase()
    .trim();

export const tradeSearch = {
  normalize,
  /** Each half of "Doctor / medicine" counts by itself. */
  matches(query: string, ...names: readonly (string | undefined)[]): boolean {
    const wanted = normalize(query);
    return names.some((name) => name?.split(/[/·,]/).some((piece) => normalize(piece).includes(wanted))) || !wanted;
  },
};

/** In the catalogue's order, also within a group. */
export function tradeGroups(all: readonly Profession[]): readonly (readonly [group: string, trades: Profession[]])[] {
  const groups = new Map<string, Profession[]>();
  for (const trade of all) {
    const { group = '' } = trade;
    groups.set(group, [...(groups.get(group) ?? []), trade]);
  }
  return [...groups];
}
