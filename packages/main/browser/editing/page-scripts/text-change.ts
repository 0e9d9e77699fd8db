/** In characters, on each side of the change. */
const SURROUNDINGS = [8, 3, 1];

/**
 * Makes in a file's text the change between two states of what the browser has made of it, so that the rest keeps the
 * author's line breaks, indents and quotes. The place is found by its own text, which may stand in the file more often
 * or less often than in the browser's form. So these are guesses, the best first, and the caller has to check them.
 */
export function* textsWithChange(text: string, before: string, after: string): Generator<string> {
  if (before === after) yield text;
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let rest = 0;
  while (rest < shorter - start && before.at(-1 - rest) === after.at(-1 - rest)) rest += 1;
  const end = before.length - rest;

  /** The text between two tags, or one tag. */
  const whole = [before.slice(0, start).search(/[<>][^<>]*$/), end + before.slice(end).search(/[<>]/) + 1] as const;
  const guesses = [
    { place: whole, patternOf },
    ...SURROUNDINGS.map((size) => ({ place: [start - size, end + size] as const, patternOf })),
    // In a text, the search could take very long.
    ...(/^<[^<>]*>$/.test(before.slice(...whole)) ? [{ place: whole, patternOf: tagPatternOf }] : []),
  ];
  for (const guess of guesses) {
    const [from, to] = [Math.max(0, guess.place[0]), Math.min(before.length, guess.place[1])];
    const old = guess.patternOf(before.slice(from, to));
    const place = placesOf(old, text)[placesOf(old, before).findIndex(({ start }) => start === from)];
    if (!place) continue;
    yield text.slice(0, place.start) + after.slice(from, after.length - before.length + to) + text.slice(place.end);
  }
}

/** The browser has turned line breaks into "\n", and character references such as "&copy;" into characters. */
function patternOf(part: string): RegExp {
  const characters = [...part].map((character) => {
    if (character === '\n') return '\\r?\\n';
    return character > '~' ? `(?:${character}|&#?\\w+;)` : character.replace(/[\\^$.*+?()[\]{}|]/, '\\$&');
  });
  return new RegExp(characters.join(''), 'g');
}

/** An author may spread a tag over several lines, and write its attributes with other quotes or none. */
function tagPatternOf(tag: string): RegExp {
  const spaced = patternOf(tag)
    .source.replace(/(?: |\\r\?\\n)+/g, '\\s+')
    .replace(/>$/, '\\s*>');
  return new RegExp(spaced.replaceAll('"', `["']?`), 'g');
}

function placesOf(pattern: RegExp, text: string): { start: number; end: number }[] {
  return [...text.matchAll(pattern)].map(({ index, 0: found }) => ({ start: index, end: index + found.length }));
}
