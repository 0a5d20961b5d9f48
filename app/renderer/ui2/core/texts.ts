import { findPhrase } from '../../../shared/texts';
import { clockTime, dayAndMonth, dayBeside, dayOfTime, localDate } from '../../kit/day';
import { secondsText, U2_STR } from '../../kit/tables';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** The interface language. */
    lang(): string;
    /**
     * A Russian phrase in the interface language; values take the places of %1, %2 … Where the phrase changes with a
     * number, that one comes first: `tr('%1 слов', 1)` is "1 word".
     */
    tr(phrase: string, ...values: unknown[]): string;
    /** A number as the language groups its digits; a dash for what is none. */
    fmtN(value: number | null | undefined): string;
    /** A time in seconds: "0,35 с", "12.4 s". */
    fmtS(ms: number): string;
    /** The time of day: "07:05". */
    now(): string;
    /** The day of a moment as a list names it: "Today", "Yesterday", "7 January". */
    dayOf(when: string | undefined): string;
    /** Its time of day; empty when it cannot be read. */
    hm(when: string | undefined): string;
  }
}

export const joinTexts: Join<'lang' | 'tr' | 'fmtN' | 'fmtS' | 'now' | 'dayOf' | 'hm'> = ({ engine }) => {
  const lang = () => engine.language.uiLang();
  const tr = (phrase: string, ...values: unknown[]) => findPhrase(U2_STR, lang(), phrase, ...values);
  return {
    lang,
    tr,
    fmtN: (value) => (Number.isFinite(value) ? Number(value).toLocaleString(lang()) : '—'),
    // Past ten seconds a hundredth is noise.
    fmtS: (ms) => secondsText(lang(), ms, ms < 10_000 ? 2 : 1),
    now: () => clockTime(new Date()),
    dayOf(when) {
      const day = dayOfTime(when);
      if (!day) return tr('Раньше');
      if (day === localDate()) return tr('Сегодня');
      return day === dayBeside(localDate(), -1) ? tr('Вчера') : dayAndMonth(when, lang());
    },
    hm: (when) => clockTime(new Date(when ?? '')),
  };
};
