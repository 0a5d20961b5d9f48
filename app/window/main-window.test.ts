import { describe, expect, it } from 'vitest';
import { sizeFor, windowGround, zoomFor } from './main-window';

describe('the main window', () => {
  it.each([
    { workArea: [1920, 1040], size: [1180, 900] },
    { workArea: [1366, 728], size: [1180, 700] },
    { workArea: [1280, 775], size: [1160, 700] },
    { workArea: [1024, 600], size: [904, 700] },
  ])('opens at $size on a work area of $workArea', ({ workArea: [width = 0, height = 0], size }) => {
    expect(Object.values(sizeFor({ width, height }))).toEqual(size);
  });

  it('zooms out so that a short window still holds the page', () => {
    expect([900, 700, 620].map(zoomFor)).toEqual([1, 0.875, 0.8]);
  });

  it('is light only under the light theme', () => {
    expect(['light', 'dark', 'system', undefined].map(windowGround)).toEqual([
      '#fafaf7',
      '#0c0c0e',
      '#0c0c0e',
      '#0c0c0e',
    ]);
  });
});
