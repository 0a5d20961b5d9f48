import { describe, expect, it } from 'vitest';
import { guessLang } from './guess-language';
import { code } from './languages';
import { outCap } from './prompt';

describe('guessLang', () => {
  it.each([
    ['', ''],
    ['123 !!!', ''],
    ['明日の会議', 'ja'],
    ['明天的会议', 'zh'],
    ['내일 만나요', 'ko'],
    ['Բարեւ ձեզ', 'hy'],
    ['سلام، چطوری؟', 'fa'],
    ['مرحبا بكم', 'ar'],
    ['Її звати Оля', 'uk'],
    ['Добры дзень, сябар, ўсё', 'be'],
    ['Добрый день, это YouTube', 'ru'],
    ['வணக்கம்', 'en'],
    ['de la casa', 'es'],
    ['Hola, ¿qué tal?', 'es'],
    ['Grüße aus Berlin', 'de'],
    ['the Müller report and you', 'de'],
    ['och det är något för dig', 'sv'],
    ['merci à vous', 'fr'],
    ['merci beaucoup', 'en'],
    ['não', 'pt'],
    ['a wir nie jestem się', 'pl'],
  ])('%s: %s', (text, language) => expect(guessLang(text)).toBe(language));
});

it.each([
  ['pt-BR', 'pt'],
  ['zh-Hant', 'zh-TW'],
  ['zh-hant', 'zh-TW'],
  ['zh-TW', 'zh-TW'],
  ['zh-HK', 'zh'],
  ['hye', 'hy'],
  ['nb', 'no'],
  ['fil', 'tl'],
  ['constructor', ''],
  ['xx', ''],
  ['', ''],
  [undefined, ''],
])('the model knows %s as "%s"', (ours, its) => expect(code(ours)).toBe(its));

it.each([
  ['Hello.', 37],
  ['今天天气真的很好啊啊', 57],
  ['a'.repeat(1000), 480],
])('leaves room for the translation of %.10s', (text, tokens) => expect(outCap(text)).toBe(tokens));
