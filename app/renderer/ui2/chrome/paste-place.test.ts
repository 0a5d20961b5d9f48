import { expect, it } from 'vitest';
import { placePicker } from './paste-place';

const frame = { width: 1160, height: 840 };

it.each([
  [
    'over a control at the bottom',
    { centre: 1000, top: 770, bottom: 820 },
    frame,
    { left: 754, top: 560, isAbove: true },
  ],
  [
    'under one that is near the title bar',
    { centre: 400, top: 80, bottom: 110 },
    frame,
    { left: 204, top: 120, isAbove: false },
  ],
  [
    'at the left edge of a narrow window',
    { centre: 60, top: 500, bottom: 540 },
    { width: 400, height: 840 },
    { left: 14, top: 290, isAbove: true },
  ],
])('places the picker %s', (_, anchor, size, place) => {
  expect(placePicker(anchor, size, 200)).toEqual(place);
});
