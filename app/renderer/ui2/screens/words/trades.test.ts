import { expect, it } from 'vitest';
import type { Profession } from '../../../../shared/words';
import { firstTrades, foundTrades } from './trades';

const trade = (id: string, group = 'x'): Profession => ({ id, group });
const ids = (trades: readonly Profession[]) => trades.map(({ id }) => id).join(' ');

it('begins with what most people do, unless the catalogue hardly knows it', () => {
  const usual = ['driver', 'notary', 'doctor', 'lawyer', 'teacher', 'sales', 'chef'].map((id) => trade(id));
  expect(ids(firstTrades(usual))).toBe('doctor lawyer teacher sales chef driver');
  const others = ['notary', 'doctor', ...'abcdefghijkl'].map((id) => trade(id));
  expect(ids(firstTrades(others))).toBe('notary doctor a b c d e f g h i j');
});

it.each([
  ['DOCT', 'doctor vet'],
  ['vet', 'vet'],
  [' animal', 'vet'],
  ['doctor ', 'vet'],
])('finds "%s" by name and id, blanks included', (typed, found) => {
  const names: Record<string, string> = { doctor: 'Doctor', vet: 'Doctor for animals' };
  expect(ids(foundTrades([trade('doctor'), trade('vet')], typed, ({ id }) => names[id] ?? ''))).toBe(found);
});
