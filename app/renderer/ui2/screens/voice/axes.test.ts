import { expect, test } from 'vitest';
import { leaning, placeOf, valueAt } from './axes';

test.each([
  [0, null, null],
  [undefined, null, null],
  [6, null, null],
  [1, 0, 'low'],
  [2, 0.25, 'low'],
  [3, 0.5, null],
  [4, 0.75, 'high'],
  [5, 1, 'high'],
])('the value %s stands at %s and leans %s', (value, place, end) => {
  expect([placeOf(value), leaning(placeOf(value) ?? 0.5)]).toEqual([place, end]);
});

test.each([
  [-0.2, 1],
  [0.124, 1],
  [0.125, 2],
  [0.5, 3],
  [1.3, 5],
])('a pointer at %s of the line gives %s', (place, value) => {
  expect(valueAt(place)).toBe(value);
});
