/*
 * Checks the zoom steps and the zoom keys. Each step test first applies a stored factor to a test
 * window, then gives one command and looks at the returned step, the saved values, the page zoom
 * and the messages sent to the page.
 */
import { expect, test } from 'vitest';
import { TestWindow } from '../testing/test-window.ts';
import { applyStoredZoom, stepZoom, type ZoomCommand, zoomCommandOf } from './window-zoom.ts';

test.for<[stored: number, ZoomCommand, step: number, pageZoom: number, contentFactor: number]>([
  [1, 'in', 1.1, 1.1, 1],
  [1.65, 'in', 1.8, 1.5, 1.2],
  [1.65, 'out', 1.5, 1.5, 1],
  [1.5, 'out', 1.25, 1.25, 1],
  [2.25, 'reset', 1, 1, 1],
  [1.3, 'in', 1.5, 1.5, 1],
  [Number.NaN, 'out', 0.9, 0.9, 1],
])('from the stored zoom %d, "%s" results in %d', ([stored, command, step, pageZoom, contentFactor]) => {
  const window = new TestWindow();
  const persisted: number[] = [];
  applyStoredZoom(window, stored);

  expect(stepZoom(window, command, (value) => persisted.push(value))).toBe(step);

  expect(persisted).toEqual([step]);
  expect(window.page.zoom).toBe(pageZoom);
  const params = { factor: pageZoom, contentFactor: expect.closeTo(contentFactor), effectiveFactor: step };
  // The list holds exactly one message, so applying the stored zoom beforehand sent none.
  expect(window.page.sent).toEqual([{ channel: 'sendToWeb', data: { action: 'window:zoomFactorChanged', params } }]);
});

// The first two rows are the ends of the range, and the third is a reset at 1. Nothing is saved
// either.
test.for<[stored: number, ZoomCommand]>([
  [2.25, 'in'],
  [0.75, 'out'],
  [1, 'reset'],
])('at the zoom %d, "%s" changes nothing and sends no message', ([stored, command]) => {
  const window = new TestWindow();
  const persisted: number[] = [];
  applyStoredZoom(window, stored);
  expect(stepZoom(window, command, (value) => persisted.push(value))).toBe(stored);
  expect([persisted, window.page.sent]).toEqual([[], []]);
});

test('only the zoom keys with the right modifiers are taken from the page', () => {
  const press = (key: string, held: string, platform: NodeJS.Platform) => {
    const modifiers = { control: held.includes('control'), meta: held.includes('meta'), alt: held.includes('alt') };
    return zoomCommandOf({ key, ...modifiers }, platform);
  };
  // Plus and equals, like minus and underscore, share a key on many layouts, so both characters
  // count.
  expect(['+', '=', '-', '_', '0', 'a'].map((key) => press(key, 'control', 'linux'))).toEqual([
    'in',
    'in',
    'out',
    'out',
    'reset',
    undefined,
  ]);
  expect(press('=', '', 'linux')).toBeUndefined();
  expect(press('=', 'control alt', 'linux')).toBeUndefined();
  // Meta counts as a zoom modifier on macOS only, while control works there too.
  expect(press('=', 'meta', 'win32')).toBeUndefined();
  expect(press('=', 'meta', 'darwin')).toBe('in');
  expect(press('=', 'control', 'darwin')).toBe('in');
});
