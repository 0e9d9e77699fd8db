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
  const { found } = splitLines(block, key);
  if (found.length === 0) return undefined;
  const text = found
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ')
    .replace(openingOf(key), '')
    .replace(/^\s*[>|][+-]?(?: |$)/, '');
  return unquoted(text.trim()) || undefined;
}

/** The block without this key's lines. */
export function withoutFrontMatterKey(block: string, key: string): string {
  return splitLines(block, key).others.join('\n');
}

/** The lines of one key, which end where the next one begins, and the others. */
function splitLines(block: string, key: string): { found: string[]; others: string[] } {
  const lines = block.split(/\r?\n/);
  const start = lines.findIndex((line) => openingOf(key).test(line));
  if (start < 0) return { found: [], others: lines };
  const next = lines.findIndex((line, index) => index > start && /^\S/.test(line));
  const end = next < 0 ? lines.length : next;
  return { found: lines.slice(start, end), others: [...lines.slice(0, start), ...lines.slice(end)] };
}

function openingOf(key: string): RegExp {
  return new RegExp(`^${key}[ \\t]*:`);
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
