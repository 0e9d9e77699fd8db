/** A string in either kind of quotes (an open one runs to the end), a line comment, or a block comment. */
const STRING_OR_COMMENT = /"[^"\\]*(?:\\.[^"\\]*)*"?|'[^'\\]*(?:\\.[^'\\]*)*'?|\/\/[^\r\n]*|\/\*.*?(?:\*\/|$)/gs;
const STRING_OR_TRAILING_COMMA = /"[^"\\]*(?:\\.[^"\\]*)*"?|,(?=\s*[}\]])/gs;

/** Makes plain JSON of JSON with comments and trailing commas. Host and agent read their configuration files with it. */
export function stripJsonComments(text: string): string {
  return withoutComments(text).replace(STRING_OR_TRAILING_COMMA, (found) => (found === ',' ? '' : found));
}

/** Removes the comments that stand outside of strings, and the byte order mark that some editors put in front. */
export function withoutComments(text: string): string {
  return text.replace(/^\uFEFF/, '').replace(STRING_OR_COMMENT, (found) => (found.startsWith('/') ? '' : found));
}
