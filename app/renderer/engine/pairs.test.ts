import { expect, it } from 'vitest';
import { MURVO_WRITE } from '../../shared/languages';
import type { PublicSettings } from '../../shared/settings';
import { createChoices } from './choices';
import { orderByFavorites } from './favourites';
import { createPairs } from './pairs';

function newPairs(settings: Partial<PublicSettings> = {}) {
  const choices = createChoices();
  const saved: Partial<PublicSettings>[] = [];
  const pairs = createPairs({
    choices,
    settings: () => settings,
    saveSettings: (changed) => saved.push(changed),
    uiLang: () => 'ru',
    langLabel: ([, , native]) => native,
  });
  return { choices, pairs, saved };
}

it.each([
  ['auto>en', 'en>same'],
  ['en>same', 'en>en'],
  ['ru>same', 'ru>ru'],
  ['auto>same', 'auto>same'],
  ['hy>en', 'en>hye'],
  ['en>hye', 'hy>en'],
])('swaps %s to %s', (before, after) => {
  const { pairs } = newPairs();
  pairs.choose(before);
  pairs.swapLanguages();
  expect(pairs.currentPairKey()).toBe(after);
});

it('shows the pinned pairs, then the most used of the others, and pins none twice', () => {
  const { pairs, saved } = newPairs({
    pinnedLangPairs: ['ru>en'],
    langPairUses: { 'ru>en': 9, 'auto>same': 2, 'de>en': 5, 'en>fr': 1 },
  });
  expect(pairs.shown()).toEqual(['ru>en', 'de>en', 'auto>same']);
  pairs.pin('ru', 'en');
  expect(saved).toEqual([]);
  pairs.pin('', '');
  expect(saved).toEqual([{ pinnedLangPairs: ['ru>en', 'auto>same'] }]);
});

it('finds a language by any of its names, whatever the case and the accents', () => {
  const { pairs } = newPairs();
  const found = (query: string) => MURVO_WRITE.filter((row) => pairs.langMatches(row, query)).map(([code]) => code);
  for (const query of ['ESPANOL', 'español', 'spanish', ' испан']) expect(found(query)).toEqual(['es']);
});

it('puts the favourites behind the rules, Armenian under both its codes', () => {
  const codes = orderByFavorites(MURVO_WRITE, ['de', 'hy', 'xx']).map(([code]) => code);
  expect(codes.slice(0, 4)).toEqual(['', 'de', 'hye', 'en']);
  expect(codes).toHaveLength(MURVO_WRITE.length);
});
