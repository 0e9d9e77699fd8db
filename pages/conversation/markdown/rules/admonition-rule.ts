/*
 * Turns a blockquote that holds a paragraph led by a bold label into a coloured box, in two
 * stages. After parsing, a pass over the tokens finds the label, takes it out of the text and
 * leaves its kind as an attribute on the quote's opening and closing tokens. The renderer rules go
 * by these attributes alone, and a quote without them is drawn as usual.
 */
import type { MarkdownIt, RendererRule, StateCore, Token } from 'markdown-it';
import { type IconName, iconHtml } from '../../model/card-html.ts';

const KINDS: readonly { kind: string; label: string; icon: IconName }[] = [
  { kind: 'note', label: 'Note', icon: 'info' },
  { kind: 'tip', label: 'Tip', icon: 'thermometer' },
  { kind: 'warning', label: 'Warning', icon: 'triangle' },
  { kind: 'danger', label: 'Danger', icon: 'cross' },
  { kind: 'info', label: 'Info', icon: 'info' },
  { kind: 'important', label: 'Important', icon: 'alert' },
];

/** A blockquote with a paragraph that begins with "**Note**" or one of the other labels becomes a coloured box. */
export function admonitions(parser: MarkdownIt): void {
  // Appended to the end of the core chain, because takeMarker needs the children that the inline
  // rule fills in.
  parser.core.ruler.push('admonition', markAdmonitions);
  parser.renderer.rules.blockquote_open = renderAdmonition;
  parser.renderer.rules.blockquote_close = (tokens, index, options, _env, renderer) =>
    tokens[index]?.attrGet('data-admonition-close') ? '</div></div>\n' : renderer.renderToken(tokens, index, options);
}

function markAdmonitions({ tokens }: StateCore): void {
  // A stack, so that a label marks only the innermost quote around it.
  const openQuotes: Token[] = [];
  for (const token of tokens) {
    const quote = openQuotes.at(-1);
    if (token.type === 'blockquote_open') {
      openQuotes.push(token);
    } else if (token.type === 'blockquote_close') {
      // The closing token gets the kind too: its renderer rule does not look for the opener, yet
      // must close two divs instead of a blockquote.
      const kind = openQuotes.pop()?.attrGet('data-admonition');
      if (kind) token.attrSet('data-admonition-close', kind);
    } else if (token.type === 'inline' && quote && !quote.attrGet('data-admonition')) {
      const kind = takeMarker(token);
      if (kind) quote.attrSet('data-admonition', kind);
    }
  }
}

/** Removes a leading marker with the colons and white space after it, and gives its kind. */
function takeMarker(inline: Token): string | undefined {
  const marker = KINDS.find(({ label }) => inline.content.trimStart().startsWith(`**${label}**`));
  const children = inline.children ?? [];
  const markerEnd = children.findIndex(({ type }) => type === 'strong_close');
  // The raw text can start like a label without having been parsed as bold, so the first closer
  // must directly follow a text equal to the label.
  if (!marker || children[markerEnd - 1]?.content !== marker.label) return undefined;

  children.splice(0, markerEnd + 1);
  // "**Note**: text" leaves "text". Emptied texts and line breaks are dropped until some text
  // remains or another kind of token, such as a link, comes first.
  for (let first = children[0]; first && /^text$|break$/.test(first.type); first = children[0]) {
    first.content = first.content.replace(/^[:：\s]+/, '');
    if (first.content !== '') break;
    children.shift();
  }
  return marker.kind;
}

const renderAdmonition: RendererRule = (tokens, index, options, _env, renderer) => {
  const marker = KINDS.find(({ kind }) => kind === tokens[index]?.attrGet('data-admonition'));
  if (!marker) return renderer.renderToken(tokens, index, options);
  const header = `<div class="admonition-header">${iconHtml(marker.icon)}${marker.label}</div>`;
  return `<div class="admonition admonition-${marker.kind}">${header}<div class="admonition-body">`;
};
