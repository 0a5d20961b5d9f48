import type { Join } from '../u2';

export interface Clock {
  /** `rate` says how many frames a second it wants now, 0 for none. Gives back the function that ends it. */
  add(rate: () => number, draw: (time: number) => void): () => void;
  /** Looks again at what is wanted; to be called when a rate may have changed. */
  kick(): void;
}

declare module '../u2' {
  interface U2 {
    /** Whether anybody looks at the window. */
    looked(): boolean;
    /** All endless movement of the window happens in the same frames. */
    readonly clock: Clock;
  }
}

/** Timers and frames come a little early or late. */
const SLACK_MS = 2;
const EVERY_FRAME = 60;
const HALF_FRAME_MS = 1000 / 120;
/** So long the display's beat is kept without asking for one of its frames. */
const BEAT_MS = 2000;

/** Asks for a display frame only when it needs one: a frame that draws nothing costs the engine as much as any other. */
export function createClock(): Clock {
  const subscribers = new Set<{ rate(): number; draw(time: number): void }>();
  let waiting = false;
  /** The wait for a frame that is not due yet, and the rate that it is for. */
  let pause: { timer: ReturnType<typeof setTimeout>; rate: number } | null = null;
  let last = 0;
  let beat = Number.NEGATIVE_INFINITY;

  const rateOf = (one: { rate(): number }) => one.rate() || 0;
  const wanted = () => Math.max(0, ...[...subscribers].map(rateOf));

  function plan() {
    const rate = wanted();
    if (pause && rate > pause.rate) {
      clearTimeout(pause.timer);
      pause = null;
      waiting = false;
    }
    if (waiting || rate <= 0) return;
    waiting = true;
    // At full rate every frame is looked at, so that the drawing keeps the display's own beat.
    if (rate >= EVERY_FRAME) requestAnimationFrame(check);
    else {
      // In the middle between two frames: what is drawn past the page needs none, and all else brings its own.
      const due = last + 1000 / rate;
      const over = () => {
        pause = null;
        if (due - beat > BEAT_MS || performance.now() - due > 1000 / rate) requestAnimationFrame(onBeat);
        else run(due);
      };
      pause = { timer: setTimeout(over, Math.max(0, due + HALF_FRAME_MS - performance.now())), rate };
    }
  }

  function check(time: number) {
    waiting = false;
    const rate = wanted();
    if (rate <= 0) return;
    if (time - last >= 1000 / rate - SLACK_MS) return onBeat(time);
    waiting = true;
    requestAnimationFrame(check);
  }

  function onBeat(time: number) {
    beat = time;
    run(time);
  }

  function run(time: number) {
    waiting = false;
    last = time;
    for (const one of [...subscribers]) {
      if (rateOf(one) <= 0) continue;
      try {
        one.draw(time);
      } catch (failure) {
        console.error('ui2 clock', failure);
      }
    }
    plan();
  }

  return {
    add(rate, draw) {
      const one = { rate, draw };
      subscribers.add(one);
      plan();
      return () => subscribers.delete(one);
    },
    kick: plan,
  };
}

export const joinClock: Join<'looked' | 'clock'> = ({ engine, on }) => {
  const clock = createClock();
  // The mark on the body changes with the window's activity, and with whose turn it is.
  new MutationObserver(clock.kick).observe(document.body, { attributeFilter: ['class'] });
  document.addEventListener('visibilitychange', clock.kick);
  on('screen', clock.kick);
  return { looked: () => engine.activity.windowActive(), clock };
};
