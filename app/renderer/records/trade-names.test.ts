import { expect, it } from 'vitest';
import type { Profession } from '../../shared/words';
import { createTradeNames, tradeGroups, tradeSearch } from './trade-names';

const trade = (id: string, group = 'x'): Profession => ({ id, group });
const ids = (trades: readonly Profession[]) => trades.map(({ id }) => id).join(' ');

it('groups by the catalogue and keeps its order', () => {
  const all = [trade('a', 'two'), trade('b', 'one'), trade('c', 'two')];
  expect(tradeGroups(all).map(([group, trades]) => `${group}: ${ids(trades)}`)).toEqual(['two: a c', 'one: b']);
});

it.each([
  ['  ', true],
  ['LEGAL', true],
  ['gal', true],
  ['юрист', true],
  ['й', true],
  ['lawyer / legal', false],
  ['cafe', false],
])('finds a profession by "%s": %s', (query, isFound) => {
  expect(tradeSearch.matches(query, 'Юрист и адвокати', 'lawyer', 'Lawyer / legal')).toBe(isFound);
  expect(tradeSearch.matches('cafe', 'Café')).toBe(true);
});

it("calls a profession by the window's own name, then by that of the service, then by its id", () => {
  const names: Record<string, string> = { wdProfQa: 'Tester', wdGroupLawMoney: 'Recht und Geld' };
  const { tradeLabel, groupLabel } = createTradeNames((key) => names[key] ?? key);
  expect([{ id: 'qa', label: 'QA' }, { id: 'vet', label: 'Vet' }, { id: 'dj' }].map(tradeLabel)).toEqual([
    'Tester',
    'Vet',
    'dj',
  ]);
  expect(['law_money', 'sea'].map(groupLabel)).toEqual(['Recht und Geld', 'sea']);
});
