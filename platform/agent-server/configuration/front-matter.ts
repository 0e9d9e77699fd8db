const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n(.*?)(?<=\n)---[ \t]*(?:\r?\n|$)/s;

/** The block between the two lines "---" at the top of a Markdown file ("" when there is none), and the rest. */
export function splitFrontMatter(text: string): { block: string; body: string } {
  const found = FRONT_MATTER.exec(text);
  return { block: found?.[1] ?? '', body: text.slice(found?.[0].length ?? 0).trim() };
}

/**
 * One text of a block, read by lines and not as YAML: many a description holds a colon that YAML would refuse, and the
 * host accepts those. A text that goes on in indented lines is joined.
 */
export function frontMatterText(block: string, key: string): string | undefined {
  const lines = block.split(/\r?\n/);
  const opening = new RegExp(`^${key}[ \\t]*:`);
  const start = lines.findIndex((line) => opening.test(line));
  if (start < 0) return undefined;
  const end = lines.findIndex((line, index) => index > start && /^\S/.test(line));
  const text = lines
    .slice(start, end < 0 ? undefined : end)
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ')
    .replace(opening, '')
    .replace(/^\s*[>|][+-]?(?: |$)/, '');
  return unquoted(text.trim()) || undefined;
}

function unquoted(text: string): string {
  if (/^'.*'$/s.test(text)) return text.slice(1, -1).replaceAll("''", "'");
  if (!/^".*"$/s.test(text)) return text;
  try {
    return String(JSON.parse(text));
  } catch {
    return text.slice(1, -1);
  }
}
