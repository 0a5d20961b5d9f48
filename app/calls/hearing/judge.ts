import { quietly } from '../../core/background';
import type { Verdict } from '../../models/hosts/second-thoughts';
import { RATE } from '../../shared/sound';
import { changeOf, joinSamples, levelOf } from '../samples';
import { type Cutter, DEAD_LEVEL, WINDOW } from './cutter';

/** Tells of each window of 512 samples whether somebody speaks in it. */
export interface Detector {
  accept(samples: Float32Array): Promise<readonly Verdict[]>;
  /** It forgets what it has heard, until the next sound. */
  rest(): void;
}

/** By then a detector has done with the last voice. */
const LONG_QUIET = (2 * RATE) / WINDOW;

/** Windows at a time: each question wakes two processes. While nothing gets louder, nobody waits for the answer. */
const STEADY = 16;
const LOUDER = 1.4;
const LATELY = 10;

/** Silence, a hiss or a hum: of so many stretches, a tenth of a second each, the loudest is hardly louder than any. */
const EVEN_STRETCHES = 15;
const HARDLY = 1.2;
/** With so many of them a detector begins again, to know what plays. */
const LEAD = 5;

/** Tells of each stretch of sound whether it goes on like those before it, as no voice does. */
function createEvenness(): (sound: Float32Array) => boolean {
  let last: number[][] = [];
  return (sound) => {
    last = [...last, [levelOf(sound), changeOf(sound)]].slice(-EVEN_STRETCHES);
    const isEven = (levels: number[]) => Math.max(...levels) <= Math.max(DEAD_LEVEL, HARDLY * Math.min(...levels));
    return last.length === EVEN_STRETCHES && [0, 1].every((which) => isEven(last.map((levels) => levels[which] ?? 0)));
  };
}

export type Judge = ReturnType<typeof createJudge>;

/** Has a detector judge what a cutter holds. It may be late, and it may fail: nothing is lost. */
export function createJudge(cutter: Cutter, detector: Detector) {
  const goesOnEvenly = createEvenness();
  let judging = Promise.resolve();
  let isJudging = false;
  let quiet = LONG_QUIET;
  /** Lately. A voice is louder than the quietest of them, and not than its own beginning. */
  let levels: number[] = [];
  /** The last that the detector was spared. */
  let spared: Float32Array[] = [];

  function heard(windows: readonly Verdict[]): void {
    cutter.judge(windows);
    for (const speaks of windows) quiet = speaks ? 0 : quiet + 1;
  }

  function spare(): void {
    const sound = cutter.unjudged(1);
    if (sound.length === 0) return;
    spared = [...spared, sound].slice(-LEAD);
    heard(new Array<boolean>(sound.length / WINDOW).fill(false));
  }

  async function listen(sound: Float32Array): Promise<void> {
    const before = joinSamples(spared);
    spared = [];
    const windows = await detector.accept(joinSamples([before, sound]));
    heard(windows.slice(before.length / WINDOW));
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
      const isEven = goesOnEvenly(latest);
      const level = levelOf(latest);
      levels = [...levels, level].slice(-LATELY);
      if (isJudging) return;
      if (isEven && quiet >= LONG_QUIET) {
        spare();
        return;
      }
      isJudging = true;
      const isSteady = !cutter.isTalking() && level <= LOUDER * Math.min(...levels);
      judging = judgeAll(isSteady ? STEADY : 1).finally(() => {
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
