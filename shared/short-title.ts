const MAX_TITLE_CHARACTERS = 30;

/** The beginning of a first prompt, as the title of its session. */
export function shortTitle(words: string): string {
  // Counted in code points, so that the cut never splits an emoji.
  const characters = [...words];
  return characters.length > MAX_TITLE_CHARACTERS ? `${characters.slice(0, MAX_TITLE_CHARACTERS).join('')}...` : words;
}
