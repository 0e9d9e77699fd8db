import type { MarkdownIt, StateInline } from 'markdown-it';
import { settingsOf } from './render-settings.ts';

const CITATION = /\[([1-9]\d?)\](?!\()/y;

/**
 * "[1]" to "[99]" become badges that refer to the cited pages of an answer. Without such pages they are part of the text,
 * as in "list[1]".
 */
export function citations(parser: MarkdownIt): void {
  parser.inline.ruler.before('escape', 'referer_inline', citation);
  parser.renderer.rules.referer_inline = (tokens, index) => {
    const number = Number(tokens[index]?.content);
    return `<span class="referer-badge" data-referer-index="${number}">${number}</span>`;
  };
}

function citation(state: StateInline, silent: boolean): boolean {
  // The parser looks ahead only inside a link's text, where it would take a badge for a nested link and drop the link.
  if (silent || state.src[state.pos] !== '[' || !settingsOf(state.env).citesPages) return false;
  CITATION.lastIndex = state.pos;
  const [written, number] = CITATION.exec(state.src) ?? [];
  if (!written || !number || state.pos + written.length > state.posMax) return false;
  const token = state.push('referer_inline', 'span', 0);
  token.content = number;
  token.attrSet('index', number);
  state.pos += written.length;
  return true;
}
