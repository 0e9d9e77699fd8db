/**
 * Returns undefined for a text that is no JSON. The parser's message is dropped, because it quotes the text with its
 * secrets.
 */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
