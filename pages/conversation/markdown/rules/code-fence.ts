/*
 * Draws a fenced block by trying three readings in turn: a drawing, a diagram, and at last a code
 * block. The first two answer with an empty string when the block is not theirs, which passes it
 * on to the next. While the text streams, an unfinished block may be read differently than at its
 * end, so the result depends on the render settings as well as on the token.
 */
import type { RendererRule, Token } from 'markdown-it';
import { i18n } from '../../../shell/base/translation.ts';
import { diagramPlaceholderHtml } from '../../diagrams/diagram-card.ts';
import { isAsciiArt, isDrawnDiagram, listToFlowchart } from '../../diagrams/list-to-flowchart.ts';
import {
  renderFailedWidget,
  renderPendingWidget,
  renderSvgBlock,
  renderVisualWidgetCard,
} from '../../drawings/drawing-cards.ts';
import { buttonHtml, escapeHtml, iconHtml } from '../../model/card-html.ts';
import { TextCache } from '../../model/text-cache.ts';
import { fenceLanguage, isVisualWidgetFence } from '../../model/visual-widget.ts';
import { highlightedCode } from './code-highlight.ts';
import { isOpenFence } from './growing-text.ts';
import { type MarkdownRenderSettings, settingsOf } from './render-settings.ts';

const CACHE_CHARACTERS = 4_000_000;

export const DIAGRAM_WORDS = ['mermaid', 'flowchart', 'diagram', 'flow', '流程图'];
/**
 * Under these words a text becomes a diagram only if listToFlowchart rewrites it.
 */
const PLAIN_WORDS = ['text', 'txt', 'plaintext', ''];

/** Holds "" for a text that is no drawing. */
const drawings = new TextCache(CACHE_CHARACTERS);

/** A fence becomes a widget, a diagram, a drawing or a code block, by its language word and its text. */
export const renderFence: RendererRule = (tokens, index, _options, env) => {
  const token = tokens[index];
  if (!token) return '';
  const { info, content: text } = token;
  const settings = settingsOf(env);
  const word = fenceLanguage(info);
  const html =
    drawingOf(word, text, settings) || diagramOf(word, token, settings) || codeBlockOf(word, token, settings);
  return `${html}\n`;
};

function drawingOf(word: string, text: string, { language, streaming }: MarkdownRenderSettings): string {
  // Both kinds share one cache, so the prefix keeps an SVG and a widget with the same text apart.
  // An SVG that gives nothing ends up as a code block.
  if (word === 'svg') return drawings.get(`svg:${text}`, () => renderSvgBlock(text) ?? '');
  if (!isVisualWidgetFence(word)) return '';
  const card = drawings.get(`widget:${language}:${text}`, () => renderVisualWidgetCard(text) ?? '');
  // Chosen outside the cache, because the same text without a card is pending while the answer
  // streams and failed afterwards.
  return card || (streaming ? renderPendingWidget() : renderFailedWidget(text));
}

function diagramOf(word: string, fence: Token, { streaming }: MarkdownRenderSettings): string {
  const text = fence.content;
  const isNamed = DIAGRAM_WORDS.includes(word);
  // Until its end has come, an ordinary text may look like a list of steps.
  if (!isNamed && (!PLAIN_WORDS.includes(word) || (streaming && isOpenFence(fence)))) return '';
  // Already drawn with characters, so it is left to the code block.
  if (isNamed && isDrawnDiagram(text)) return '';
  // An unchanged text is a diagram only under a diagram word: the same lines give a placeholder in
  // a "mermaid" fence and a code block in a "text" fence. A rewritten one takes its original text
  // along.
  const source = listToFlowchart(text, isNamed);
  if (source.trim() !== text.trim()) return diagramPlaceholderHtml(source, text);
  return isNamed ? diagramPlaceholderHtml(source) : '';
}

function codeBlockOf(word: string, fence: Token, { streaming, pendingLoads }: MarkdownRenderSettings): string {
  const text = fence.content;
  const plain = () => `<code>${escapeHtml(text)}</code>`;
  if (isAsciiArt(text)) return codeBlockHtml('ASCII Art', text, `<pre class="ascii-art">${plain()}</pre>`);
  // A closed fence counts as finished even while the text after it still streams. An empty result,
  // as before the highlighter has loaded, falls back to plain code.
  const highlighted = highlightedCode(word, text, { growing: streaming && isOpenFence(fence), pendingLoads });
  const code = highlighted ? `<code class="hljs language-${escapeHtml(word)}">${highlighted}</code>` : plain();
  return codeBlockHtml(word, text, `<pre>${code}</pre>`);
}

/**
 * The label is escaped here, but `pre` is inserted as it is, so callers must pass finished HTML.
 */
function codeBlockHtml(label: string, text: string, pre: string): string {
  const copyLabel = `<span class="code-copy-text">${escapeHtml(i18n.t('common.copy'))}</span>`;
  return [
    '<div class="code-block-wrapper markdown-card"><div class="code-block-header card-header">',
    `<span class="code-block-lang">${escapeHtml(label)}</span>`,
    buttonHtml('code-copy-btn card-actions', iconHtml('copy') + iconHtml('check') + copyLabel, { 'data-code': text }),
    `</div>${pre}</div>`,
  ].join('');
}
