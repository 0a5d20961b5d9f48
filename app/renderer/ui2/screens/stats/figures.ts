import type { HistoryApp } from '../../../../shared/records';
import type { U2 } from '../../u2';

type Tr = U2['tr'];

/** Words a minute of somebody who types; the service counts with it too. */
const TYPING_WPM = 40;
/** Words of an ordinary sentence. */
export const TYPICAL = 15;
const APPS_SHOWN = 6;

const isNumber = (value: number | undefined): value is number => Number.isFinite(value);

/** Minutes as a figure: "45 min", "7 h 42 m". */
export function saved(minutes: number | undefined, tr: Tr): string {
  if (!isNumber(minutes)) return '—';
  const whole = Math.round(minutes);
  return whole < 60 ? tr('%1 мин', whole) : tr('%1 ч %2 м', Math.floor(whole / 60), whole % 60);
}

/** What these words would have taken to type: "1 h", "3 h 57 min". */
export function typingTime(words: number, tr: Tr): string {
  const minutes = Math.round(words / TYPING_WPM) || 0;
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  if (hours === 0) return tr('%1 мин', rest);
  return rest === 0 ? tr('%1 ч', hours) : tr('%1 ч %2 мин', hours, rest);
}

export const percent = (value: number | undefined) => (isNumber(value) ? `${value}%` : '—');

export interface AppShare {
  /** One of the dictations that went there. */
  id: string;
  name: string;
  /** Of all, and of those of the first, in percent. */
  share: number;
  bar: number;
}

/** The programs that most dictations went into. */
export function appShares(apps: Readonly<Record<string, HistoryApp>>): AppShare[] {
  const found = new Map<string, { id: string; count: number }>();
  let total = 0;
  for (const [id, { name }] of Object.entries(apps)) {
    if (!name) continue;
    total += 1;
    const app = found.get(name);
    if (app) app.count += 1;
    else found.set(name, { id, count: 1 });
  }
  const sorted = [...found].sort(([, one], [, other]) => other.count - one.count).slice(0, APPS_SHOWN);
  const most = sorted[0]?.[1].count ?? 1;
  const part = (count: number, whole: number) => Math.round((count / whole) * 100);
  return sorted.map(([name, { id, count }]) => ({ id, name, share: part(count, total), bar: part(count, most) }));
}

/** What the length of the sentences tells. */
export function headline(words: number | undefined): string {
  if (!words) return 'Портрет речи готов';
  const shorter = TYPICAL / words;
  if (shorter >= 1.8) return 'Вы пишете прямо и коротко — вдвое короче обычного';
  if (shorter >= 1.25) return 'Вы пишете коротко — короче обычного';
  return shorter > 0.8 ? 'Вы пишете ровно — как пишут обычно' : 'Вы пишете развёрнуто — длиннее обычного';
}

export interface CloudWord {
  word: string;
  count: number;
  /** From 0 to 1; a word without a count has the weight of its place. */
  weight: number;
}

const CLOUD_WORDS = 12;

export function cloud(words: readonly { word: string; count: number }[]): CloudWord[] {
  const shown = words.slice(0, CLOUD_WORDS);
  const top = Math.max(1, ...shown.map(({ count }) => count));
  return shown.map(({ word, count }, place) => ({
    word,
    count,
    weight: count > 0 ? count / top : Math.max(0.2, 1 - place / CLOUD_WORDS),
  }));
}
