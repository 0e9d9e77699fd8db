/*
 * Checks placeMenu in a window of 1000 by 600 with a menu 192 wide, at the default gap of 6 and
 * margin of 8.
 */
import { expect, test } from 'vitest';
import { placeMenu } from './menu-placement.ts';

// In the fourth row, below would be 530, past the lowest top of 600 - 8 - 150 = 442, so the menu
// goes to 500 - 6 - 150 = 344.
test.each([
  ['below the anchor', { top: 100, bottom: 124, right: 300 }, 150, { top: 130, left: 108 }],
  ['inside the right edge', { top: 100, bottom: 124, right: 995 }, 150, { top: 130, left: 800 }],
  ['inside the left edge', { top: 100, bottom: 124, right: 60 }, 150, { top: 130, left: 8 }],
  ['above when it does not fit below', { top: 500, bottom: 524, right: 300 }, 150, { top: 344, left: 108 }],
  ['at the bottom when it fits on neither side', { top: 300, bottom: 324, right: 300 }, 400, { top: 192, left: 108 }],
  ['at the top when it is higher than the window', { top: 300, bottom: 324, right: 300 }, 700, { top: 8, left: 108 }],
])('a menu is placed %s', (_, anchor, height, place) => {
  expect(placeMenu(anchor, { width: 192, height }, { viewport: { width: 1000, height: 600 } })).toEqual(place);
});
