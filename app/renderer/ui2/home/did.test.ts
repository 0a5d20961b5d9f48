import { expect, it } from 'vitest';
import { deedsOf, secondsSaved } from './did';

it.each([
  [
    'ну короче я завтра приду',
    'Я завтра приду.',
    'RU',
    'RU',
    false,
    ['Убрал слов-паразитов: %1 2', 'Знаки и заглавные'],
  ],
  ['Until half past three.', 'Until 15:30.', 'EN', 'EN', false, ['Числа — цифрами']],
  ['Привет', 'Hello', 'RU', 'EN', true, ['Перевёл %1 → %2 RU EN']],
  ['Привет', 'Hello', 'AUTO', 'EN', true, ['Перевёл на %1 EN']],
  ['Привет', 'Привет', 'AUTO', 'AUTO', false, ['Текст чистый — правок почти нет']],
  ['um I would like, um, tea', 'I would like tea.', 'EN', 'EN', false, ['Убрал слов-паразитов: %1 2']],
  // Words that only hold a filler are none.
  ['Значительно нужнее umbrella', 'Значительно нужнее umbrella', 'RU', 'RU', true, ['Текст чистый — правок почти нет']],
])('tells what the writer did: %s', (raw, styled, from, to, isTranslated, told) => {
  const deeds = deedsOf({ raw, styled, from, to }, isTranslated);
  expect(deeds.map(({ phrase, values }) => [phrase, ...values].join(' '))).toEqual(told);
});

it('counts what typing would have taken', () => {
  expect(['', 'one two three', ' word'.repeat(20)].map(secondsSaved)).toEqual([3, 3, 22]);
});
