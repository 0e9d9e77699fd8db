/* Superscripts, subscripts and strikethrough as characters, for libraries that pass on only the text: 3×10⁶ is not 3×106. */
const PLAIN = '0123456789+-−=() ni';
const RAISED = [...'⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ ⁿⁱ'];
const LOWERED = [...'₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ '];
const STRIKE = '\u0336';
/** Fonts with Chinese characters lack the strike. An entity is one character. */
const STRIKEABLE = /&\w+;|[ -\u024f€]/gu;

/** How a part of a text differs from the rest of it. */
export interface RunLook {
  position?: 'above' | 'below' | undefined;
  struckOut?: boolean;
}

/** A superscript that has no such characters, as in "1st", stays as it is. */
export function withSigns(text: string, { position, struckOut }: RunLook): string {
  const signs = position === 'above' ? RAISED : LOWERED;
  const placed = Array.from(text, (character) => signs[PLAIN.indexOf(character)]);
  const shown = position && placed.every((sign) => sign !== undefined) ? placed.join('') : text;
  return struckOut ? shown.replace(STRIKEABLE, `$&${STRIKE}`) : shown;
}
