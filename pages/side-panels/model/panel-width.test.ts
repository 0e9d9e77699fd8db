/*
 * Checks that a dragged width is rounded and limited, and that the minimum wins in a narrow
 * window.
 */
import { expect, test } from 'vitest';
import { clampSidePanelWidth } from './panel-width.ts';

test.each([
  [900, 1000, 600],
  [900, 2000, 800],
  [400, 500, 280],
  [100, 1000, 280],
  [333.6, 1000, 334],
])('a panel dragged to %d in a window of %d is %d wide', (dragged, windowWidth, width) => {
  expect(clampSidePanelWidth(dragged, windowWidth)).toBe(width);
});
