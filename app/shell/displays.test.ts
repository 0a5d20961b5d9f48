import { describe, expect, it } from 'vitest';
import type { Display } from './contract';
import { matchingDisplay, nearestDisplay, pixelsToPoints } from './displays';

const display = (id: string, x: number, width: number, height: number, scale = 1): Display => {
  const bounds = { x, y: 0, width, height };
  return { id, bounds, workArea: bounds, scale };
};
/** The right one has 2880 pixels across, and keeps its corner in both measures. */
const both = [display('left', 0, 1920, 1080), display('right', 1920, 1440, 900, 2)];

describe('displays', () => {
  it('finds the nearest to a point, on it or off', () => {
    expect(nearestDisplay(both, { x: 1919, y: 5 }).id).toBe('left');
    expect(nearestDisplay(both, { x: 1920, y: 5 }).id).toBe('right');
    expect(nearestDisplay(both, { x: 3000, y: 1075 }).id).toBe('right');
  });

  it('finds the one that holds most of a window', () => {
    expect(matchingDisplay(both, { x: 1700, y: 100, width: 800, height: 100 }).id).toBe('right');
    expect(matchingDisplay(both, { x: 5000, y: 0, width: 10, height: 10 }).id).toBe('right');
  });

  it('tells where a pixel lies in points', () => {
    expect(pixelsToPoints(both, { x: 100, y: 50 })).toEqual({ x: 100, y: 50 });
    expect(pixelsToPoints(both, { x: 1920 + 2000, y: 1001 })).toEqual({ x: 1920 + 1000, y: 500 });
  });
});
