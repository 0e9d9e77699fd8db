import type { MarkdownIt, StateInline } from 'markdown-it';
import { settingsOf } from './render-settings.ts';

const CITATION = /\[([1-9]\d?)\](?!\()/y;
const SOURCE_NUMBER = /\[(\^?\d{1,3})\](?!\()/y;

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
  if (silent || state.src[state.pos] !== '[') return false;
  const { citesPages } = settingsOf(state.env);
  const pattern = citesPages ? CITATION : SOURCE_NUMBER;
  pattern.lastIndex = state.pos;
  const [written, number] = pattern.exec(state.src) ?? [];
  if (!written || !number || state.pos + written.length > state.posMax) return false;
  if (citesPages) {
    const token = state.push('referer_inline', 'span', 0);
    token.content = number;
    token.attrSet('index', number);
  } else {
    const source = state.env.references?.[number];
    if (!source) return false;
    // The standard would drop the brackets, and "35[1]" would read as 351.
    state.push('link_open', 'a', 1).attrSet('href', source.href);
    state.push('text', '', 0).content = written;
    state.push('link_close', 'a', -1);
  }
  state.pos += written.length;
  return true;
}
