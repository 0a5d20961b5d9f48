import type { Activity } from '../../../../shared/journal';
import { dayBeside, noonOf } from '../../../kit/day';
import type { U2 } from '../../u2';

export interface Bar {
  value: number;
  /** Under it; empty where the next ones would have no room. */
  label: string;
}

export interface PeriodView {
  title: string;
  bars: readonly Bar[];
  largest: number;
}

const HOURS_A_BAR = 4;
const MARKED = [7, 14, 21, 28];
/** So many bars follow a label before the last one, or the two would touch. */
const ROOM = 2;

/** A period as the person's calendar names it, and a bar for each part of it. */
export function periodView(activity: Activity | null, { lang, tr }: Pick<U2, 'lang' | 'tr'>): PeriodView {
  if (!activity) return { title: '', bars: [], largest: 1 };
  const { unit, start, end, today, buckets } = activity;
  const language = lang();
  const write = (day: string, parts: Intl.DateTimeFormatOptions) => noonOf(day).toLocaleDateString(language, parts);
  const counts = buckets.map(({ dictations }) => dictations || 0);
  /** Of another year than the present one. */
  const dated = (title: string) => (start.slice(0, 4) === today.slice(0, 4) ? title : `${title} ${start.slice(0, 4)}`);

  function dayTitle() {
    const date = write(start, { day: 'numeric', month: 'long' });
    if (start === today) return tr('Сегодня, %1', date);
    return start === dayBeside(today, -1) ? tr('Вчера, %1', date) : dated(date);
  }

  function shortDate(day: string) {
    if (language !== 'ru') return write(day, { day: 'numeric', month: 'short' });
    // The system's own short months end with a dot, and not all have three letters.
    const [date = '', month = ''] = write(day, { day: 'numeric', month: 'long' }).split(' ');
    return `${date} ${month.slice(0, 3)}`;
  }

  function weekTitle() {
    const isOneMonth = start.slice(0, 7) === end.slice(0, 7);
    const from = language === 'ru' && isOneMonth ? String(noonOf(start).getDate()) : shortDate(start);
    return `${from} — ${shortDate(end)}`;
  }

  function monthTitle() {
    const month = write(start, { month: 'long' });
    return dated(month.charAt(0).toUpperCase() + month.slice(1));
  }

  function monthLabel(place: number) {
    const isMarked = MARKED.includes(place) && counts.length - place >= ROOM;
    return isMarked || place === 1 || place === counts.length ? String(place) : '';
  }

  const views = {
    day: () => ({
      title: dayTitle(),
      bars: Array.from({ length: 24 / HOURS_A_BAR }, (_, at) => ({
        value: counts.slice(at * HOURS_A_BAR, (at + 1) * HOURS_A_BAR).reduce((all, count) => all + count, 0),
        label: String(at * HOURS_A_BAR),
      })),
    }),
    week: () => ({
      title: weekTitle(),
      bars: buckets.map(({ key }, at) => ({ value: counts[at] ?? 0, label: write(key, { weekday: 'short' }) })),
    }),
    month: () => ({
      title: monthTitle(),
      bars: counts.map((value, at) => ({ value, label: monthLabel(at + 1) })),
    }),
  };
  const { title, bars } = views[unit]();
  return { title, bars, largest: Math.max(1, ...bars.map(({ value }) => value)) };
}
