/** In characters, on each side of the change. */
const SURROUNDINGS = [8, 3, 1];
/** The only references that the browser writes. */
const REFERENCES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&nbsp;': '\xA0' };
const LONGEST_REFERENCE = 6;
/** The browser drops a line break directly after these tags. */
const START_OF_LISTING = /<(?:pre|listing|textarea)\b[^<>]*>$/i;

/**
 * Makes in a file's text the change between two states of what the browser has made of it, so that the rest stays as its
 * author has written it. The place is found by its own text, which may stand in the file more often or less often than in
 * the browser's form. So these are guesses, the best first, and the caller has to check them.
 */
export function* textsWithChange(text: string, before: string, after: string): Generator<string> {
  if (before === after) yield text;
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  start -= /(?:&\w*)?$/.exec(before.slice(Math.max(0, start - LONGEST_REFERENCE), start))?.[0].length ?? 0;
  let rest = 0;
  while (rest < shorter - start && before.at(-1 - rest) === after.at(-1 - rest)) rest += 1;
  if (/&\w*$/.test(before.slice(start, before.length - rest))) rest -= before.slice(-rest).indexOf(';') + 1;
  const end = before.length - rest;

  /** The text between two tags, or one tag. */
  const whole = [before.slice(0, start).search(/[<>][^<>]*$/), end + before.slice(end).search(/[<>]/) + 1] as const;
  for (const place of [whole, ...SURROUNDINGS.map((size) => [start - size, end + size] as const)]) {
    const [from, to] = [Math.max(0, place[0]), Math.min(before.length, place[1])];
    const old = new RegExp(
      `(${patternOf(before, from, start)})${patternOf(before, start, end)}(${patternOf(before, end, to)})`,
      'gi',
    );
    const [inText, inBefore] = [[...text.matchAll(old)], [...before.matchAll(old)]];
    const at = inBefore.findIndex(({ index, 0: found }) => index <= start && index + found.length >= end);
    if (at < 0) continue;
    // Comments before the document's root are only in the text, and shift the count from its start.
    for (const found of new Set([inText[at], inText.at(at - inBefore.length)])) {
      if (!found) continue;
      const [head, tail] = [text.slice(0, found.index), text.slice(found.index + found[0].length)];
      const lengthened = after.length - before.length;
      yield head + found[1] + after.slice(start, lengthened + end) + found[2] + tail;
      // An attribute without quotes cannot take every change.
      yield head + after.slice(from, lengthened + to) + tail;
    }
  }
}

/** Matches a part of the browser's form in all the ways in which an author may have written it. */
function patternOf(html: string, from: number, to: number): string {
  let isTag = from > 0 && html.lastIndexOf('<', from - 1) > html.lastIndexOf('>', from - 1);
  let pattern = '';
  let end = from;
  for (const part of html.slice(from, to).match(/&\w+;|=""|\s+|./gsu) ?? []) {
    end += part.length;
    if (part === '<') isTag = true;
    pattern += (isTag && tagPatternOf(part)) || textPatternOf(part);
    if (part !== '>') continue;
    isTag = false;
    if (START_OF_LISTING.test(html.slice(html.lastIndexOf('<', end), end))) pattern += '(?:\\r?\\n)?';
  }
  return pattern;
}

/** A tag may be spread over several lines, and have its attributes in other quotes or none. */
function tagPatternOf(part: string): string | undefined {
  if (/^\s/.test(part)) return '\\s+';
  const patterns: Record<string, string> = {
    '=""': `(?:\\s*=\\s*(?:""|''))?`,
    '=': '\\s*=\\s*',
    '"': `["']?`,
    '>': '\\s*/?>',
  };
  return patterns[part];
}

/** The browser has turned line breaks into "\n", and character references such as "&copy;" and "&#39;" into characters. */
function textPatternOf(part: string): string {
  const character = REFERENCES[part] ?? part;
  const pattern = character.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll('\n', '\\r?\\n');
  return /^[\w\s<>]/.test(part) ? pattern : `(?:${pattern}|&#?\\w+;?)`;
}
