import { findPhrase, pluralPhrase } from '../../../shared/texts';
import { U2_STR } from '../../../texts/phrases';
import type { Join } from '../core';

declare module '../core' {
  interface U2 {
    /** The interface language. */
    lang(): string;
    /** A Russian phrase in the interface language; values take the places of %1, %2 … */
    tr(phrase: string, ...values: unknown[]): string;
    /** The form for a number: three Russian forms, then the English singular and plural. The number is not put in. */
    plural(n: number, one: string, few: string, many: string, en1: string, enN: string): string;
  }
}

export const joinTexts: Join<'lang' | 'tr' | 'plural'> = ({ engine }) => {
  const lang = () => engine.language.uiLang();
  return {
    lang,
    tr: (phrase, ...values) => findPhrase(U2_STR, lang(), phrase, ...values),
    plural: (n, one, few, many, en1, enN) => pluralPhrase(U2_STR, lang(), n, [one, few, many], [en1, enN]),
  };
};
