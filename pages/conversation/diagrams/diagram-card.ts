import { i18n } from '../../shell/base/translation.ts';
import { buttonHtml, escapeHtml, iconHtml, loadingRowHtml, sourceHtml } from '../model/card-html.ts';
import './diagrams.css';

/** The placeholder of a diagram until `renderPendingDiagrams` has drawn it. */
export function diagramPlaceholderHtml(source: string): string {
  return `<div class="mermaid-diagram markdown-card" data-mermaid="${escapeHtml(source)}">${loadingRowHtml()}</div>`;
}

/**
 * Turns the placeholder into the card of the drawn diagram. The SVG is shown as an image, where it runs no script, makes
 * no request and styles nothing outside itself.
 */
export function MermaidDiagramCard(element: Element, svg: string, source: string): void {
  const title = escapeHtml(i18n.t('mermaid.title'));
  const address = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  element.innerHTML = [
    `<div class="mermaid-diagram-header card-header"><span class="mermaid-diagram-title">${title}</span>`,
    `<span class="mermaid-diagram-hint">${escapeHtml(i18n.t('mermaid.interactionHint'))}</span></div>`,
    `<div class="mermaid-viewport"><div class="mermaid-svg-wrapper"><img alt="${title}" src="${address}"></div></div>`,
    '<div class="mermaid-btn-group card-actions">',
    buttonHtml('mermaid-source-toggle', escapeHtml(i18n.t('mermaid.viewSource'))),
    copyButtonHtml(iconHtml('copy') + escapeHtml(i18n.t('common.copy')), source),
    buttonHtml('mermaid-download-btn', iconHtml('download') + escapeHtml(i18n.t('mermaid.download'))),
    '</div>',
    sourceDetailsHtml('mermaid-source-details', source),
  ].join('');
  element.classList.add('mermaid-rendered');
  element.removeAttribute('data-mermaid');
}

/** Turns the placeholder into a card with the reason why the diagram was not drawn, and with its source. */
export function MermaidErrorCard(element: Element, message: string, source: string): void {
  element.innerHTML = [
    `<div class="mermaid-error-header card-header"><span>${escapeHtml(i18n.t('mermaid.renderFailed'))}</span>`,
    copyButtonHtml(escapeHtml(i18n.t('mermaid.copySource')), source),
    `</div><pre class="mermaid-error-message">${escapeHtml(message)}</pre>`,
    sourceDetailsHtml('mermaid-error-details', source),
  ].join('');
  element.classList.remove('mermaid-rendered');
  element.classList.add('mermaid-error-container');
  element.removeAttribute('data-mermaid');
}

/** The source of a finished card. */
export function sourceOfCard(card: Element): string {
  return card.querySelector('.mermaid-copy-btn')?.getAttribute('data-source') ?? '';
}

function copyButtonHtml(content: string, source: string): string {
  return buttonHtml('mermaid-copy-btn', content, { 'data-source': source });
}

function sourceDetailsHtml(className: string, source: string): string {
  const summary = `<summary>${iconHtml('chevron')}${escapeHtml(i18n.t('mermaid.viewSource'))}</summary>`;
  return `<details class="${className}">${summary}${sourceHtml(source)}</details>`;
}
