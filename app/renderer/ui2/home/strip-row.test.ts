import { expect, it } from 'vitest';
import { chosenTarget, glideStep, rubber, snap } from './strip-row';

/** Ten values, each 100 px wide, of which a good four can be seen. */
const row = {
  box: 440,
  width: 1052,
  items: Array.from({ length: 10 }, (_, index) => ({ left: 26 + index * 100, width: 100 })),
};
const short = { ...row, box: 1200 };

it.each([
  ['the first one', 0, 0],
  ['one in sight stays where it is', 2, 0],
  ['one at the edge lets the next be seen whole', 4, -200],
  ['the last one', 9, -700],
])('rests for the chosen value: %s', (_case, chosen, offset) => {
  expect(chosenTarget(row, chosen, 0)).toBe(offset);
});

it('keeps one value in sight before the chosen one on the way back', () => {
  expect(chosenTarget(row, 3, -600)).toBe(-200);
});

it('comes to rest with a whole value at its left, and never past an end', () => {
  expect([40, -40, -60, -900].map((offset) => snap(row, offset))).toEqual([0, 0, -100, -600]);
  expect(snap(short, -300)).toBe(0);
});

it('stretches past an end', () => {
  expect([100, -100, -712].map((offset) => rubber(row, offset))).toEqual([30, -100, -642]);
});

it('glides equally far in the same time at any rate of frames', () => {
  const after = (frames: number) => {
    let offset = 0;
    for (let frame = 0; frame < frames; frame++) offset = glideStep(offset, 300, 100 / frames);
    return offset;
  };
  expect(after(24)).toBeCloseTo(after(6), 5);
});
