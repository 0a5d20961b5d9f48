import { MURVO_UI_LANGUAGES } from '../../shared/languages';
import { findPhrase, type TextTable } from '../../shared/texts';
import en from '../../texts/en.json';
import enPhrases from '../../texts/phrases/en.json';

type Texts = readonly [keyed: TextTable, phrases: TextTable];

declare global {
  /** Left by the script of a language. */
  var MURVO_TEXTS: { [language: string]: Texts | undefined } | undefined;
}

/** What this page can say by now: English always, every other language once somebody speaks it. */
export const MURVO_I18N: { [language: string]: TextTable } = { en };
export const U2_STR: { [language: string]: TextTable } = { en: enPhrases };

export const isUiLanguage = (code: string) => MURVO_UI_LANGUAGES.some(([known]) => known === code);

const WITH_A_POINT = new Set(['en', 'ja', 'ko', 'zh']);

/** Seconds as the language writes them: "0,6 с", "0.6 s". */
export function secondsText(language: string, ms: number, digits: number): string {
  const seconds = (ms / 1000).toFixed(digits);
  return `${WITH_A_POINT.has(language) ? seconds : seconds.replace('.', ',')} ${findPhrase(U2_STR, language, 'с')}`;
}

/** What the page speaks, for those who have nobody to ask. Tests have no page. */
export const pageLanguage = () => globalThis.document?.documentElement.lang || 'en';

/** Calls back at once when the language's texts are here. Without them the page goes on in English. */
export function withTexts(language: string, then: () => void): void {
  if (Object.hasOwn(MURVO_I18N, language) || !isUiLanguage(language)) {
    then();
    return;
  }
  const script = document.createElement('script');
  const arrived = () => {
    script.remove();
    const texts = globalThis.MURVO_TEXTS?.[language];
    if (texts) [MURVO_I18N[language], U2_STR[language]] = texts;
    then();
  };
  script.addEventListener('load', arrived);
  script.addEventListener('error', arrived);
  script.src = `/texts/${language}.js`;
  document.head.append(script);
}
