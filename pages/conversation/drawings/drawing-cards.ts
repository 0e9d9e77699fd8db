/*
 * Builds the HTML strings for drawings in a conversation: a block for an SVG, and a widget card in
 * its finished, pending and failed states. The first two functions parse the fence's text
 * themselves and answer null when it is unusable, which leaves the choice of a replacement to the
 * caller. Nothing here touches the page or attaches handlers, so the buttons are only markup with
 * class names.
 */
import { i18n } from '../../shell/base/translation.ts';
import { buttonHtml, escapeHtml, iconButtonHtml, loadingRowHtml, sourceHtml } from '../model/card-html.ts';
import { sanitizeSvg } from '../model/svg-sanitizer.ts';
import { parseVisualWidget } from '../model/visual-widget.ts';
import { drawingHtml } from './drawing-html.ts';

/** The block of an "svg" fence, or null when its text is no drawing. */
export function renderSvgBlock(body: string): string | null {
  // drawingHtml inserts its argument as markup without escaping it, so it must get the sanitiser's
  // result and not the body.
  const svg = sanitizeSvg(body);
  if (svg === null) return null;
  return [
    '<div class="velmor-svg-diagram markdown-card">',
    `<div class="velmor-svg-wrapper">${drawingHtml(svg)}</div>`,
    '<div class="velmor-svg-btn-group card-actions">',
    iconButtonHtml('velmor-svg-zoom-btn', 'zoom', 'Zoom preview'),
    iconButtonHtml('velmor-svg-download-btn', 'download', 'Download SVG'),
    '</div></div>',
  ].join('');
}

/** The card of a widget fence, or null when its body is no valid widget. */
export function renderVisualWidgetCard(body: string): string | null {
  const widget = parseVisualWidget(body);
  if (!widget) return null;
  // Escaped once for both places below, the aria-label and the visible heading.
  const title = escapeHtml(widget.title);
  // The fallback applies when the list of messages is empty. An empty first message would be kept,
  // because ?? replaces only null and undefined.
  const subtitle = escapeHtml(widget.loadingMessages[0] ?? i18n.t('markdown.widgetSubtitle'));
  // Still plain text, as it is escaped where the footer is put together. Escaping it here too
  // would show the entities to the reader.
  const status = i18n.t(widget.status === 'streaming' ? 'markdown.widgetArranging' : 'markdown.widgetTitle');
  const viewSource = escapeHtml(i18n.t('mermaid.viewSource'));
  // Some entries open elements that later ones close, so their order matters. The source section
  // starts closed and shows the fence's whole body, not the parsed widget.
  return [
    `<section class="visual-widget-card group markdown-card" aria-label="${title}">`,
    '<header class="visual-widget-header"><div class="visual-widget-heading">',
    `<div class="visual-widget-title">${title}</div><div class="visual-widget-subtitle">${subtitle}</div>`,
    '</div><div class="visual-widget-actions card-actions">',
    iconButtonHtml('visual-widget-zoom-btn', 'zoom', i18n.t('markdown.widgetZoom')),
    iconButtonHtml('visual-widget-download-btn', 'download', i18n.t('markdown.widgetDownload')),
    '</div></header>',
    `<div class="visual-widget-body"><div class="visual-widget-svg">${drawingHtml(widget.svg)}</div></div>`,
    `<footer class="visual-widget-footer"><span>${escapeHtml(status)}</span>`,
    buttonHtml('visual-widget-source-toggle', viewSource),
    '</footer><details class="visual-widget-source">',
    `<summary class="visual-widget-source-summary" aria-label="${viewSource}"></summary>${sourceHtml(body)}`,
    '</details></section>',
  ].join('');
}

/**
 * Takes no body, so nothing of an incomplete widget can appear.
 */
export function renderPendingWidget(): string {
  return `<div class="visual-widget-card markdown-card">${loadingRowHtml()}</div>`;
}

/**
 * Needs no valid widget, since it only shows the body as source. The summary carries the failure
 * message and stays visible while the details are closed.
 */
export function renderFailedWidget(body: string): string {
  return [
    '<details class="visual-widget-card visual-widget-error markdown-card"><summary>',
    `<span class="visual-widget-failure">${escapeHtml(i18n.t('mermaid.renderFailed'))}</span>`,
    ` · ${escapeHtml(i18n.t('mermaid.viewSource'))}</summary>`,
    sourceHtml(body, 'visual-widget-source'),
    '</details>',
  ].join('');
}
