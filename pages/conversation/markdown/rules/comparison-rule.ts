import type { MarkdownIt, StateCore } from 'markdown-it';

/** Unlike the quoted "> 28" and ">1. First". A quotation is rare behind the sign of a list, as in "- > 90%：优秀". */
const COMPARISON = /^\s*(?:(?:[-*+]|\d+[.)])\s+)*(?:>|(?<=\S\s+)> )(?:=|[¥￥$€]?\d)(?!\d*[.)]\s)/;

/** The standard takes the sign of "- >28：肥胖" and ">=90：优秀" for a quotation, and does not show it. */
export function comparisons(parser: MarkdownIt): void {
  parser.core.ruler.after('block', 'comparison', showSigns);
}

function showSigns({ src, tokens }: StateCore): void {
  if (!tokens.some(({ type }) => type === 'blockquote_open')) return;
  const lines = src.split('\n');
  for (const [index, token] of tokens.entries()) {
    const [first = 0] = token.map ?? [];
    if (token.type !== 'blockquote_open' || !COMPARISON.test(lines[first] ?? '')) continue;
    const [text, , end] = tokens.slice(index + 2, index + 5);
    // Anything else than a single paragraph is a quotation.
    if (text?.type !== 'inline' || end?.type !== 'blockquote_close') continue;
    token.hidden = end.hidden = true;
    const signOf = (line: number) => (line === 0 ? /> ?/ : /(?<=^\s*)> ?/).exec(lines[first + line] ?? '')?.[0] ?? '';
    text.content = text.content
      .split('\n')
      .map((line, number) => signOf(number) + line)
      .join('\n');
  }
}
