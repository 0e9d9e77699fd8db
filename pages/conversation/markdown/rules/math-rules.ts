/*
 * Formulas between "$", "$$", "\(" and "\[". All four are rules of the parser, not replacements in the source, so the
 * same characters in code stay as they are.
 */
import type { Env, MarkdownIt, StateBlock, StateInline } from 'markdown-it';
import { escapeHtml } from '../../model/card-html.ts';
import { TextCache } from '../../model/text-cache.ts';
import { LazyLibrary } from '../lazy-library.ts';
import { leavesContainer, lineText } from './block-line.ts';
import { holdBackFormula } from './growing-text.ts';
import { settingsOf } from './render-settings.ts';

const CACHE_CHARACTERS = 4_000_000;
/** What a streaming text may hold back for a formula without an end. After that it is shown as ordinary text. */
const MAX_PENDING_CHARACTERS = 2000;

const BRACKET_FORMS = [
  { opener: '\\(', closer: '\\)', type: 'math_inline' },
  { opener: '\\[', closer: '\\]', type: 'math_display' },
];

/** The end of "$5 now and $7", "${name}的${id}" and "$HOME/bin:$PATH", but not of "the $n$th" */
const AMOUNT_OR_NAME = /\$[\d{]|(?:[^\p{L}\p{N})\]}'+-]|\p{Script=Han})\$[a-z]/iu;
const CHINESE = /[\p{Script=Han}\u3001-\u303f\uff01-\uff60]/u;

const typesetter = new LazyLibrary(async () => {
  const library = await import('./math-typesetter.ts');
  // Before any handler of a message reads the selection
  document.addEventListener('copy', library.copyFormulasAsSource, { capture: true });
  return library;
});
const formulas = new TextCache(CACHE_CHARACTERS);

export function math(parser: MarkdownIt): void {
  parser.inline.ruler.before('escape', 'math_brackets', bracketMath);
  parser.inline.ruler.after('escape', 'math_inline', inlineMath);
  parser.block.ruler.after('blockquote', 'math_block', blockMath, {
    alt: ['paragraph', 'reference', 'blockquote', 'list'],
  });
  const { rules } = parser.renderer;
  rules.math_inline = (tokens, index, _options, env) => formulaHtml(tokens[index]?.content, false, env);
  rules.math_display = (tokens, index, _options, env) =>
    `<span class="math-block">${formulaHtml(tokens[index]?.content, true, env)}</span>`;
  rules.math_block = (tokens, index, _options, env) =>
    `<div class="math-block">${formulaHtml(tokens[index]?.content, true, env)}</div>\n`;
  rules.math_pending = () => '<div class="math-block math-pending">…</div>\n';
}

function formulaHtml(tex = '', display: boolean, env: Env | undefined): string {
  const library = typesetter.get(settingsOf(env).pendingLoads);
  if (!library) return `<span class="markdown-pending">${escapeHtml(tex)}</span>`;
  return formulas.get(`${display}:${tex}`, () => library.typeset(tex, display));
}

/** Dollar signs also stand for amounts, as in "$5 now and $7 next year", for units and for variables. */
function inlineMath(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state;
  if (src[pos] !== '$') return false;
  let end = pos + 1;
  while (end < posMax && src[end] !== '$') end += src[end] === '\\' ? 2 : 1;
  if (end >= posMax) return holdBackFormula(state, silent);
  const content = src.slice(pos + 1, end);
  if (content === '') {
    if (!silent) state.pending += '$$';
    state.pos = end + 1;
    return true;
  }
  const isSpaced = /^ .* $/s.test(content);
  if (!isSpaced && /^[\s)）]|[\s(（]$/.test(content)) return false;
  if (AMOUNT_OR_NAME.test(src.slice(end - 1, end + 2))) return false;
  if ((isSpaced || CHINESE.test(content)) && !hasTexSign(content)) return false;

  if (!silent) state.push('math_inline', 'span', 0).content = content;
  state.pos = end + 1;
  return true;
}

function bracketMath(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state;
  const form = BRACKET_FORMS.find(({ opener }) => src.startsWith(opener, pos));
  if (!form) return false;
  const end = src.indexOf(form.closer, pos + 2);
  if (end < 0 || end + 2 > posMax) return holdBackFormula(state, silent);
  const content = src.slice(pos + 2, end);
  if ((form.opener === '\\[' || CHINESE.test(content)) && isBracketedText(content)) return false;
  if (!silent) state.push(form.type, 'span', 0).content = content.trim();
  state.pos = end + 2;
  return true;
}

/** Programs that convert documents write "\(含税\)" and "\[1\]" for plain brackets, without blanks inside. */
function isBracketedText(content: string): boolean {
  return !/^\s+\S/.test(content) && !hasTexSign(content);
}

/** Where the signs around a text may belong to it, only this makes it a formula. Some models write "$ A $". */
function hasTexSign(content: string): boolean {
  // Unlike "$1=7元，共$" between two prices
  const isEquation = /=(?!")/.test(content) && !/[，。；]|^\s*\d.*\p{Script=Han}/u.test(content);
  return isEquation || /[\\^_]|^ [a-z] $/i.test(content);
}

function blockMath(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  const first = lineText(state, startLine);
  if (!first.startsWith('$$') && !first.startsWith('\\[')) return false;
  const closer = first.startsWith('$$') ? '$$' : '\\]';
  const rest = first.slice(2).trimEnd();
  // "$$a$$ is …" is a sentence. As a block it would run on to the end of the next formula.
  if (rest.includes(closer) && rest.indexOf(closer) !== rest.length - 2) return false;
  if (closer === '$$' && endsSentenceFormula(state, startLine)) return false;
  if (silent) return true;

  const lines = [rest];
  let next = startLine + 1;
  while (!lines.at(-1)?.includes(closer)) {
    if (next >= endLine) return holdBack(state, startLine, lines);
    if (leavesContainer(state, next) || lineText(state, next).startsWith('\\[')) return false;
    lines.push(lineText(state, next++).trimEnd());
  }
  const text = lines.join('\n');
  if (!text.endsWith(closer)) return false;
  const content = text.slice(0, -2);
  if (closer === '\\]' && isBracketedText(content)) return false;

  const token = state.push('math_block', 'div', 0);
  token.content = content.trim();
  token.map = [startLine, next];
  state.line = next;
  return true;
}

/** Whether the "$$" of this line belongs to one within the text above it, as in "The sum is $$". */
function endsSentenceFormula(state: StateBlock, line: number): boolean {
  let signs = 0;
  for (let above = line - 1; above >= 0 && !state.isEmpty(above); above -= 1) {
    signs += lineText(state, above).split('$$').length - 1;
  }
  return signs % 2 === 1;
}

/** Keeps the source of a formula out of sight while the rest of it is on its way. */
function holdBack(state: StateBlock, startLine: number, lines: string[]): boolean {
  const rest = state.src.length - (state.bMarks[startLine] ?? 0);
  if (!settingsOf(state.env).streaming || rest > MAX_PENDING_CHARACTERS) return false;
  const next = startLine + lines.length;
  const isAtEnd = state.src.slice(state.eMarks[next - 1]).trim() === '';
  // After a blank line, the signs probably belong to no formula.
  if (!isAtEnd || lines.slice(1).includes('')) return false;

  const token = state.push('math_pending', 'div', 0);
  token.content = lines.join('\n');
  token.map = [startLine, next];
  state.line = next;
  return true;
}
