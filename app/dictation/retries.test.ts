/*
 * Checks which failures `withRetries` sends again and after which pauses, and how `causeOf` words
 * a chain of causes for the log. The made-up `sleep` resolves at once, so the real delays are
 * compared without being waited for.
 */
import { expect, it, vi } from 'vitest';
import { ApiError, NETWORK_ERROR, TIMED_OUT } from '../service/answers';
import { causeOf, withRetries } from './retries';

// The refusal carries the message of a lost connection on purpose: its status alone must keep it
// from a second try.
it.each([
  ['no connection', () => new Error(NETWORK_ERROR), 5],
  ['no answer in time', () => new Error(TIMED_OUT), 1],
  ['a refusal', () => new ApiError(503, NETWORK_ERROR), 1],
])('%s: %#', async (_, failure, tries) => {
  const pauses: number[][] = [];
  const run = vi.fn(async () => {
    throw failure();
  });
  const sleep = async () => {};
  const outcome = withRetries(run, { sleep, onRetry: (attempt, _failure, ms) => void pauses.push([attempt, ms]) });
  await expect(outcome).rejects.toMatchObject({ attempts: tries });
  expect(run).toHaveBeenCalledTimes(tries);
  const all = [
    [2, 2000],
    [3, 6000],
    [4, 15_000],
    [5, 40_000],
  ];
  // One try leaves `slice(0, 0)`, so `onRetry` must not have been called at all.
  expect(pauses).toEqual(all.slice(0, tries - 1));
});

it('names the cause of a lost connection', () => {
  const reset = Object.assign(new Error('read ECONNRESET'), { code: 'ECONNRESET' });
  const refused = Object.assign(new Error('nobody there'), { errno: -111 });
  const circle = new Error('round');
  // The chain bites its own tail: `causeOf` has to stop when it meets `circle` again.
  circle.cause = new Error(NETWORK_ERROR, { cause: circle });
  expect(causeOf(new Error(NETWORK_ERROR, { cause: reset }))).toBe('read ECONNRESET');
  expect(causeOf(new Error('the tunnel', { cause: refused }))).toBe('the tunnel <- -111 nobody there');
  expect(causeOf(circle)).toBe('round');
  expect(causeOf(new Error(NETWORK_ERROR))).toBe('no detail');
});
