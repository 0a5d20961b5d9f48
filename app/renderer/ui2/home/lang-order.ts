import { MURVO_SPEAK, MURVO_WRITE, spokenCode, writtenCode } from '../../../shared/languages';
import type { PublicSettings } from '../../../shared/settings';

export type Side = 'speak' | 'write';

export const languageTable = (side: Side) => (side === 'speak' ? MURVO_SPEAK : MURVO_WRITE);

/** By the number of people who speak them. */
const POPULAR = 'en zh hi es ar fr bn pt ru id ur de ja tr vi ko fa it th pl uk nl'.split(' ');

/** A language that was used by accident is not one of the person's. */
const USED_LEAST = 10;
const USED_SHARE = 0.01;

/** Every code of the side once: the rule, the person's own languages, those they use, the popular ones, the rest. */
export function langOrder(
  side: Side,
  { favoriteLanguages = [], langPairUses = {} }: Partial<Pick<PublicSettings, 'favoriteLanguages' | 'langPairUses'>>,
): string[] {
  const own = side === 'speak' ? spokenCode : writtenCode;
  const totals = new Map<string, number>();
  for (const [pair, uses] of Object.entries(langPairUses)) {
    const code = own(pair.split('>')[side === 'speak' ? 0 : 1] ?? '');
    if (['', 'same', 'auto'].includes(code)) continue;
    totals.set(code, (totals.get(code) ?? 0) + (Number(uses) || 0));
  }
  const all = [...totals.values()].reduce((sum, uses) => sum + uses, Number(langPairUses['auto>same']) || 0);
  const enough = Math.max(USED_LEAST, all * USED_SHARE);
  const used = [...totals]
    .filter(([, uses]) => uses >= enough)
    .sort(([, a], [, b]) => b - a)
    .map(([code]) => code);

  const known = languageTable(side).map(([code]) => code);
  const rule = side === 'speak' ? 'auto' : '';
  const wished = [rule, ...favoriteLanguages.filter(Boolean).map(own), ...used, ...POPULAR, ...known];
  return [...new Set(wished)].filter((code) => known.includes(code));
}
