import { expect, it } from 'vitest';
import { langsOf } from './languages';

it.each([
  ['the codes that were told', { source_lang: 'ru', target_lang: 'en' }, 'RU EN'],
  ['Armenian letters, not translated', { source_lang: 'auto', raw_text: 'Բարև ձեզ' }, 'HY HY'],
  ['"hy" as a target, which means no translation', { source_lang: 'ru', target_lang: 'hy' }, 'RU RU'],
  ['a translation into Armenian', { raw_text: 'Добрый день', target_lang: 'hye' }, 'RU HY'],
  ['the older name of the target', { source_lang: 'de', target_lang: '', output_language: 'fr' }, 'DE FR'],
  ['Russian with brand names in it', { raw_text: 'открой Google Chrome и Visual Studio пожалуйста' }, 'RU RU'],
  ['Latin with a few Cyrillic letters', { raw_text: 'please send the new contract to да нет today' }, 'AUTO AUTO'],
  ['Ukrainian by its own letters', { raw_text: 'Це її книга' }, 'UK UK'],
  ['Japanese with more ideographs than kana', { raw_text: '明日会議室予約済です' }, 'JA JA'],
  ['no text at all', {}, 'AUTO AUTO'],
])('reads the languages of a dictation: %s', (_, entry, pair) => {
  const { from, to } = langsOf(entry);
  expect(`${from} ${to}`).toBe(pair);
});
