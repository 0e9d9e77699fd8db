/*
 * Checks both directions of the conversion: computed styles into the numbers and choices of the
 * edit panel, and entered numbers back into style text. The cases sit at the limits and fallbacks.
 */
import { type EditStyle, editStyleOf } from '@velmor/shared/page-editing';
import { expect, test } from 'vitest';
import { familyChoices, hexColourOf, letterSpacingValue, lineHeightValue, typographyOf } from './typography.ts';

/**
 * A style of `normal` values takes the fallbacks, such as size 16.
 */
const shownFor = (style: Partial<EditStyle>) => typographyOf({ ...editStyleOf(() => 'normal'), ...style });

// 1.6px is rounded to 2px, and 2 / 16 gives 12.5, shown as 13 percent.
test.each([
  [{}, { size: 16, lineHeightPx: 19, spacingPercent: 0, weight: '' }],
  [
    { fontSize: '15.6px', lineHeight: '1.5', letterSpacing: '1.6px' },
    { size: 16, lineHeightPx: 24, spacingPercent: 13 },
  ],
  [
    { fontSize: '120px', lineHeight: '30px', fontWeight: '700' },
    { size: 96, lineHeightPx: 30, weight: '700' },
  ],
  [
    { fontFamily: 'a'.repeat(201), fontWeight: '900' },
    { family: '"PingFang SC", system-ui, sans-serif', weight: '' },
  ],
])('the style %j is shown as %j', (style, shown) => {
  expect(shownFor(style)).toMatchObject(shown);
});

test('entered numbers become values that the host accepts', () => {
  const shown = shownFor({});
  // At size 16, 500 percent would be 80px and is cut to 40.
  expect([10, 500, -500].map((percent) => letterSpacingValue(percent, shown))).toEqual([
    '1.60px',
    '40.00px',
    '-20.00px',
  ]);
  // 0 keeps the present 19px; 64 is four times the size.
  expect([0, 30, 500, -3].map((pixels) => lineHeightValue(pixels, shown))).toEqual(['19px', '30px', '64px', '1px']);
});

test('a foreign family and any notation of a colour can be shown', () => {
  expect(familyChoices('"Roboto Flex", serif')[0]).toEqual({ label: 'Roboto Flex', value: '"Roboto Flex", serif' });
  const colours = ['#AABBCC', 'rgba(300, 0, 9, 0.5)', 'red'].map((colour) => hexColourOf(colour, '#111111'));
  expect(colours).toEqual(['#aabbcc', '#ff0009', '#111111']);
});
