/*
 * Checks that `unusualWords` keeps the order of the text, drops repeats and known words, leaves
 * Cyrillic names with apostrophes or hyphens whole, and stops at eight.
 */
import { expect, it } from 'vitest';
import { unusualWords } from './unusual-words';

it.each([
  [
    'Send the Quarterly invoice to Berlin, ok? Berlin paid 1234 euros for refurbishment',
    ['Murvo'],
    ['Send', 'Quarterly', 'Berlin', '1234', 'refurbishment'],
  ],
  ['Send it to Berlin', ['Berlin'], ['Send']],
  ['Привет, это О’Нил из Санкт-Петербурга', [], ['Привет', 'О’Нил', 'Санкт-Петербурга']],
  ['Aaa Bbb Ccc Ddd Eee Fff Ggg Hhh Iii', [], ['Aaa', 'Bbb', 'Ccc', 'Ddd', 'Eee', 'Fff', 'Ggg', 'Hhh']],
])('in "%s", knowing %j, offers %j', (text, known, offered) => {
  expect(unusualWords(text, known)).toEqual(offered);
});
