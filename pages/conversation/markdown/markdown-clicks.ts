import { percentDecoded } from '@velmor/shared/percent-decoding';
import type { SearchResult } from '@velmor/shared/search-result';
import { i18n } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { openForeignLink } from '../../shell/kit/external-link.tsx';
import type { AppMode } from '../../shell/state/layout-state.tsx';
import { downloadMermaidPng } from '../diagrams/diagram-png.ts';
import { downloadSvgFile, SvgZoomOverlay } from '../drawings/svg-actions.ts';
import { scrollIntoListView } from '../model/scroll-into-view.ts';
import { citedPageAt } from './citation-tooltip.ts';
import { finishInsertion } from './gradual-insertion.ts';
import { localPathOf } from './local-address.ts';
import { followLocalFileLink, openLinkedFile } from './local-file-links.ts';
import { loadLocalImage } from './local-pictures.ts';

const COPIED_MS = 2000;
const MIDDLE_BUTTON = 1;
/** A double click on these does the same as a single one. */
const PRESSED_ONCE = 'a, [data-local-file-path], .referer-badge, .mermaid-source-toggle, .visual-widget-source-toggle';
const WEB_ADDRESS = /^https?:/i;
/** Agents write the name of a folder as it is. Behind an HTML page, the sign may begin a route such as "#/about". */
const HASH_IN_FOLDER = /(?<!\.html?)#(?=.*\/)/gi;
/** The start tag of a named place, with the name in one of the groups, or the end tag. */
const ANCHOR_TAG = /<a\s+(?:id|name)\s*=\s*(?:"([^"<>]*)"|'([^'<>]*)'|([^\s"'<>]+))\s*\/?>|<\/a>/gi;

interface ClickContext {
  appMode: AppMode;
  workingDir: string;
  refererList: readonly SearchResult[];
}

/** By the button's class: which element of its card it acts on, and how. */
const CARD_BUTTONS: Record<string, [target: string, act: (target: Element) => unknown]> = {
  'mermaid-source-toggle': ['.mermaid-source-details', toggleDisclosure],
  'mermaid-copy-btn': ['.mermaid-copy-btn', (button) => copy(button.getAttribute('data-source'))],
  'mermaid-download-btn': ['.mermaid-svg-wrapper', downloadMermaidPng],
  'velmor-svg-zoom-btn': ['.velmor-svg-wrapper', SvgZoomOverlay],
  'velmor-svg-download-btn': ['.velmor-svg-wrapper', downloadSvgFile],
  'visual-widget-source-toggle': ['details.visual-widget-source', toggleDisclosure],
  'visual-widget-zoom-btn': ['.visual-widget-svg', SvgZoomOverlay],
  'visual-widget-download-btn': ['.visual-widget-svg', downloadSvgFile],
  'code-copy-btn': ['.code-copy-btn', copyCode],
};

/** Answers a click on a link, a card's button or a citation badge of a rendered text. */
export function handleMarkdownClick(event: MouseEvent, context: ClickContext): void {
  const { target } = event;
  if (!(target instanceof Element) || event.button > MIDDLE_BUTTON) return;
  if (event.detail > 1 && target.closest(PRESSED_ONCE)) {
    event.preventDefault();
    return;
  }
  const blockedPicture = target.closest('.remote-picture');
  const href = target.closest('a')?.getAttribute('href');
  const fileLink = target.closest('[data-local-file-path]');
  const button = target.closest('.card-button');
  const citedUrl = citedPageAt(target, context.refererList)?.url;

  if (blockedPicture) showPicture(blockedPicture);
  else if (typeof href === 'string') followLink(href.trim(), context, target);
  else if (fileLink) void followLocalFileLink(fileLink);
  else if (button && event.type === 'click') pressCardButton(button, event);
  else if (citedUrl && WEB_ADDRESS.test(citedUrl)) followLink(citedUrl, context, target);
  else return;
  // Also for a link without a target, because the window must never leave its page.
  event.preventDefault();
}

export function handleMarkdownKey(event: KeyboardEvent): void {
  if ((event.key !== 'Enter' && event.key !== ' ') || event.isComposing || !(event.target instanceof Element)) return;
  const fileLink = event.target.closest('[data-local-file-path]');
  if (!fileLink) return;
  event.preventDefault();
  void followLocalFileLink(fileLink);
}

function followLink(address: string, { appMode, workingDir }: ClickContext, clicked: Element): void {
  const isWeb = WEB_ADDRESS.test(address);
  if (address.startsWith('#')) {
    const text = clicked.closest('.markdown-view');
    if (text) finishInsertion(text);
    const name = percentDecoded(address.slice(1)) ?? address.slice(1);
    const target = text && (headingOf(name, text) ?? anchorOf(name, text));
    if (target) scrollIntoListView(target, 'start', 'smooth');
  } else if (/^mailto:/i.test(address) || (isWeb && appMode === 'chat')) {
    // The chat has no side panel.
    void openForeignLink(address);
  } else if (isWeb || /^file:/i.test(address)) {
    const whole = isWeb ? address : address.replace(HASH_IN_FOLDER, '%23');
    accountClient.openInBuiltInBrowser({ url: URL.parse(whole)?.href ?? whole });
  } else {
    const path = localPathOf(address, workingDir);
    if (path) void openLinkedFile(path);
  }
}

/**
 * The heading that a link of a table of contents means. Such links are made from the heading's text, with "-" for blanks
 * and without most signs; those to a repeated heading end with its number. Other texts of the page may have the same.
 */
function headingOf(fragment: string, text: Element): Element | undefined {
  const headings = [...text.querySelectorAll('h1, h2, h3, h4, h5, h6')];
  const named = (name: string) =>
    headings.filter(({ textContent }) => lettersOf(textContent.replace(ANCHOR_TAG, '')) === lettersOf(name));
  const [, repeated = '', number] = /^(.+)-(\d+)$/.exec(fragment) ?? [];
  return named(fragment)[0] ?? named(repeated)[Number(number)];
}

/** Many documents mark a place with `<a id="options"></a>`, which is shown as text like all HTML. */
function anchorOf(name: string, text: Element): Element | undefined {
  const placesIn = (element: Element) => [...element.querySelectorAll('p, h1, h2, h3, h4, h5, h6, li, td, th')];
  const isMarked = ({ textContent }: Element) =>
    [...textContent.matchAll(ANCHOR_TAG)].some(([, ...names]) => names.includes(name));
  // A list item also has the text of its paragraphs and of the lists in it.
  return placesIn(text).find((place) => isMarked(place) && !placesIn(place).some(isMarked));
}

function lettersOf(text: string): string {
  return text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function pressCardButton(button: Element, event: Event): void {
  event.stopPropagation();
  for (const [className, [selector, act]] of Object.entries(CARD_BUTTONS)) {
    const target = button.classList.contains(className) && button.closest('.markdown-card')?.querySelector(selector);
    if (target) act(target);
  }
}

function showPicture(button: Element): void {
  const picture = button.querySelector('template')?.content.querySelector('img');
  if (!picture) return;
  button.replaceWith(picture);
  // One of a network share
  if (/^file:/i.test(picture.src)) void loadLocalImage(picture);
}

function toggleDisclosure(details: Element): void {
  details.toggleAttribute('open');
}

async function copyCode(button: Element): Promise<void> {
  if (!(await copy(button.getAttribute('data-code')))) return;
  const showCopied = (copied: boolean) => {
    button.toggleAttribute('data-copied', copied);
    button.querySelector('.code-copy-text')?.replaceChildren(i18n.t(copied ? 'common.copied' : 'common.copy'));
  };
  showCopied(true);
  setTimeout(() => showCopied(false), COPIED_MS);
}

/** @returns False when the clipboard refuses, which is not reported. */
function copy(text: string | null): Promise<boolean> {
  return navigator.clipboard.writeText(text ?? '').then(
    () => true,
    () => false,
  );
}
