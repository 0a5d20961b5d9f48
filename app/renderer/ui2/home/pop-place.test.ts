import { expect, it } from 'vitest';
import { placeBeside, placeNear } from './pop-place';

const room = { left: 8, top: 8, right: 992, bottom: 792 };
const at = (top: number, left = 400) => ({ left, top, right: left + 100, bottom: top + 50 });
const size = { width: 300, height: 400 };

it.each([
  ['below', at(100), { left: 300, top: 158 }],
  ['above, where there is no room below', at(600), { left: 300, top: 192 }],
  ['scrolling on the side with more room', at(350, 950), { left: 692, top: 408, maxHeight: 384 }],
])('puts a list %s', (_case, control, place) => {
  expect(placeNear(control, size, room)).toEqual(place);
});

it('keeps a list beside its control inside the window', () => {
  expect(placeBeside(at(20, 900), size, room)).toEqual({ left: 592, top: 8 });
  expect(placeBeside(at(400, 900), { width: 300, height: 900 }, room)).toEqual({ left: 592, top: 8, maxHeight: 784 });
});
