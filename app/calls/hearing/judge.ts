import { quietly } from '../../core/background';
import { levelOf, RATE } from '../samples';
import { type Cutter, DEAD_LEVEL, WINDOW } from './cutter';

/** Tells of each window of 512 samples whether somebody speaks in it. */
export interface Detector {
  accept(samples: Float32Array): Promise<readonly boolean[]>;
  /** It forgets what it has heard, until the next sound. */
  rest(): void;
}

/** By then a detector has done with the last voice. */
const LONG_QUIET = (2 * RATE) / WINDOW;

/** Windows at a time: each question wakes two processes. While nothing gets louder, nobody waits for the answer. */
export const SOON = 4;
const STEADY = 16;
const LOUDER = 1.4;

const isDead = (sound: Float32Array) => sound.every((sample) => Math.abs(sample) <= DEAD_LEVEL);

export type Judge = ReturnType<typeof createJudge>;

/** Has a detector judge what a cutter holds. It may be late, and it may fail: nothing is lost. */
export function createJudge(cutter: Cutter, detector: Detector) {
  let judging = Promise.resolve();
  let isJudging = false;
  let quiet = LONG_QUIET;
  /** Of what plays while nobody speaks. */
  let usualLevel = 0;

  async function listen(sound: Float32Array): Promise<void> {
    // Most of the day a computer plays nothing at all.
    const isIdle = quiet >= LONG_QUIET && isDead(sound);
    const windows = isIdle ? new Array<boolean>(sound.length / WINDOW).fill(false) : await detector.accept(sound);
    cutter.judge(windows);
    if (!cutter.isTalking()) usualLevel = levelOf(sound);
    for (const speaks of windows) quiet = speaks ? 0 : quiet + 1;
  }

  async function judgeAll(least: number): Promise<void> {
    try {
      for (let sound = cutter.unjudged(least); sound.length > 0; sound = cutter.unjudged(least)) await listen(sound);
    } catch {
      cutter.goOnByLoudness();
    }
  }

  // Its process needs a moment to start.
  quietly(() => detector.accept(new Float32Array()));
  return {
    /** What the cutter holds, these samples last. */
    judge(latest: Float32Array): void {
      if (isJudging) return;
      isJudging = true;
      const isSteady = !cutter.isTalking() && levelOf(latest) <= LOUDER * usualLevel;
      judging = judgeAll(isSteady ? STEADY : SOON).finally(() => {
        isJudging = false;
      });
    },
    /** Fulfilled when nothing waits any more. */
    async finish(): Promise<void> {
      await judging;
      await judgeAll(1);
    },
  };
}
