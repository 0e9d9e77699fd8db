/*
 * Links citation badges to search results and shows the result under the pointer as a tooltip in
 * the body. The listeners sit on the root, so badges rendered later work too. Each attachment
 * keeps at most one tooltip, because showing starts with hiding.
 */
import type { SearchResult } from '@velmor/shared/search-result';

const GAP_PX = 6;
const WINDOW_MARGIN_PX = 8;

/** The cited page of the badge around an element. */
export function citedPageAt(element: Element, refererList: readonly SearchResult[]): SearchResult | undefined {
  // The badge's index is compared with the result's `id`, not with its position in the list.
  const index = element.closest('.referer-badge[data-referer-index]')?.getAttribute('data-referer-index');
  return index ? refererList.find(({ id }) => id === Number(index)) : undefined;
}

/** Shows the cited page while the pointer is over a badge, until the returned function is called. */
export function attachCitationTooltip(root: HTMLElement, refererList: readonly SearchResult[]): () => void {
  let tooltip: HTMLElement | undefined;
  const hide = () => tooltip?.remove();

  function show({ target }: PointerEvent): void {
    // `pointerover` bubbles, so moving from a badge to plain text inside the root also ends here
    // and removes the tooltip.
    hide();
    if (!(target instanceof Element)) return;
    const page = citedPageAt(target, refererList);
    if (!page) return;
    // It has to be in the document before its width can be measured. With a left edge of 900, a
    // window of 1000 and a width of 300, it moves to 692.
    const shown = document.body.appendChild(tooltipOf(page));
    const { left, bottom } = target.getBoundingClientRect();
    shown.style.left = `${Math.min(left, window.innerWidth - shown.offsetWidth - WINDOW_MARGIN_PX)}px`;
    shown.style.top = `${bottom + GAP_PX}px`;
    // One frame later, so that a transition has a state to start from.
    requestAnimationFrame(() => shown.classList.add('visible'));
    tooltip = shown;
  }

  root.addEventListener('pointerover', show);
  root.addEventListener('pointerleave', hide);
  return () => {
    root.removeEventListener('pointerover', show);
    root.removeEventListener('pointerleave', hide);
    hide();
  };
}

function tooltipOf({ siteIcon, siteName, name, snippet }: SearchResult): HTMLElement {
  const site = divOf('rt-site', siteName);
  if (siteIcon)
    site.prepend(Object.assign(document.createElement('img'), { className: 'rt-icon', src: siteIcon, alt: '' }));
  const tooltip = divOf('referer-tooltip');
  tooltip.role = 'tooltip';
  tooltip.append(site, divOf('rt-title', name), divOf('rt-snippet', snippet));
  return tooltip;
}

/**
 * `textContent` keeps markup in a name or snippet as literal characters.
 */
function divOf(className: string, textContent = ''): HTMLElement {
  return Object.assign(document.createElement('div'), { className, textContent });
}
