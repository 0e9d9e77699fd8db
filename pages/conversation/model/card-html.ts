/* Pieces of the HTML that the cards of a markdown text share. Their styles are in markdown/cards.css. */
import { i18n } from '../../shell/base/translation.ts';

/**
 * Needs an entry for each character in the pattern of `escapeHtml`, because a character without
 * one would be deleted.
 */
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/**
 * Stands before `ICONS`, whose templates read it while the module loads.
 */
const CIRCLE = '<circle cx="12" cy="12" r="10"/>';

/** Cards are HTML text, so they cannot use the icon components. These have the same grid and stroke. */
const ICONS = {
  copy: '<rect width="14" height="14" x="8" y="8" rx="2"/><path d="M4 16c-1.1 0-2-.9-2-2V4c0-1.1.9-2 2-2h10c1.1 0 2 .9 2 2"/>',
  check: '<path d="M20 6 9 17l-5-5"/>',
  chevron: '<path d="m9 18 6-6-6-6"/>',
  download: '<path d="M12 15V3M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4M7 10l5 5 5-5"/>',
  zoom: '<path d="M15 3h6v6M21 3l-7 7M3 21l7-7M9 21H3v-6"/>',
  picture:
    '<rect width="18" height="18" x="3" y="3" rx="2"/><circle cx="9" cy="9" r="2"/><path d="m21 15-3.1-3.1a2 2 0 0 0-2.8 0L6 21"/>',
  info: `${CIRCLE}<path d="M12 16v-4M12 8h.01"/>`,
  alert: `${CIRCLE}<path d="M12 8v4M12 16h.01"/>`,
  cross: `${CIRCLE}<path d="m15 9-6 6M9 9l6 6"/>`,
  triangle: '<path d="m21.7 18-8-14a2 2 0 0 0-3.4 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.7-3M12 9v4M12 17h.01"/>',
  thermometer: '<path d="M14 4v10.54a4 4 0 1 1-4 0V4a2 2 0 0 1 4 0Z"/>',
};

export type IconName = keyof typeof ICONS;

/** Safe as text and inside a double-quoted attribute. */
export function escapeHtml(text: string): string {
  // One pass over the text, so the "&" of a new entity is not escaped again: `<a&b>` becomes
  // `&lt;a&amp;b&gt;`.
  return text.replace(/[&<>"]/g, (character) => ESCAPES[character] ?? '');
}

/**
 * The icon is hidden from screen readers, so a button without text needs a label of its own.
 */
export function iconHtml(name: IconName): string {
  return `<svg class="card-icon" viewBox="0 0 24 24" aria-hidden="true">${ICONS[name]}</svg>`;
}

/**
 * Only the attribute values are escaped here. `className`, `content` and the attribute names go in
 * as they are, so a caller must escape any text it puts into `content`.
 */
export function buttonHtml(className: string, content: string, attributes: Record<string, string> = {}): string {
  // Each attribute brings its own leading space: `{ title: 'a"b' }` gives ` title="a&quot;b"`, and
  // an empty record adds nothing.
  const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${escapeHtml(value)}"`);
  return `<button type="button" class="card-button ${className}"${written.join('')}>${content}</button>`;
}

/**
 * The label serves twice, as the name for screen readers and as the tooltip.
 */
export function iconButtonHtml(className: string, icon: IconName, label: string): string {
  return buttonHtml(className, iconHtml(icon), { 'aria-label': label, title: label });
}

/**
 * The text is looked up at each call, not once when the module loads.
 */
export function loadingRowHtml(): string {
  const text = escapeHtml(i18n.t('markdown.renderingChart'));
  return `<div class="mermaid-loading"><span class="card-spinner"></span>${text}</div>`;
}

/**
 * Escaping makes the markup in the source appear as text.
 */
export function sourceHtml(source: string, className = ''): string {
  return `<pre class="card-source ${className}">${escapeHtml(source)}</pre>`;
}
