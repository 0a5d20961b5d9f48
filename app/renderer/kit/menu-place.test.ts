import { expect, it } from 'vitest';
import { placeMenu } from './menu-place';

const ROOM = { width: 800, height: 600 };
const button = (right: number, top: number) => ({ right, top, bottom: top + 30 });

it.each([
  ['under its button', button(500, 100), 200, { left: 300, top: 136 }],
  ['inside the right edge', button(798, 100), 200, { left: 590, top: 136 }],
  ['inside the left edge', button(120, 100), 200, { left: 10, top: 136 }],
  ['over a button that stands low', button(500, 500), 200, { left: 300, top: 294 }],
  ['at the top when it is too high for both', button(500, 300), 400, { left: 300, top: 10 }],
])('places a menu %s', (_case, from, height, place) => {
  expect(placeMenu(from, { width: 200, height }, ROOM, 10)).toEqual(place);
});
