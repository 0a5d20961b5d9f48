import { expect, it } from 'vitest';
import { placePanel } from './select-place';

const at = (left: number, top: number, width: number) => ({ left, top, width, bottom: top + 30 });

it.each([
  ['a narrow button low enough', at(100, 100, 80), false, { left: 100, width: 190, top: 136, listHeight: 248 }],
  ['a filter box takes its room', at(100, 100, 240), true, { left: 100, width: 240, top: 136, listHeight: 214 }],
  ['the right edge', at(780, 100, 100), false, { left: 700, width: 190, top: 136, listHeight: 248 }],
  [
    'near the bottom it stands on the button',
    at(0, 520, 190),
    false,
    { left: 10, width: 190, bottom: 186, listHeight: 248 },
  ],
])('places the list: %s', (_case, button, hasFilter, place) => {
  expect(placePanel(button, 900, 700, hasFilter)).toEqual(place);
});

it('stays below when there is even less room above', () => {
  expect(placePanel(at(10, 60, 190), 900, 240, false)).toEqual({ left: 10, width: 190, top: 96, listHeight: 128 });
});
