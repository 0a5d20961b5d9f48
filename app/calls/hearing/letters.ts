/** By language; Latin ones are not listed. A code with a region never matches. To guess a language takes fewer. */
const SCRIPTS: readonly (readonly [languages: string, letters: RegExp])[] = [
  ['hy', /[\u0531-\u058F]/u],
  ['ka', /[\u10A0-\u10FF]/u],
  ['ru uk bg sr mk be kk ky mn tg', /[\u0400-\u04FF]/u],
  ['el', /[\u0370-\u03FF]/u],
  ['he yi', /[\u0590-\u05FF]/u],
  ['ar fa ur ps', /[\u0600-\u06FF]/u],
  ['hi mr ne', /[\u0900-\u097F]/u],
  ['bn', /[\u0980-\u09FF]/u],
  ['th', /[\u0E00-\u0E7F]/u],
  ['zh yue', /[\u3400-\u9FFF]/u],
  ['ja', /[\u3040-\u30FF\u3400-\u9FFF]/u],
  ['ko', /[\uAC00-\uD7AF]/u],
];
const LATIN = /[A-Za-z\u00C0-\u024F]/u;

/** With fewer of its letters a line mixes languages, and is translated. */
const LEAST_SAME = 0.9;

/** Languages are compared without their region. */
export const baseOf = (language: string): string => (language.split('-')[0] ?? '').toLowerCase().replace(/^hye$/, 'hy');

/** How much of a text is written in a language's own letters, from 0 to 1. */
export function cloudInLetters(language: string, text: string): number {
  const letters = text.match(/\p{L}/gu) ?? [];
  const own = SCRIPTS.find(([languages]) => languages.split(' ').includes(language))?.[1] ?? LATIN;
  return letters.length === 0 ? 0 : letters.filter((letter) => own.test(letter)).length / letters.length;
}

/** The line was said in the subtitles' language: it is shown as it is, and not read aloud. */
export const cloudSameLang = (text: string, language: string, to: string): boolean =>
  to !== '' && baseOf(language) === to && cloudInLetters(to, text) >= LEAST_SAME;
