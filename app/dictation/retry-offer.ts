import { pause } from '../core/pause';
import type { PillState } from '../shared/pill';
import type { OutcomePorts } from './outcome';
import { until } from './until';

export interface RetryOfferPorts extends Pick<OutcomePorts, 't' | 'takes' | 'keptForRetry' | 'waitsForRetry'> {
  /** Gives whether it still stands there. */
  say(state: 'error', extra: { error: string; kept: true }, ms: number): () => boolean;
  rest(): void;
  /** Nobody speaks, waits for a text or points at the pill, and it shows one of these. */
  isFree(states: readonly PillState[]): boolean;
}

const OFFERED_MS = 60_000;
const OFFERED_AT_MOST = 2;
/** What an offer waits for may take hours. */
const SELDOM_MS = 1000;
/** Between two sentences nobody is asked anything. */
const CALM_MS = 3000;

/**
 * Asks whether to send a recording that waits for the person's word. What cuts that short only puts it off. Nobody can
 * close it, so one that was left alone comes back once, after the next dictation, and then in the next run.
 */
export function createRetryOffer(ports: RetryOfferPorts) {
  const { t, takes } = ports;
  /** Only the newest goes on. */
  let offers = 0;

  return async function offer(error: string, keptId: string, isShown: boolean): Promise<void> {
    const mine = ++offers;
    const isOver = () => mine !== offers || !ports.waitsForRetry(keptId);
    const isTheirs = () => ports.keptForRetry() === keptId;
    const isFree = (...states: PillState[]) => isTheirs() && ports.isFree(states);

    /** Behind the take with this number. Asked again in a call, the person would miss a minute of its subtitles. */
    async function untilCalm(take: number): Promise<void> {
      do {
        await until(() => isOver() || (isFree('idle') && takes.newest() > take), SELDOM_MS);
        if (!isOver()) await pause(CALM_MS);
      } while (!isOver() && !isFree('idle'));
    }

    const first = isShown ? takes.newest() : 0;
    // An agent's card would take the pill back with everything that the agent does.
    if (!isShown) await until(() => isOver() || isFree('idle', 'calls'), SELDOM_MS);
    for (let timesLeft = 0, stoodFor = 0; !isOver(); ) {
      const newest = takes.newest();
      const since = performance.now();
      // Behind a sentence that went well "Didn't work" would speak of that one.
      const words = newest > first ? t('hudEarlierRecording') : error;
      const stands = ports.say('error', { error: words, kept: true }, OFFERED_MS);
      await until(() => !stands() || !isTheirs());
      if (stands()) ports.rest();
      // In pieces, too: it must not follow every sentence of somebody who has no use for it.
      stoodFor += performance.now() - since;
      const isLeft = stoodFor >= OFFERED_MS;
      if (isLeft) stoodFor = 0;
      if (isLeft && ++timesLeft === OFFERED_AT_MOST) return;
      await untilCalm(isLeft ? newest : -1);
    }
  };
}
