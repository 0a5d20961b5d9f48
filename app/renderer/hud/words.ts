import { findPhrase } from '../../shared/texts';
import { latest } from '../kit/latest';
import { secondsText, U2_STR, withTexts } from '../kit/tables';

export type Words = ReturnType<typeof createWords>;

/** What the page says. Every text is named by its Russian phrase. */
export function createWords() {
  let lang = 'ru';
  const turn = latest();
  const tr = (phrase: string, ...values: unknown[]) => findPhrase(U2_STR, lang, phrase, ...values);

  function relabel(): void {
    document.documentElement.lang = lang;
    for (const element of document.querySelectorAll<HTMLElement>('[data-tr]')) {
      element.textContent = tr(element.dataset.tr ?? '');
    }
    for (const element of document.querySelectorAll<HTMLElement>('[data-hint]')) hint(element, element.dataset.hint);
  }

  /** Stays right when the language changes, whose texts may come late. */
  function label(element: HTMLElement, phrase: string): void {
    element.dataset.tr = phrase;
    element.textContent = tr(phrase);
  }

  /** For a button that shows only a picture. */
  function hint(element: HTMLElement, phrase = ''): void {
    element.dataset.hint = phrase;
    element.setAttribute('aria-label', tr(phrase));
  }

  return {
    tr,
    label,
    hint,
    relabel,
    speak(language: string): void {
      const current = turn();
      if (language === lang) return;
      withTexts(language, () => {
        if (!current()) return;
        lang = language;
        relabel();
      });
    },
    /** "0.6 s" */
    fmtS: (ms: number) => secondsText(lang, ms, 1),
  };
}
