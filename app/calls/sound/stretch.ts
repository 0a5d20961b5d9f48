import { joinSamples } from '../samples';

const FRAME_S = 0.03;
const LEAST_FRAME = 64;
/** How far from its place a frame may be taken to continue the one before it. */
const REACH_S = 0.012;
/** What is spent at the start of the buffer may grow to so many frames before it is cleared away. */
const MOST_SPENT = 4;

export type Stretcher = ReturnType<typeof createStretcher>;

/**
 * Makes speech shorter without raising its pitch, while it comes in: overlapping frames, taken further apart than they
 * are laid down, each where it sounds most like what naturally followed the last one.
 */
export function createStretcher(rate: number, speed: number) {
  const frame = Math.max(LEAST_FRAME, Math.round(rate * FRAME_S)) & ~1;
  const hop = frame / 2;
  const reach = Math.round(rate * REACH_S);
  /** The rising half; the falling one is what is missing to 1. */
  const rise = Float32Array.from({ length: hop }, (_, index) => 0.5 - 0.5 * Math.cos((2 * Math.PI * index) / frame));

  let input: Float32Array = new Float32Array();
  /** Places count from the first sample of all; the buffer begins with this one. */
  let base = 0;
  let laid = 0;
  let previous: number | null = null;
  /** Fades out under the next frame. */
  let waiting: Float32Array = new Float32Array(hop);

  /** From the rounded hops they would drift. */
  const placeOf = (index: number) => Math.round(index * hop * speed);
  const at = (place: number) => input[place - base] ?? 0;

  /** Where a frame best continues the one before it. */
  function findStart(place: number, before: number): number {
    const sound = input;
    const natural = sound.subarray(before + hop - base, before + frame - base);
    let best = place;
    let bestScore = Number.NEGATIVE_INFINITY;
    for (let start = Math.max(base, place - reach); start <= place + reach; start++) {
      const from = start - base;
      let score = 0;
      // Every other sample tells as much.
      for (let index = 0; index < hop; index += 2) score += (natural[index] ?? 0) * (sound[from + index] ?? 0);
      if (score <= bestScore) continue;
      best = start;
      bestScore = score;
    }
    return best;
  }

  function layFrame(place: number): Float32Array {
    const start = previous === null ? place : findStart(place, previous);
    const out = waiting.map((sample, index) => sample + at(start + index) * (rise[index] ?? 0));
    waiting = waiting.map((_, index) => at(start + hop + index) * (1 - (rise[index] ?? 0)));
    previous = start;
    laid += 1;
    const spent = Math.min(start, placeOf(laid) - reach) - base;
    if (spent > MOST_SPENT * frame) {
      input = input.slice(spent);
      base += spent;
    }
    return out;
  }

  function layFrames(): Float32Array[] {
    const frames: Float32Array[] = [];
    for (;;) {
      const place = placeOf(laid);
      const needed = Math.max(place + reach + frame, previous === null ? 0 : previous + frame);
      if (base + input.length < needed) return frames;
      frames.push(layFrame(place));
    }
  }

  return {
    speed,
    /** Gives what is ready. */
    push(samples: Float32Array): Float32Array {
      input = joinSamples([input, samples]);
      return joinSamples(layFrames());
    },
    /** The end, at its own speed. Nothing may come behind it. */
    flush(): Float32Array {
      const rest = input.slice(Math.max(base, placeOf(laid)) - base);
      const end = new Float32Array(Math.max(hop, rest.length));
      end.set(rest);
      for (const [index, sample] of waiting.entries()) end[index] = sample + (end[index] ?? 0) * (rise[index] ?? 0);
      input = new Float32Array();
      waiting = new Float32Array(hop);
      return end;
    },
  };
}

/** A whole sound at once. */
export function stretch(samples: Float32Array, rate: number, speed: number): Float32Array {
  if (speed <= 1.01) return samples;
  const stretcher = createStretcher(rate, speed);
  return joinSamples([stretcher.push(samples), stretcher.flush()]);
}
