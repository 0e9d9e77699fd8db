/* Repairs the end of a text after the block structure is known, so that code and finished paragraphs stay untouched. */
import type { MarkdownIt, StateCore, Token } from 'markdown-it';
import { beginsMarkup, canClose, canOpen } from './emphasis-rules.ts';
import { settingsOf } from './render-settings.ts';

/** The patterns below take more than linear time, and run with every token. */
const MAX_REPAIRED_CHARACTERS = 2000;

/** Escapes, code spans, formulas, pictures and addresses: their characters are no markup. */
const LITERAL =
  /\\\(.*?\\\)|\\\[.*?\\\]|\\[^([]|(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|\$(?!\s)[^$\n]+(?<!\s)\$(?!\d)|!\[[^[\]\n]*\]\([^()\n]*\)|(?<=\]\()[^()\n]*(?=\))|https?:[^\s<>*)]*/gs;
/** An amount of money also begins with a dollar sign, and a name such as "$HOME" is soon shown as it is. */
const UNFINISHED_FORMULA = /\\(?:[([][^\n]{0,300})?$|\$(?:[^\s\d$][^$\n]{0,60})?$/;
/** The sign of a list or of a heading, before the rest of its line. */
const UNFINISHED_SIGN = /(?:^|\n)[-=+~]{1,3}$|\n\d{1,3}[.)]?$/;
const UNFINISHED_LINK = /!?\[(?:[^[\]\n]*|[^[\]]*\](?:\([^[)\n]*)?)$/;
const EMPHASIS_RUN = /\*+|_+|~~+/g;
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
  const { streaming } = settingsOf(env);
  if (streaming && !src.slice(src.trimEnd().length).includes('\n')) undoUnfinishedBlock(tokens);
  const last = tokens.findLast((token) => token.type === 'fence' || token.content !== '');
  if (!last) return;
  if (last.type === 'fence' && last === tokens.at(-1) && isBareOpener(last)) tokens.pop();
  const isGrowing = streaming && !src.endsWith('\n\n');
  if (last.type === 'inline' && isGrowing && src.trimEnd().endsWith(last.content.slice(-1))) {
    last.content = repairParagraph(last.content);
  }
}

/**
 * A "-" below a line of text makes that line a heading, but it may as well be the first item of a list. Until its line
 * is complete, the text stays a paragraph, and the sign is not shown.
 */
function undoUnfinishedBlock(tokens: Token[]): void {
  // "***" may also begin a bold text.
  if (tokens.at(-1)?.type === 'hr') tokens.pop();
  const end = tokens.findLastIndex(({ nesting }) => nesting >= 0) + 1;
  const [open, , close] = tokens.slice(end - 2, end + 1);
  if (open?.type !== 'heading_open' || !close || !/^[-=]$/.test(open.markup)) return;
  const isListItem = tokens[end - 3]?.type === 'list_item_open';
  for (const token of [open, close]) {
    token.type = token.type.replace('heading', 'paragraph');
    Object.assign(token, { tag: 'p', markup: '', hidden: isListItem });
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

/** Closes an open code span and open emphasis, and hides a link or a formula whose end is still on its way. */
function closeInlineMarkup(content: string): string {
  const text = closeCodeSpan(content.replace(UNFINISHED_SIGN, ''));
  const markup = withoutLiterals(text);
  const complete = markup.slice(0, UNFINISHED_FORMULA.exec(markup)?.index);
  const shown = complete.slice(0, UNFINISHED_LINK.exec(complete)?.index);
  // Emphasis marks at the very end may be half of a closer or an opener without text. Either way they are redone below.
  let end = shown.length;
  while (end > 0 && /[\s*_~]/.test(shown.charAt(end - 1))) end -= 1;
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
    const isTimes = run.startsWith('*') && (run.length > 3 || !beginsMarkup(markup, index, run.length));
    // A product within a bold text does not end that.
    if (isTimes && run.length === 1 && closers.startsWith('**')) continue;
    if (closers.startsWith(run) && canClose(before, after)) closers = closers.slice(run.length);
    else if (canOpen(after) && !isTimes) closers = run + closers;
  }
  return closers;
}

/** The same text with a filler in place of its literal parts, so that positions still agree. */
function withoutLiterals(text: string): string {
  return text.replace(LITERAL, (literal) => '.'.repeat(literal.length));
}
