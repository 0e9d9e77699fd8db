/*
 * Pins the rounding, cut-off and masking rules of the settings pages' short texts.
 */
import { expect, it } from 'vitest';
import { formatBalance, formatUptime, maskApiKey, maskPhone } from './display-texts.ts';

it.each([
  [0, '0.00'],
  [0.001, '0.01'],
  [1.1, '1.10'],
  [0.07, '0.07'],
  [1.234, '1.24'],
  [-0.004, '0.00'],
  [-2.567, '-2.56'],
])('shows a balance of %d as %s', (amount, text) => expect(formatBalance(amount)).toBe(text));

it.each([
  [0, '0s'],
  [59_999, '59s'],
  [61_000, '1m 1s'],
  [3_725_000, '1h 2m'],
  [90_061_000, '25h 1m'],
])('shows an uptime of %d ms as %s', (ms, text) => expect(formatUptime(ms)).toBe(text));

it('never shows a whole key, and hides the middle of a mobile number', () => {
  // Four characters at each end would reveal all of an eight-character key.
  expect([undefined, '', '12345678', '123456789'].map(maskApiKey)).toEqual(['-', '-', '****', '1234****6789']);
  expect(['13800138000', '+86 13800138000', '555-0100'].map(maskPhone)).toEqual([
    '138****8000',
    '+86 138****8000',
    '555-0100',
  ]);
});
