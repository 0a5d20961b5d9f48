/*
 * Checks on generated tones that the stretcher shortens a sound but keeps its pitch and loudness,
 * and that cutting the input into parts does not change the result.
 */
import { expect, it } from 'vitest';
import { joinSamples } from '../samples';
import { createStretcher, stretch } from './stretch';

const RATE = 22_050;
const tone = (seconds: number, frequency = 220) =>
  Float32Array.from({ length: seconds * RATE }, (_, at) => Math.sin((2 * Math.PI * frequency * at) / RATE) / 2);

/** By its rising passages through zero. */
function frequencyOf(sound: Float32Array): number {
  let waves = 0;
  for (let at = 1; at < sound.length; at++) if ((sound[at - 1] ?? 0) < 0 && (sound[at] ?? 0) >= 0) waves += 1;
  return (waves * RATE) / sound.length;
}

it.each([1.1, 1.5, 1.85])('makes a sound %f times shorter, at its own pitch and loudness', (speed) => {
  const short = stretch(tone(2), RATE, speed);
  expect(short.length / RATE).toBeCloseTo(2 / speed, 1);
  // The first frame fades in from nothing, so the ends are left out of the measuring.
  const middle = short.slice(2000, -2000);
  expect(frequencyOf(middle)).toBeCloseTo(220, -1);
  // A wave at 220 Hz is about 100 samples long, so 200 of them hold a full peak of 0.5.
  for (let at = 0; at + 200 < middle.length; at += 200) {
    expect(Math.max(...middle.subarray(at, at + 200))).toBeGreaterThan(0.45);
  }
  expect(Math.max(...short)).toBeLessThan(0.51);
});

it('gives the same for a sound that comes in parts', () => {
  const sound = tone(1).map((sample, at) => sample * Math.sin(at / 3000));
  const { push, flush } = createStretcher(RATE, 1.25);
  // A frame of 662 samples may be moved by 265, so the first one waits for 927 and then gives half
  // a frame, 331.
  expect(push(sound.slice(0, 926))).toHaveLength(0);
  const parts = [
    push(sound.slice(926, 927)),
    push(new Float32Array()),
    push(sound.slice(927, 9000)),
    push(sound.slice(9000)),
  ];
  expect(parts[0]).toHaveLength(331);
  expect(joinSamples([...parts, flush()])).toEqual(stretch(sound, RATE, 1.25));
});

it('leaves a sound that is fast enough as it is', () => {
  const sound = tone(0.1);
  expect(stretch(sound, RATE, 1.01)).toBe(sound);
  expect(createStretcher(RATE, 1.5).flush()).toEqual(new Float32Array(331));
});
