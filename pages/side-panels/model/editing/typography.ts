/* Turns an element's computed style into the values of the edit panel, and those back into style values. */
import { EDIT_LIMITS, type EditStyle } from '@velmor/shared/page-editing';

export interface Choice {
  label: string;
  value: string;
}

/**
 * The first entry also stands in for a family that is empty or too long.
 */
const editFontFamilies = [
  { label: 'PingFang SC', value: '"PingFang SC", system-ui, sans-serif' },
  { label: 'Inter', value: 'Inter, system-ui, sans-serif' },
  { label: 'Arial', value: 'Arial, Helvetica, sans-serif' },
  { label: 'Georgia', value: 'Georgia, serif' },
  { label: 'Times', value: '"Times New Roman", Times, serif' },
  { label: 'Monospace', value: 'SFMono-Regular, Consolas, monospace' },
] as const;

export const editFontWeights: readonly Choice[] = [
  { label: 'Light', value: '300' },
  { label: 'Regular', value: '400' },
  { label: 'Medium', value: '500' },
  { label: 'Semibold', value: '600' },
  { label: 'Bold', value: '700' },
  { label: 'Extrabold', value: '800' },
];

const FONT_SIZES_PX = [8, 10, 12, 14, 16, 18, 20, 24, 28, 32, 40, 48, 64, 72, 96];
const SPACING_PX = { least: -20, most: 40 };
const MAX_LINE_RATIO = 4;

export interface Typography {
  family: string;
  /** "" when it is none of the offered weights. */
  weight: string;
  size: number;
  lineHeightPx: number;
  spacingPercent: number;
}

export function typographyOf(style: EditStyle): Typography {
  // Parsed before the rest, because the spacing percentage and the line height fallback are worked
  // out from this limited size.
  const size = within(parsePxValue(style.fontSize, 16), 8, 96);
  const family = style.fontFamily.trim();
  const spacing = within(parsePxValue(style.letterSpacing, 0), SPACING_PX.least, SPACING_PX.most);
  return {
    family: family !== '' && family.length <= EDIT_LIMITS.fontFamily ? family : editFontFamilies[0].value,
    weight: editFontWeights.find(({ value }) => value === style.fontWeight)?.value ?? '',
    size,
    lineHeightPx: parsePxValue(style.lineHeight, Math.round(size * lineRatioOf(style.lineHeight, size))),
    spacingPercent: Math.round((spacing / size) * 100),
  };
}

/** The element's own family comes first when it is none of ours. */
export function familyChoices(family: string): readonly Choice[] {
  // Compares the whole list of families, so another fallback after the same first name counts as
  // foreign.
  if (editFontFamilies.some(({ value }) => value === family)) return editFontFamilies;
  return [{ label: fontFamilyLabel(family), value: family }, ...editFontFamilies];
}

export function sizeChoices(size: number): Choice[] {
  // The set keeps a listed size from appearing twice; 17 lands between 16 and 18.
  const sizes = [...new Set([...FONT_SIZES_PX, size])].sort((one, other) => one - other);
  return sizes.map((each) => ({ label: String(each), value: String(each) }));
}

export function lineHeightLimits(size: number): { min: number; max: number } {
  return { min: 1, max: MAX_LINE_RATIO * size };
}

export function spacingLimits(size: number): { min: number; max: number } {
  // Rounded inwards so that a limit never exceeds the pixel range: at size 96 the result is -20 to
  // 41 percent.
  return { min: Math.ceil((SPACING_PX.least / size) * 100), max: Math.floor((SPACING_PX.most / size) * 100) };
}

export function lineHeightValue(entered: number, { size, lineHeightPx }: Typography): string {
  const { min, max } = lineHeightLimits(size);
  // 0 and NaN, as from an emptied field, keep the present height.
  return `${within(entered || lineHeightPx, min, max)}px`;
}

export function letterSpacingValue(percent: number, { size }: Typography): string {
  // The inverse of `spacingPercent`, but with two decimals: 13 percent of 16 gives 2.08px.
  return `${within((percent / 100) * size, SPACING_PX.least, SPACING_PX.most).toFixed(2)}px`;
}

/** Formatted as "#rrggbb", without the alpha part. */
export function hexColourOf(colour: string, fallback: string): string {
  if (/^#[\da-f]{6}$/i.test(colour)) return colour.toLowerCase();
  // Takes whole numbers separated by commas. Names and other notations end in the fallback.
  const parts = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*[,)]/i.exec(colour)?.slice(1);
  if (!parts) return fallback;
  // Channels above 255 are capped, and padding keeps two digits each: 9 becomes 09.
  return `#${parts.map((part) => Math.min(Number(part), 255).toString(16).padStart(2, '0')).join('')}`;
}

function lineRatioOf(lineHeight: string, size: number): number {
  // `Number('')` is 0, which would pass for a real ratio.
  const plain = lineHeight.trim() === '' ? Number.NaN : Number(lineHeight);
  // `normal` counts as 1.2 times the size: 19px at 16, a ratio of 1.19.
  const ofPixels = Math.round((parsePxValue(lineHeight, Math.round(1.2 * size)) / size) * 100) / 100;
  return within(Number.isFinite(plain) ? plain : ofPixels, 0.5, MAX_LINE_RATIO);
}

function fontFamilyLabel(family: string): string {
  // The first family without its quotes; `"Roboto Flex", serif` gives Roboto Flex.
  return family.split(',')[0]?.replace(/["']/g, '').trim() || 'Inter';
}

function parsePxValue(text: string, fallback: number): number {
  // Rounds to whole pixels, so 15.6px becomes 16. Other units and keywords give the fallback.
  return /^-?\d*\.?\d+px$/i.test(text.trim()) ? Math.round(Number.parseFloat(text)) : fallback;
}

function within(number: number, least: number, most: number): number {
  // NaN passes through unchanged, so callers have to replace it first.
  return Math.max(least, Math.min(number, most));
}
