import { afterEach, expect, it, vi } from 'vitest';
import { murvoGuessUiLanguage } from './i18n';

afterEach(() => vi.unstubAllGlobals());

it.each([
  [['pt-BR', 'RU-ru'], 'ru'],
  [['sv'], 'en'],
  [[], 'en'],
])('speaks the first preferred language it knows: %j', (languages, code) => {
  vi.stubGlobal('navigator', { languages, language: languages[0] ?? '' });
  expect(murvoGuessUiLanguage()).toBe(code);
});
