/** Keeps the beginning and the end of a text that is too long: a command says at its end how it went. */
export function cutMiddle(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const gap = '\n\n[… too long: the middle is left out …]\n\n';
  const half = Math.max(1, Math.floor((maxBytes - Buffer.byteLength(gap)) / 2));
  const bytes = Buffer.from(text);
  // A character that was cut in two decodes as the replacement character.
  const head = bytes.toString('utf8', 0, half).replace(/\uFFFD$/, '');
  const tail = bytes.toString('utf8', bytes.length - half).replace(/^\uFFFD{1,3}/, '');
  return head + gap + tail;
}

export function cutEnd(text: string, maxCharacters: number): string {
  if (text.length <= maxCharacters) return text;
  // Providers refuse a request that holds half a surrogate pair.
  return `${text.slice(0, maxCharacters).replace(/[\uD800-\uDBFF]$/, '')}…`;
}

/** The beginning of a text, without a character that the limit would cut in two. */
export function firstBytes(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  return new TextDecoder().decode(Buffer.from(text.slice(0, maxBytes)).subarray(0, maxBytes), { stream: true });
}
