import { expect, it } from 'vitest';
import { createVoiceMeter } from './voice-meter';

/** As many samples as a microphone hands over at once, of a tone that swings so often in 256 of them. */
const tone = (swings: number, height: number) =>
  Float32Array.from({ length: 480 }, (_, at) => height * Math.sin((2 * Math.PI * swings * at) / 256));

it('shows a tone in its own band, and lets it fade when it ends', () => {
  let samples: Float32Array | null = null;
  const meter = createVoiceMeter(() => ({ latest: () => samples, close: () => {} }));
  meter.attach({} as MediaStream);
  expect([meter.spectrum(), meter.micRms()]).toEqual([null, 0]);

  for (let time = 0; time < 20; time++) {
    samples = tone(20, 0.2);
    meter.spectrum();
  }
  expect(meter.micRms()).toBeCloseTo(0.2 / Math.SQRT2, 2);
  const loud = [...(meter.spectrum() ?? [])];
  expect(loud.indexOf(Math.max(...loud))).toBe(20);
  // -27.5 dB, the height of its line.
  expect(loud[20]).toBe(255);
  expect(loud[40]).toBe(0);

  samples = tone(20, 0);
  const after = meter.spectrum()?.[20] ?? 0;
  samples = tone(20, 0);
  expect(meter.spectrum()?.[20]).toBeLessThan(after);
  expect(meter.micRms()).toBe(0);
});
