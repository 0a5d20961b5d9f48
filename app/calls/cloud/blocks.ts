import { floatFromPcm } from './wave';

/** 100 ms of a usual voice: a player needs no call for every small piece. */
const BLOCK_BYTES = 4410;

/** Streamed 16-bit sound in blocks: what comes first goes on at once, since the voice begins with it. */
export function createBlocks(handOn: (samples: Float32Array) => void) {
  let waiting: Buffer = Buffer.alloc(0);
  let hasBegun = false;

  function handAll(): void {
    // Half a sample waits for its other half.
    const whole = waiting.length - (waiting.length % 2);
    if (whole === 0) return;
    const samples = floatFromPcm(waiting.subarray(0, whole));
    waiting = waiting.subarray(whole);
    hasBegun = true;
    handOn(samples);
  }

  return {
    add(bytes: Buffer): void {
      waiting = Buffer.concat([waiting, bytes]);
      if (!hasBegun || waiting.length >= BLOCK_BYTES) handAll();
    },
    end: handAll,
    hasBegun: () => hasBegun,
  };
}
