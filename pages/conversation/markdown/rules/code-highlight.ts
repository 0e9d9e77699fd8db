import { pieceHtml } from '../../model/html-pieces.ts';
import { TextCache } from '../../model/text-cache.ts';
import { LazyLibrary } from '../lazy-library.ts';

const CACHE_CHARACTERS = 4_000_000;
/** Above these sizes highlighting would freeze the page for a noticeable time. */
const MAX_HIGHLIGHTED_CHARACTERS = 200_000;
const OVERLONG_LINE = /^.{5000}/m;
const STREAMING_STEP_CHARACTERS = 2000;

const NAMES_BY_GRAMMAR = {
  javascript: 'javascript js jsx mjs cjs',
  typescript: 'typescript ts tsx',
  python: 'python py',
  java: 'java',
  json: 'json jsonc',
  xml: 'xml html svg',
  css: 'css',
  bash: 'bash sh shell cmd bat dos powershell ps1 pwsh zsh fish console terminal',
  plaintext: 'text plaintext log markdown md',
  sql: 'sql',
  yaml: 'yaml yml',
  diff: 'diff patch',
};

const GRAMMAR_BY_NAME = new Map(
  Object.entries(NAMES_BY_GRAMMAR).flatMap(([grammar, names]) =>
    names.split(' ').map((name) => [name, grammar] as const),
  ),
);

const highlighter = new LazyLibrary(() => import('./code-highlighter.ts'));
const results = new TextCache(CACHE_CHARACTERS);

/** The code as highlighted HTML, or "" when it is to be shown plain. */
export function highlightedCode(
  word: string,
  code: string,
  { growing, pendingLoads }: { growing: boolean; pendingLoads: Set<Promise<void>> },
): string {
  const grammar = GRAMMAR_BY_NAME.get(word);
  if (!grammar || code.length > MAX_HIGHLIGHTED_CHARACTERS || OVERLONG_LINE.test(code)) return '';
  const library = highlighter.get(pendingLoads);
  if (!library) return '';
  const highlight = (text: string) => results.get(`${grammar}:${text}`, () => library.highlight(text, grammar));
  if (!growing) return highlight(code);

  // Only the last piece of a growing block is highlighted again for a token.
  return piecesOf(code)
    .map((piece) => pieceHtml(highlight(piece)))
    .join('');
}

/** Whole lines of about one step each. More text changes only the last piece. */
function piecesOf(code: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < code.length; ) {
    const end = code.indexOf('\n', start + STREAMING_STEP_CHARACTERS) + 1 || code.length;
    pieces.push(code.slice(start, end));
    start = end;
  }
  return pieces;
}
