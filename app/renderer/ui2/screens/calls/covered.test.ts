/*
 * Checks how many of the page's own pixels the subtitles hide, for windows placed around their
 * strip.
 */
import { expect, it } from 'vitest';
import { coveredBySubtitles } from './covered';

/**
 * The middle is 2400, so the strip spans 1960 to 2840 and begins at 867.
 */
const screen = { left: 1600, right: 3200, bottom: 1000 };

it.each([
  ['above them', { left: 1700, right: 2900, bottom: 860, zoom: 1 }, 0],
  ['with its lower end under them', { left: 1700, right: 2900, bottom: 940, zoom: 1 }, 73],
  ['as large as its screen, and zoomed out', { left: 1600, right: 3200, bottom: 1000, zoom: 0.95 }, 140],
  ['beside them', { left: 1600, right: 1960, bottom: 1000, zoom: 1 }, 0],
])('knows what the subtitles cover of a window %s', (_, place, covered) => {
  expect(coveredBySubtitles({ ...place, screen })).toBe(covered);
});
