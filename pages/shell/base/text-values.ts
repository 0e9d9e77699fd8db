/* For values that come from outside the page, such as parsed JSON. */

const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/**
 * Shows the marks that change the order in which a text is read. With them, a command could look like another one to the
 * user who has to allow it.
 */
export function withVisibleMarks(text: string): string {
  return text.replace(DIRECTION_MARKS, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

const GAP = /[\s\p{Cc}\p{Default_Ignorable_Code_Point}\u2800\ufff9-\ufffc]{3,}/gu;

/** Closes gaps of blank and invisible characters, because what follows a long one would be out of sight. */
export function withoutGaps(text: string): string {
  return text.replace(GAP, (gap) => (gap.includes('\n') ? '\n' : ' '));
}

export function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** The texts of a list, in order. What is no list has none. */
export function textList(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
}
