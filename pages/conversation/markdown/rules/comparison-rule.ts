import type { MarkdownIt, StateCore } from 'markdown-it';

/** Unlike the quoted "> 28" and ">1. First". */
const COMPARISON = /^\s*(?:(?:[-*+]|\d+[.)])\s+)*(>(?:=|[¥￥$€]?\d)(?!\d*[.)]\s))/;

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
    const text = tokens[index + 2];
    const end = tokens[index + 4];
    // Anything else than a single paragraph is a quotation.
    if (text?.type !== 'inline' || end?.type !== 'blockquote_close') continue;
    token.hidden = end.hidden = true;
    text.content = text.content.replaceAll(/^/gm, (_, position: number) => {
      const line = text.content.slice(0, position).split('\n').length - 1;
      return line === 0 || /^\s*>/.test(lines[first + line] ?? '') ? '>' : '';
    });
  }
}
