import type { Engine } from '../engine/engine';
import { dayBeside, dayOfTime, localDate } from '../kit/day';

export type DayBucket = 'historySectionToday' | 'historyYesterday' | 'historySectionOlder';

export function dayBucket(when: string): DayBucket {
  const day = dayOfTime(when);
  if (day === localDate()) return 'historySectionToday';
  return day === dayBeside(localDate(), -1) ? 'historyYesterday' : 'historySectionOlder';
}

/** The time of day, "Yesterday", or a weekday and the time; empty for what is no time. */
export function historyTime(when: string, { text, uiLang }: Pick<Engine['language'], 'text' | 'uiLang'>): string {
  const time = new Date(when);
  if (Number.isNaN(time.getTime())) return '';
  const day = dayBucket(when);
  if (day === 'historyYesterday') return text(day);
  const clock = time.toLocaleTimeString(uiLang(), { hour: 'numeric', minute: '2-digit' });
  return day === 'historySectionToday' ? clock : `${time.toLocaleDateString(uiLang(), { weekday: 'short' })} ${clock}`;
}
