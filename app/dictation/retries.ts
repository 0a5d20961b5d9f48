import { pause } from '../core/pause';
import { isRecord } from '../core/records';
import { NETWORK_ERROR } from '../service/answers';

/** The pauses before the tries 2, 3, 4 and 5. */
export const RETRY_DELAYS_MS: readonly number[] = [2000, 6000, 15_000, 40_000];

export interface RetryHooks {
  sleep?(ms: number, attempt: number): Promise<void>;
  /** Before each pause, with the number of the try to come. */
  onRetry?(attempt: number, failure: unknown, delayMs: number): void;
  delays?: readonly number[];
}

/** A request that never got through. Whatever was answered, or may have been taken, must not be sent twice. */
export function isConnectionFailure(failure: unknown): boolean {
  return isRecord(failure) && failure.status === undefined && failure.message === NETWORK_ERROR;
}

/** Before the try of that number; none when there is no such try. */
export const retryDelay = (attempt: number, delays = RETRY_DELAYS_MS): number | undefined => delays[attempt - 2];

/** A failure comes out with its number of tries as `attempts`. */
export async function withRetries<T>(run: (attempt: number) => Promise<T>, hooks: RetryHooks = {}): Promise<T> {
  const { sleep = pause, onRetry, delays } = hooks;
  for (let attempt = 1; ; ) {
    try {
      return await run(attempt);
    } catch (failure) {
      const delay = isConnectionFailure(failure) ? retryDelay(attempt + 1, delays) : undefined;
      if (delay === undefined) {
        if (isRecord(failure)) failure.attempts = attempt;
        throw failure;
      }
      attempt += 1;
      onRetry?.(attempt, failure, delay);
      await sleep(delay, attempt);
    }
  }
}

/** Why a request got no answer, for the log. */
export function causeOf(failure: unknown): string {
  const parts: string[] = [];
  const met = new Set<unknown>();
  for (let one = failure; isRecord(one) && !met.has(one); one = one.cause) {
    met.add(one);
    const code = String(one.code || one.errno || '');
    const message = String(one.message ?? '');
    const text = message === NETWORK_ERROR || message === 'fetch failed' ? '' : message;
    const part = code && text && !text.includes(code) ? `${code} ${text}` : text || code;
    if (part) parts.push(part);
  }
  return parts.join(' <- ') || 'no detail';
}
