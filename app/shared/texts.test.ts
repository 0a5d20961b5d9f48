import { describe, expect, it } from 'vitest';
import { findPhrase, findText, platformSuffix, pluralText } from './texts';

const tables = {
  en: {
    close: 'Close',
    onlyEnglish: 'English',
    hold: 'Hold both Ctrl',
    holdMac: 'Hold fn',
    words: { one: '%1$d word', other: '%1$d words' },
  },
  ru: {
    close: 'Закрыть',
    onlyEnglish: undefined,
    hold: 'Держать оба Ctrl',
    words: { one: '%1$d слово', few: '%1$d слова', many: '%1$d слов', other: '%1$d слова' },
  },
  fr: { words: { one: '%1$d mot', other: '%1$d mots' } },
  ja: { words: { other: '%1$d語' } },
};

describe('texts with a key', () => {
  it.each([
    ['ru', 'close', '', 'Закрыть'],
    ['ru', 'onlyEnglish', '', 'English'],
    ['sv', 'close', '', 'Close'],
    ['ru', 'missing', '', 'missing'],
    ['en', 'toString', '', 'toString'],
    ['constructor', 'close', '', 'Close'],
    ['en', 'hold', 'darwin', 'Hold fn'],
    ['en', 'hold', 'linux', 'Hold both Ctrl'],
    ['ru', 'hold', 'darwin', 'Hold fn'],
    ['ru', 'close', 'win32', 'Закрыть'],
  ])('%s %s on "%s" gives %s', (language, key, platform, text) => {
    expect(findText(tables, language, key, platformSuffix(platform))).toBe(text);
  });

  it.each([
    ['ru', 'words', 21, '21 слово'],
    ['ru', 'words', 3, '3 слова'],
    ['ru', 'words', 11, '11 слов'],
    ['ru', 'words', 0, '0 слов'],
    ['en', 'words', 1, '1 word'],
    ['en', 'words', 0, '0 words'],
    ['fr', 'words', 0, '0 mot'],
    ['ja', 'words', 1, '1語'],
    ['not a language', 'words', 1, '1 words'],
    ['ru', 'close', 5, '5'],
    ['ru', 'missing', 5, '5'],
  ])('%s %s for %i gives %s', (language, key, count, text) => {
    expect(pluralText(tables, language, key, count)).toBe(text);
  });
});

describe('texts named by their phrase', () => {
  const phrases = {
    en: {
      'В заметки': 'To Notes',
      '%1 ч %2 мин': '%1 h %2 min',
      Готово: '',
      '%1 слов': { one: '%1 word', other: '%1 words' },
    },
    ru: { '%1 слов': { one: '%1 слово', few: '%1 слова', many: '%1 слов', other: '%1 слова' } },
    de: { Тон: 'Ton', '%1 слов': { one: '%1 Wort', other: '%1 Wörter' } },
  };

  it.each([
    ['ru', 'В заметки', [], 'В заметки'],
    ['en', 'В заметки', [], 'To Notes'],
    ['de', 'В заметки', [], 'To Notes'],
    ['de', 'Тон', [], 'Ton'],
    ['en', 'Готово', [], 'Готово'],
    ['en', '%1 ч %2 мин', [2, 5], '2 h 5 min'],
    ['ru', '%1 из %2', [0, undefined], '0 из %2'],
    ['ru', '%1', ['$&'], '$&'],
    ['ru', '%1 %', [], '%1 %'],
  ])('%s "%s" with %j gives "%s"', (language, phrase, values, text) => {
    expect(findPhrase(phrases, language, phrase, ...values)).toBe(text);
  });

  it.each([
    ['ru', [1], '1 слово'],
    ['ru', [21], '21 слово'],
    ['ru', [1002], '1\u00a0002 слова'],
    ['ru', [11], '11 слов'],
    ['en', [1], '1 word'],
    ['en', [2000], '2,000 words'],
    ['de', [1], '1 Wort'],
    ['fr', [1], '1 word'],
  ])('in %s, %j takes "%s"', (language, values, text) => {
    expect(findPhrase(phrases, language, '%1 слов', ...values)).toBe(text);
  });
});
