import { localDate, noonOf } from '../kit/day';

export interface Day {
  date: string;
  words: number;
}

/** The drawing space; the layout stretches it. */
export const CHART_W = 600;
export const CHART_H = 170;
const CHART_PAD = 10;
export const BASE_LINE = CHART_H - CHART_PAD;

export const DAILY_WINDOW = 14;

/** A new account's few days stand at the right end of two weeks. */
export function padDaily(days: readonly Day[]): Day[] {
  const kept = days.filter(({ words }) => Number.isFinite(words));
  const [first] = kept;
  if (!first || kept.length >= DAILY_WINDOW) return kept;
  const missing = DAILY_WINDOW - kept.length;
  const before = Array.from({ length: missing }, (_, at) => {
    const day = noonOf(first.date);
    day.setDate(day.getDate() - (missing - at));
    return { date: Number.isNaN(day.getTime()) ? '' : localDate(day), words: 0 };
  });
  return [...before, ...kept];
}

/** How much more the second half holds than the first, in percent; null when that tells nothing. */
export function trendPercent(days: readonly Day[]): number | null {
  const half = Math.floor(days.length / 2);
  const sum = (part: readonly Day[]) => part.reduce((all, { words }) => all + words, 0);
  const before = sum(days.slice(0, half));
  if (days.length < 4 || before === 0) return null;
  return Math.round(((sum(days.slice(half)) - before) / before) * 100);
}

type Point = readonly [x: number, y: number];

/** Where the days stand: one of no words on the base line, the best one a little under the top. */
export function pointsOf(days: readonly Day[]): Point[] {
  const scale = Math.max(1, ...days.map(({ words }) => words));
  const step = days.length > 1 ? (CHART_W - 2 * CHART_PAD) / (days.length - 1) : 0;
  return days.map(({ words }, at) => [CHART_PAD + at * step, BASE_LINE - (words / scale) * (CHART_H - 3 * CHART_PAD)]);
}

/** A curve through every point that never dips below the base line beside a busy day. */
export function smoothPath(points: readonly Point[]): string {
  const write = (...numbers: number[]) => numbers.map((number) => number.toFixed(1)).join(' ');
  const hold = (y: number) => Math.min(BASE_LINE, Math.max(CHART_PAD / 2, y));
  const at = (index: number): Point => points[Math.min(points.length - 1, Math.max(0, index))] ?? [0, 0];
  const curves = points.slice(1).map((end, index) => {
    const [before, start, after] = [at(index - 1), at(index), at(index + 2)];
    return `C${write(
      ...[start[0] + (end[0] - before[0]) / 6, hold(start[1] + (end[1] - before[1]) / 6)],
      ...[end[0] - (after[0] - start[0]) / 6, hold(end[1] - (after[1] - start[1]) / 6)],
      ...end,
    )}`;
  });
  return `M${write(...at(0))}${curves.join('')}`;
}
