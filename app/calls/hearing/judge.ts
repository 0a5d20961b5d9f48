import { reasonOf } from '../../core/errors';
import { RATE } from '../samples';
import { type Cutter, DEAD_LEVEL, WINDOW } from './cutter';

/** Tells of each window of 512 samples whether somebody speaks in it. */
export interface Detector {
  accept(samples: Float32Array): Promise<readonly boolean[]>;
  /** It forgets what it has heard. */
  reset(): void;
  /** Until the next sound. */
  rest(): void;
}

/** After a loud voice a detector misses a much quieter one, unless it may forget. */
const FORGET_AFTER = Math.round((1.5 * RATE) / WINDOW);

const isDead = (sound: Float32Array) => sound.every((sample) => Math.abs(sample) <= DEAD_LEVEL);

/** Has a detector judge what a cutter holds. The detector may be late: nothing is lost meanwhile. */
export function createJudge(cutter: Cutter, detector: Detector, log: (line: string) => void) {
  let judging: Promise<void> | null = null;
  let quiet = 0;
  let knowsNothing = true;

  async function listen(sound: Float32Array): Promise<void> {
    // Most of the day a computer plays nothing at all.
    const isIdle = knowsNothing && isDead(sound);
    const windows = isIdle ? new Array<boolean>(sound.length / WINDOW).fill(false) : await detector.accept(sound);
    knowsNothing &&= isIdle;
    cutter.judge(windows);
    for (const speaks of windows) {
      quiet = speaks ? 0 : quiet + 1;
      if (quiet !== FORGET_AFTER || cutter.isTalking()) continue;
      detector.reset();
      knowsNothing = true;
    }
  }

  async function judgeAll(): Promise<void> {
    try {
      for (let sound = cutter.unjudged(); sound.length > 0; sound = cutter.unjudged()) await listen(sound);
    } catch (failure) {
      log(`no detector of speech (${reasonOf(failure)}) - loudness decides`);
      cutter.goOnByLoudness();
    }
    judging = null;
  }

  detector.reset();
  return {
    /** Whatever waits. Fulfilled when nothing does any more. */
    judge: (): Promise<void> => (judging ??= judgeAll()),
  };
}
