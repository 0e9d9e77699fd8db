/** A Markdown text in three pieces, which together are the whole text. */
export interface SkillFrontMatter {
  /** The line "---" with its line end, and the byte order mark that some editors put in front. */
  opening: string;
  block: string;
  /** Everything from the line break before the closing "---". */
  rest: string;
  /** Everything after the closing line. */
  body: string;
}

const FRONT_MATTER = /^(\uFEFF?---\r?\n)([\s\S]*?)(\r?\n---(?:\r?\n|$))/;

/** Null unless the text begins with a closed front-matter block. */
export function splitFrontMatter(text: string): SkillFrontMatter | null {
  const match = FRONT_MATTER.exec(text);
  if (!match) return null;
  const [whole, opening = '', block = ''] = match;
  return { opening, block, rest: text.slice(opening.length + block.length), body: text.slice(whole.length) };
}

/** The value on the first line that has this key, with its quotes. */
export function rawValueOf(block: string, key: string): string | undefined {
  return new RegExp(`^${key}[ \\t]*:(.*)$`, 'm').exec(block)?.[1]?.trim();
}

export function isQuoted(value: string, quote: '"' | "'"): boolean {
  return value.length >= 2 && value.startsWith(quote) && value.endsWith(quote);
}
