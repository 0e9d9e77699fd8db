/* Repairs the end of a text after the block structure is known, so that code and finished paragraphs stay untouched. */
import type { MarkdownIt, StateCore, Token } from 'markdown-it';
import { settingsOf } from './render-settings.ts';

/** The patterns below take more than linear time, and run with every token. */
const MAX_REPAIRED_CHARACTERS = 2000;

/** Escapes, code spans and formulas: their characters are no markup. */
const LITERAL = /\\\(.*?\\\)|\\.|(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|\$[^$\n]+\$/gs;
const UNFINISHED_LINK = /!?\[[^[\]\n]*(?:\]\([^[)\n]*)?$/;
const EMPHASIS_RUN = /\*+|_+/g;
const WORD_CHARACTER = /[\p{L}\p{N}]/u;

export function unfinishedText(parser: MarkdownIt): void {
  parser.core.ruler.after('block', 'unfinished_text', repairEnd);
}

/** Whether a fence has no closing line. */
export function isOpenFence({ content, map }: Token): boolean {
  const contentLines = content === '' ? 0 : content.replace(/\n$/, '').split('\n').length;
  return map !== null && map[1] - map[0] === 1 + contentLines;
}

function repairEnd({ tokens, src, env }: StateCore): void {
  const last = tokens.findLast((token) => token.type === 'fence' || token.content !== '');
  if (!last) return;
  if (last.type === 'fence' && last === tokens.at(-1) && isBareOpener(last)) tokens.pop();
  const isGrowing = settingsOf(env).streaming && !src.endsWith('\n\n');
  if (last.type === 'inline' && isGrowing && src.trimEnd().endsWith(last.content.slice(-1))) {
    last.content = repairParagraph(last.content);
  }
}

/** A fence line that nothing follows, which would show as an empty code block. */
function isBareOpener(fence: Token): boolean {
  return fence.info.trim() === '' && fence.content.trim() === '' && isOpenFence(fence);
}

/** Of a very long paragraph only the last line is repaired, and a very long line not at all. */
function repairParagraph(text: string): string {
  const start = text.length > MAX_REPAIRED_CHARACTERS ? text.lastIndexOf('\n') + 1 : 0;
  if (text.length - start > MAX_REPAIRED_CHARACTERS) return text;
  return text.slice(0, start) + closeInlineMarkup(text.slice(start));
}

/** Closes an open code span and open emphasis, and hides a link whose address is still on its way. */
function closeInlineMarkup(content: string): string {
  const text = closeCodeSpan(content);
  const markup = withoutLiterals(text);
  const shown = markup.slice(0, UNFINISHED_LINK.exec(markup)?.index);
  // Emphasis marks at the very end may be half of a closer or an opener without text. Either way they are redone below.
  let end = shown.length;
  while (end > 0 && /[\s*_]/.test(shown.charAt(end - 1))) end -= 1;
  return text.slice(0, end) + emphasisClosers(shown.slice(0, end));
}

function closeCodeSpan(text: string): string {
  const opener = /`+(?=[^\n]*$)/.exec(withoutLiterals(text));
  if (!opener) return text;
  const code = text.slice(opener.index + opener[0].length).replace(/`+$/, '');
  return code.trim() === '' ? text.slice(0, opener.index) : text.slice(0, opener.index) + opener[0] + code + opener[0];
}

function emphasisClosers(markup: string): string {
  let closers = '';
  for (const { 0: run, index } of markup.matchAll(EMPHASIS_RUN)) {
    const [before, after] = [markup[index - 1] ?? ' ', markup[index + run.length] ?? ' '];
    if (run.startsWith('_') && WORD_CHARACTER.test(before) && WORD_CHARACTER.test(after)) continue;
    if (closers.startsWith(run) && /\S/.test(before)) closers = closers.slice(run.length);
    else if (/\S/.test(after)) closers = run + closers;
  }
  return closers;
}

/** The same text with a filler in place of its literal parts, so that positions still agree. */
function withoutLiterals(text: string): string {
  return text.replace(LITERAL, (literal) => '.'.repeat(literal.length));
}
