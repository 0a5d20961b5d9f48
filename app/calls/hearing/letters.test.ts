import { expect, it } from 'vitest';
import { cloudInLetters, cloudSameLang } from './letters';

it.each([
  ['hy', '123 !', 0],
  ['de', 'Hello', 1],
  ['de-AT', 'Grüß Gott', 1],
  ['ja', '漢字とかな', 1],
  ['ru', 'да yes', 0.4],
])('%s letters in «%s»: %d', (language, text, share) => {
  expect(cloudInLetters(language, text)).toBe(share);
});

it.each([
  ['Встретимся завтра', 'ru-RU', 'ru', true],
  ['Привет, Բարեւ', 'ru', 'ru', false],
  ['Встретимся завтра', 'uk', 'ru', false],
  ['Hello', 'en', '', false],
])('«%s», heard as %s, needs no translation into «%s»: %s', (text, language, to, same) => {
  expect(cloudSameLang(text, language, to)).toBe(same);
});
