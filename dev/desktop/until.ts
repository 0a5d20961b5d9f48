/*
 * Polls a question, one attempt after the other, until its answer is truthy. An attempt that
 * throws counts as "not yet", so callers can ask for things that don't exist so far; the last
 * failure or answer ends up in the error's message.
 */
import { setTimeout as pause } from 'node:timers/promises';

export interface Patience {
  /** Milliseconds. */
  within?: number;
  every?: number;
}

type Given<Answer> = Exclude<Answer, false | null | undefined | '' | 0>;
const isGiven = <Answer>(answer: Answer): answer is Given<Answer> => Boolean(answer);

/** Asks again and again until the answer is neither empty nor false, and gives that answer. */
export async function until<Answer>(
  what: string,
  ask: () => Answer | Promise<Answer>,
  { within = 20_000, every = 20 }: Patience = {},
): Promise<Given<Answer>> {
  const end = Date.now() + within;
  for (;;) {
    let last: unknown;
    try {
      const answer = await ask();
      if (isGiven(answer)) return answer;
      last = answer;
    } catch (failure) {
      last = failure;
    }
    // Checked after the attempt, so even a wait of 0 ms asks once.
    if (Date.now() > end) throw new Error(`waited ${within} ms for ${what}; last answer: ${describe(last)}`);
    await pause(every);
  }
}

function describe(value: unknown): string {
  if (value instanceof Error) return value.message;
  return typeof value === 'string' ? JSON.stringify(value) : String(value);
}
