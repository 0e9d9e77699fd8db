import { i18n } from '../../shell/base/translation.ts';
import { buttonHtml, escapeHtml, iconHtml, loadingRowHtml, sourceHtml } from '../model/card-html.ts';
import './diagrams.css';

/**
 * The placeholder of a diagram until `renderPendingDiagrams` has drawn it.
 * @param text What the source was made from. The card shows and copies this instead.
 */
export function diagramPlaceholderHtml(source: string, text?: string): string {
  const origin = text === undefined ? '' : ` data-original-text="${escapeHtml(text)}"`;
  return `<div class="mermaid-diagram markdown-card" data-mermaid="${escapeHtml(source)}"${origin}>${loadingRowHtml()}</div>`;
}

/**
 * Turns the placeholder into the card of the drawn diagram. The SVG is shown as an image, where it runs no script, makes
 * no request and styles nothing outside itself.
 */
export function MermaidDiagramCard(element: Element, svg: string, source: string): void {
  const title = escapeHtml(i18n.t('mermaid.title'));
  const text = originalTextOf(element, source);
  element.innerHTML = [
    `<div class="mermaid-diagram-header card-header"><span class="mermaid-diagram-title">${title}</span>`,
    `<span class="mermaid-diagram-hint">${escapeHtml(i18n.t('mermaid.interactionHint'))}</span></div>`,
    `<div class="mermaid-viewport"><div class="mermaid-svg-wrapper"><img alt="${title}" src="${diagramAddress(svg)}"></div></div>`,
    '<div class="mermaid-btn-group card-actions">',
    buttonHtml('mermaid-source-toggle', escapeHtml(i18n.t('mermaid.viewSource'))),
    copyButtonHtml(iconHtml('copy') + escapeHtml(i18n.t('common.copy')), text),
    buttonHtml('mermaid-download-btn', iconHtml('download') + escapeHtml(i18n.t('mermaid.download'))),
    '</div>',
    sourceDetailsHtml('mermaid-source-details', text),
  ].join('');
  element.classList.add('mermaid-rendered');
  element.setAttribute('data-drawn-source', source);
  element.removeAttribute('data-mermaid');
}

export function diagramAddress(svg: string): string {
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/** Turns the placeholder into a card with the reason why the diagram was not drawn, and with its source. */
export function MermaidErrorCard(element: Element, message: string, source: string): void {
  const text = originalTextOf(element, source);
  element.innerHTML = [
    `<div class="mermaid-error-header card-header"><span>${escapeHtml(i18n.t('mermaid.renderFailed'))}</span>`,
    copyButtonHtml(escapeHtml(i18n.t('mermaid.copySource')), text),
    `</div><pre class="mermaid-error-message">${escapeHtml(message)}</pre>`,
    sourceDetailsHtml('mermaid-error-details', text),
  ].join('');
  element.classList.remove('mermaid-rendered');
  element.classList.add('mermaid-error-container');
  element.removeAttribute('data-mermaid');
}

/** The source from which a finished card was drawn. */
export function sourceOfCard(card: Element): string {
  return card.getAttribute('data-drawn-source') ?? '';
}

function originalTextOf(element: Element, source: string): string {
  return element.getAttribute('data-original-text') ?? source;
}

function copyButtonHtml(content: string, source: string): string {
  return buttonHtml('mermaid-copy-btn', content, { 'data-source': source });
}

function sourceDetailsHtml(className: string, source: string): string {
  const summary = `<summary>${iconHtml('chevron')}${escapeHtml(i18n.t('mermaid.viewSource'))}</summary>`;
  return `<details class="${className}">${summary}${sourceHtml(source)}</details>`;
}
