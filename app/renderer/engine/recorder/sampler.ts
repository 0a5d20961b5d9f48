import { RATE } from '../../../shared/sound';
export const FRAME_MS = 100;
const FRAME_SAMPLES = (RATE * FRAME_MS) / 1000;

/** Brings sound down to 16 kHz; each new sample is the mean of those it stands for, which is filter enough for speech. */
export function createSampler(sampleRate: number, send: (frame: Float32Array) => void) {
  const step = sampleRate / RATE;
  const out = new Float32Array(FRAME_SAMPLES);
  let filled = 0;
  let sum = 0;
  let count = 0;
  let position = 0;

  function flush() {
    if (filled) send(out.slice(0, filled));
    filled = 0;
  }

  return {
    take(samples: Float32Array) {
      for (const sample of samples) {
        sum += sample;
        count++;
        position++;
        if (position < step) continue;
        position -= step;
        out[filled++] = sum / count;
        sum = 0;
        count = 0;
        if (filled === FRAME_SAMPLES) flush();
      }
    },
    flush,
  };
}
