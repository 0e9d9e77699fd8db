import type { KeyboardEvent } from 'react';

/** A borderless button of the composer's toolbar. In the toolbar's icon layout it is a square without its labels. */
export const CONTROL =
  'flex h-7 min-w-7 shrink-0 items-center justify-center gap-1.5 whitespace-nowrap rounded-6 px-2 text-ink-2 text-row transition-colors enabled:hover:bg-hover enabled:hover:text-ink-1 disabled:text-off aria-expanded:bg-selected aria-expanded:text-ink-1 in-data-[layout=icon]:px-0 in-data-[layout=icon]:*:data-composer-label:hidden';

/** A panel that opens above a toolbar button. */
export const PANEL =
  'absolute bottom-full z-20 mb-1.5 animate-fade-in rounded-8 bg-raised text-ink-1 text-row shadow-floating';

export const PANEL_ROW =
  'flex h-8 w-full shrink-0 items-center gap-2 rounded-6 px-2.5 text-left -outline-offset-2 hover:bg-hover';

/** With Arrow Down and Arrow Up, the focus moves through the fields and buttons of the element with this handler. */
export function moveFocusByArrows(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || event.nativeEvent.isComposing) return;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, button:enabled:not([tabindex="-1"])')];
  const position = stops.findIndex((stop) => stop.matches(':focus'));
  stops.at((position + step) % stops.length)?.focus();
}

/** As a `ref`: the element takes the focus when it appears. */
export function focusOnMount(element: HTMLElement | null): void {
  element?.focus({ preventScroll: true });
}
