import { listenTo, loudness, type Sound } from './sound';

export type VoiceMeter = ReturnType<typeof createVoiceMeter>;

/** As many as the bands are cut from. */
const SAMPLES = 256;
/** Speech lies low in the spectrum: the bands above are never shown. */
const BANDS = 70;
const SMOOTHING = 0.72;
const QUIETEST_DB = -100;
const LOUDEST_DB = -30;
const LOUD = 190;

const turns = Array.from({ length: SAMPLES }, (_, at) => (2 * Math.PI * at) / SAMPLES);
const sines = Float32Array.from(turns, Math.sin);
const cosines = Float32Array.from(turns, Math.cos);
/** Without it every band would hear its neighbours. */
const fade = Float32Array.from(turns, (turn) => 0.42 - 0.5 * Math.cos(turn) + 0.08 * Math.cos(2 * turn));

function strengthOf(samples: Float32Array, band: number): number {
  let [real, imaginary] = [0, 0];
  for (let at = 0; at < SAMPLES; at++) {
    const sample = (samples[at] ?? 0) * (fade[at] ?? 0);
    const turn = (band * at) % SAMPLES;
    real += sample * (cosines[turn] ?? 0);
    imaginary += sample * (sines[turn] ?? 0);
  }
  return Math.hypot(real, imaginary) / SAMPLES;
}

/** What bar `index` of `count` shows of a spectrum, 0 to 1. */
export function barLevel(spectrum: Uint8Array, index: number, count: number): number {
  return Math.min(1, (spectrum[Math.floor((index / count) * BANDS)] ?? 0) / LOUD);
}

/** How the microphone's voice looks. A take goes on without levels when they can't be had. */
export function createVoiceMeter(listen: (stream: MediaStream) => Sound = listenTo) {
  let heard: Sound | null = null;
  let measured: Float32Array | null = null;
  const strengths = new Float32Array(BANDS);
  const spectrum = new Uint8Array(BANDS);

  function detach(): void {
    heard?.close();
    heard = null;
    measured = null;
    strengths.fill(0);
  }

  function measure(samples: Float32Array): void {
    measured = samples;
    const newest = samples.subarray(-SAMPLES);
    for (let band = 0; band < BANDS; band++) {
      const strength = SMOOTHING * (strengths[band] ?? 0) + (1 - SMOOTHING) * strengthOf(newest, band);
      strengths[band] = strength;
      const share = (20 * Math.log10(strength) - QUIETEST_DB) / (LOUDEST_DB - QUIETEST_DB);
      spectrum[band] = 255 * Math.min(1, Math.max(0, share));
    }
  }

  /** The raw level: silence 0, a spoken word in a quiet room about 0.05 to 0.15. */
  function micRms(): number {
    const samples = heard?.latest();
    return samples ? loudness(samples) : 0;
  }

  return {
    /** For each take anew: the last sound of the one before would be its first. */
    attach(stream: MediaStream): void {
      detach();
      try {
        heard = listen(stream);
      } catch (failure) {
        console.warn('no levels of the voice:', String(failure));
      }
    },
    detach,
    micRms,
    /** The level as it is shown, 0 to 1. */
    lstLevel: () => Math.min(1, (3.4 * micRms()) ** 0.72),
    /** The same buffer at every call; none before there is any sound. */
    spectrum(): Uint8Array | null {
      const samples = heard?.latest();
      if (!samples) return null;
      if (samples !== measured) measure(samples);
      return spectrum;
    },
  };
}
