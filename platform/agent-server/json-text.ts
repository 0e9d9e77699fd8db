/** Undefined for a text that is no JSON. The parser's own words are dropped: they quote the text, secrets and all. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
