import { expect, it } from 'vitest';
import { createSpring } from './spring';

/** The widths at these times, on the way from 0 to 100. */
function widthsAt(...times: number[]) {
  const spring = createSpring({ width: 0, height: 0, corner: 0 });
  spring.aim({ width: 100, height: 100, corner: 100 });
  return times.map((time) => {
    spring.step(time);
    return spring.at.width;
  });
}

it('is where the clock says, however many frames it got', () => {
  const often = widthsAt(...Array.from({ length: 20 }, (_, index) => (index + 1) * 8));
  expect(often.at(-1)).toBeCloseTo(widthsAt(160)[0] ?? 0, 6);
  expect(often.at(-1)).toBeGreaterThan(90);
});

it('arrives exactly and never goes past its end', () => {
  const widths = widthsAt(...Array.from({ length: 60 }, (_, index) => index * 16));
  expect(Math.max(...widths)).toBe(100);
  expect(widths.at(-1)).toBe(100);
});
