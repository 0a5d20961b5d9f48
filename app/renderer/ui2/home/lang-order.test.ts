import { expect, it } from 'vitest';
import { langOrder } from './lang-order';

it('holds every language of a side once, the rule first', () => {
  const speak = langOrder('speak', {});
  expect(speak.slice(0, 4)).toEqual(['auto', 'en', 'zh', 'hi']);
  expect(new Set(speak).size).toBe(142);
  expect(langOrder('write', {})).toHaveLength(142);
});

it('puts the own languages first, then those in real use', () => {
  const langPairUses = { 'ru>en': 12, 'de>fr': 3, 'hy>same': 40, 'auto>same': 300 };
  const favoriteLanguages = ['it', 'hy', 'klingon'];
  // Armenian has another code as a written language.
  expect(langOrder('speak', { favoriteLanguages, langPairUses }).slice(0, 5)).toEqual(['auto', 'it', 'hy', 'ru', 'en']);
  expect(langOrder('write', { favoriteLanguages, langPairUses }).slice(0, 5)).toEqual(['', 'it', 'hye', 'en', 'zh']);
});

it('takes a pair that is rare beside all others for an accident', () => {
  const order = (uses: number) => langOrder('write', { langPairUses: { 'ru>uk': 15, 'auto>same': uses } })[1];
  expect([order(300), order(2000)]).toEqual(['uk', 'en']);
});
