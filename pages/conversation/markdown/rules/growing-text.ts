/*
 * What a growing text shows of its end. Signs that the next character may complete are not parsed yet. What is then still
 * open is closed by the parser itself, which alone knows what that is.
 */
import type { MarkdownIt, StateCore, StateInline, Token } from 'markdown-it';
import { settingsOf } from './render-settings.ts';

/** Also the sign of a list or heading at the beginning of a line: a "-" would make the line above it a heading. */
const WAITING_SIGNS =
  /(?:(?:^|\n)[ >]*(?:[-=+*]{1,3}|\d{1,3}[.)]?)|(?<![\t *_~`$\\])[\t ]*[*_~`$\\])[\t *_~`$\\]*$|\\\n\s*$/;
/** As much of "(address)" or "[label]" as there is behind the text of a link */
const UNCLOSED_ADDRESS = /^(?:\((?:[^()]|\([^()]*\))*(?:\([^()]*)?|\[[^\]]*)?$/;
/** As much of "<https://a.com>" as there is */
const UNCLOSED_AUTOLINK = /^<(?:[a-z][!-;=?-~]*)?$/i;
/** What is held back for the end of a link or formula. After that it is shown as it is. */
const MAX_LINK_CHARACTERS = 300;
const MAX_FORMULA_CHARACTERS = 60;
/** "$5 now" and "$5，", unlike "$5x" */
const AMOUNT = /^\$\d[\d,.]*[^!-~]/;

export function growingText(parser: MarkdownIt): void {
  parser.core.ruler.before('normalize', 'waiting_signs', (state) => {
    if (settingsOf(state.env).streaming) state.src = state.src.replace(WAITING_SIGNS, '');
  });
  parser.core.ruler.after('block', 'unclosed_text', markUnclosedText);
  parser.core.ruler.at('inline', ({ tokens, env }) => {
    for (const { type, content, children, meta } of tokens) {
      if (type === 'inline') parser.inline.parse(content, parser, { ...env, ...meta }, children ?? []);
    }
  });
  parser.inline.ruler.before('text', 'unclosed_link', unclosedLink);
  parser.inline.ruler.before('backticks', 'unclosed_code', unclosedCode);
  parser.inline.ruler2.after('balance_pairs', 'unclosed_emphasis', closeEmphasis);
}

/** Whether a fence has no closing line. */
export function isOpenFence({ content, map }: Token): boolean {
  const contentLines = content === '' ? 0 : content.replace(/\n$/, '').split('\n').length;
  return map !== null && map[1] - map[0] === 1 + contentLines;
}

/** Whether the text still grows, and the parser is not within a link of it. */
function isOpen({ env, src, posMax }: StateInline): boolean {
  return env.isOpen === true && posMax === src.length;
}

/** Hides the beginning of a formula whose end is still on its way. */
export function holdBackFormula(state: StateInline, silent: boolean): boolean {
  const rest = state.src.slice(state.pos);
  const mayBeFormula = rest.length <= MAX_FORMULA_CHARACTERS && !AMOUNT.test(rest);
  if (silent || !isOpen(state) || !(mayBeFormula || /\\[a-z]/i.test(rest))) return false;
  state.pos = state.posMax;
  return true;
}

function markUnclosedText({ tokens, src, env }: StateCore): void {
  const last = tokens.findLast(({ type, content }) => type === 'fence' || content !== '');
  // A fence line that nothing follows would show as an empty code block.
  if (last?.type === 'fence' && last === tokens.at(-1) && last.info.trim() + last.content.trim() === '') {
    if (isOpenFence(last)) tokens.pop();
  }
  const isGrowing = settingsOf(env).streaming && !src.endsWith('\n\n');
  if (last?.type === 'inline' && isGrowing && src.trimEnd().endsWith(last.content.slice(-1))) {
    last.meta = { isOpen: true };
  }
}

function unclosedLink(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax, md: parser } = state;
  if (silent || !isOpen(state) || posMax - pos > MAX_LINK_CHARACTERS) return false;
  if (!UNCLOSED_AUTOLINK.test(src.slice(pos))) {
    const start = src[pos] === '!' ? pos + 1 : pos;
    if (src[start] !== '[') return false;
    const end = parser.helpers.parseLinkLabel(state, start);
    if (end >= 0 && !UNCLOSED_ADDRESS.test(src.slice(end + 1))) return false;
  }
  state.pos = state.posMax;
  return true;
}

function unclosedCode(state: StateInline, silent: boolean): boolean {
  if (silent || state.src[state.pos] !== '`' || !isOpen(state)) return false;
  const [marker = ''] = /^`+/.exec(state.src.slice(state.pos)) ?? [];
  const start = state.pos + marker.length;
  const end = new RegExp(`(?<!\`)${marker}(?!\`)`, 'g');
  end.lastIndex = start;
  if (end.test(state.src)) return false;
  const token = state.push('code_inline', 'code', 0);
  token.markup = marker;
  token.content = state.src.slice(start);
  state.pos = state.posMax;
  return true;
}

/** Gives each opener without a partner a closer at the end. Within a finished pair, it is a sign of the text. */
function closeEmphasis(state: StateInline): void {
  if (!isOpen(state)) return;
  const { delimiters } = state;
  const openers = [];
  let endOfPair = -1;
  for (const [index, { open, end }] of delimiters.entries()) {
    if (end > endOfPair) endOfPair = end;
    else if (open && end < 0 && index > endOfPair) openers.push(index);
  }
  for (const index of openers.reverse()) {
    const opener = delimiters[index];
    if (!opener) continue;
    state.push('text', '', 0);
    opener.end = delimiters.length;
    delimiters.push({ ...opener, token: state.tokens.length - 1, end: -1, open: false, close: true });
  }
}
