/*
 * Formulas between "$", "$$", "\(" and "\[". All four are rules of the parser, not replacements in the source, so the
 * same characters in code stay as they are.
 */
import type { Env, MarkdownIt, StateBlock, StateInline } from 'markdown-it';
import { escapeHtml } from '../../model/card-html.ts';
import { TextCache } from '../../model/text-cache.ts';
import { LazyLibrary } from '../lazy-library.ts';
import { leavesContainer, lineText } from './block-line.ts';
import { settingsOf } from './render-settings.ts';

const CACHE_CHARACTERS = 4_000_000;
/** What a streaming text may hold back for a formula without an end. After that it is shown as ordinary text. */
const MAX_PENDING_CHARACTERS = 2000;

const BRACKET_FORMS = [
  { opener: '\\(', closer: '\\)', type: 'math_inline' },
  { opener: '\\[', closer: '\\]', type: 'math_display' },
];

/** Programs that convert documents write a backslash before every full stop and hyphen of a text. Formulas have none. */
const ESCAPED_TEXT = /[\p{L})]\\[.-]/u;
/** Also the beginning of "f(x)". An escaped sign such as "\_" may stand in a text as well. */
const FORMULA_SIGN = /[\p{Sm}^{}*]|(?<!\\)_|\\(?![_#%$&.-])|(?<!\p{L})\p{L}\(/u;
const WORD = /\p{Script=Han}|(?<!\p{L})(?!(?:log|exp|lim|max|min|mod|gcd|sin|cos|tan)(?!\p{L}))\p{L}{3}/u;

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

/**
 * A blank just inside one of the signs or a digit after them means amounts of money, as in "$5 now and $7 next year". Other
 * texts have the signs within their words.
 */
function inlineMath(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state;
  if (src[pos] !== '$') return false;
  let end = pos + 1;
  while (end < posMax && src[end] !== '$') end += src[end] === '\\' ? 2 : 1;
  if (end >= posMax) return false;
  const isSpaced = isSpacedFormula(src.slice(pos + 1, end), src.slice(end + 1, end + 3));
  if (!isSpaced && /\s/.test(src.charAt(pos + 1) + src.charAt(end - 1))) return false;
  if (/\d/.test(src.charAt(end + 1))) return false;
  // A unit or a price level, as in "收入($)、支出($)" and "Nobu ($$$)"
  const isInBrackets = (sign: number) => /^[(（$]\$[)）]$/.test(src.slice(sign - 1, sign + 2));
  if (isInBrackets(pos) || isInBrackets(end)) return false;
  const content = src.slice(pos + 1, end);
  // As in "运费（$/吨）、单价（$/吨）", "1$≈7.1元，100$≈710元" and passwords
  if (/^[/%]|[¥￥]|^[=≈].*元/.test(content)) return false;
  if (content && isWithinWords(content, src.charAt(pos - 1), src.charAt(end + 1))) return false;
  // As in "单价为$5，数量为$x$" and "加$锁定列，再加$锁定行", but not in "$5元$" and "$甲、乙$"
  const marks = /^\d/.test(content) ? /[，。；：、（]/ : /[，。；]/;
  if (/\p{Script=Han}/u.test(content) && marks.test(content) && !FORMULA_SIGN.test(content)) return false;
  // As in "$200 per month, or 100$"
  if (/^\d/.test(content) && (isOrdinaryText(content, '\\(') || isBeforeFormula(content, src.slice(end + 1, posMax)))) {
    return false;
  }

  if (!silent) {
    if (end === pos + 1) state.pending += '$$';
    else state.push('math_inline', 'span', 0).content = content;
  }
  state.pos = end + 1;
  return true;
}

/** Some models write "$ x = 5 $" and "$ \frac{1}{2} $", but "$ 5 and $ 7" and "$ 9 - $ 4" are amounts. */
function isSpacedFormula(content: string, after: string): boolean {
  if (!/^ .*\S $/s.test(content) || /^ ?\d/.test(after)) return false;
  const tex = content.trim();
  return (
    /\\[a-z]/i.test(tex) || /^(?:\p{L}'?|\d+(?:\.\d+)?)$/u.test(tex) || (FORMULA_SIGN.test(tex) && !WORD.test(tex))
  );
}

/**
 * As in "US$、HK$", "把$HOME加到$PATH", "$F$2:$G$100" and "${name}的订单${id}", but not in "点A$(1,2)$", "Na$^+$K", "H$_2$O" and "the $n$th".
 */
function isWithinWords(content: string, before: string, after: string): boolean {
  if (content.startsWith('{') && after === '{') return true;
  // Only signs, as in "n$>$1", or a command
  if (/^[\p{Sm}'!⊥-]+$|[\\^]/u.test(content)) return false;
  if (/[a-z\d]/i.test(before) && !/^[\w({[|'\-\p{Sm}\p{No}\p{Script=Greek}°℃]/u.test(content)) return true;
  if (!/[a-z{]/i.test(after)) return false;
  return !/[\p{L}\p{N})\]}']$/u.test(content) || /^[a-z].*\p{Script=Han}$/iu.test(content);
}

function bracketMath(state: StateInline, silent: boolean): boolean {
  const { src, pos, posMax } = state;
  const form = BRACKET_FORMS.find(({ opener }) => src.startsWith(opener, pos));
  if (!form) return false;
  const end = src.indexOf(form.closer, pos + 2);
  if (end < 0 || end + 2 > posMax) return false;
  const content = src.slice(pos + 2, end).trim();
  if (ESCAPED_TEXT.test(src) || isOrdinaryText(content, form.opener)) return false;
  if (!silent) state.push(form.type, 'span', 0).content = content;
  state.pos = end + 2;
  return true;
}

/**
 * The same programs write "\(see Annex 3\)", "\[name\]" and "\[1\]" for plain brackets. A single word may be a variable of a
 * formula, but hardly a formula on a line of its own.
 */
function isOrdinaryText(content: string, opener: string): boolean {
  if (FORMULA_SIGN.test(content)) return false;
  if (opener === '\\[') return /^\d*$/.test(content) || WORD.test(content);
  return /^\p{Script=Han}+$/u.test(content) || (/\s/.test(content) && WORD.test(content));
}

/**
 * Whether the second sign begins a formula, as in "$5买$n$个". Chinese has no blanks, which would tell that.
 * @param rest The text after the second sign.
 */
function isBeforeFormula(content: string, rest: string): boolean {
  return /[\p{Script=Han}，。；：、（]$/u.test(content) && /^(?=[\p{L}\\])[^$\p{Script=Han}]+\$/u.test(rest);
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
  const content = text.slice(0, -2).trim();
  if (closer === '\\]' && isOrdinaryText(content, '\\[')) return false;

  const token = state.push('math_block', 'div', 0);
  token.content = content;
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
