import { isRecord } from '../../core/records';
import { ApiError } from '../../service/answers';
import type { CallLine } from '../../shared/calls';

export interface Moment {
  text: string;
  at: number | null;
}

/** What the service gets of a call: the words that were said, not their translation. */
export const linesToSend = (lines: readonly CallLine[]) =>
  lines.filter(({ text }) => text.trim()).map(({ at, text, me }) => ({ at, text, ...(me && { me }) }));

export const wordsIn = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
export const millisIn = (value: unknown) => (typeof value === 'number' ? value : 0);

export function momentsIn(points: unknown): Moment[] {
  if (!Array.isArray(points)) return [];
  return points
    .filter(isRecord)
    .map(({ text, at }) => ({ text: wordsIn(text), at: typeof at === 'number' ? at : null }));
}

/** "failed": the service refused, or is in trouble. A network's sign-in page is no answer of its own. */
export const errorOf = (failure: unknown) =>
  failure instanceof ApiError && (failure.fromService || failure.status >= 500) ? 'failed' : ('offline' as const);
