/*
 * Decides from the panel, its active tab and the agent's browsing state whether the browser sits
 * in the work panel's slot, floats or is hidden, and works out the rectangle for it. `inPanel` and
 * `floating` exclude each other, since one needs the panel open and the other needs it closed. The
 * rectangles come from layout effects that measure the elements behind the returned refs, so the
 * caller must attach those refs; without the elements nothing is measured.
 */
import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { FloatingBrowserProps } from '../../../side-panels/browser/floating-browser.tsx';
import { focusPageAfter } from '../../../side-panels/browser/focus-shown-page.ts';
import { hasPageUrl } from '../../../side-panels/model/browser/browser-address.ts';
import {
  type Bounds,
  belowTitleBar,
  clampFloatingRect,
  defaultFloatingRect,
  floatingBounds,
  INITIAL_FLOATING_RECT,
  keepIfEqual,
  positionOf,
  type Rect,
  slotRect,
} from '../../../side-panels/model/browser/floating-rect.ts';
import { activeTabOf } from '../../../side-panels/model/browser/panel-tabs.ts';
import { reportBounds } from '../../../side-panels/model/browser/view-bounds.ts';
import type { SidePanelState } from '../../../side-panels/model/side-panel-store.ts';
import type { Browsing } from './use-agent-browsing.ts';

type ElementRef = RefObject<HTMLElement | null>;

/** Where the session's browser is shown: in the work panel, floating over the conversation, or not at all. */
export function useBrowserPlacement(panel: SidePanelState, browsing: Browsing, visible: boolean) {
  const { scope } = panel;
  const tab = activeTabOf(panel);
  const inPanel = visible && panel.open && panel.tab === 'browser';
  const floating = visible && !panel.open && browsing.active && !browsing.dismissed && hasPageUrl(tab?.url);

  const outerRef = useRef<HTMLDivElement>(null);
  const sessionAreaRef = useRef<HTMLDivElement>(null);
  const hostRef = useRef<HTMLDivElement>(null);
  // State and not a ref: the setter serves as the ref callback, so a slot that mounts or unmounts
  // causes a render and restarts the measuring.
  const [slot, browserSlotRef] = useState<HTMLElement | null>(null);
  const panelRect = useSlotRect(inPanel ? slot : null, outerRef);
  const [rect, setRect] = useFloatingRect(floating ? scope.sessionId : null, sessionAreaRef, outerRef);
  const floatingViewRect = useMemo(() => belowTitleBar(rect), [rect]);

  const floatingProps: FloatingBrowserProps | false = floating && {
    rect,
    url: tab?.url ?? '',
    isLoading: tab?.isLoading ?? false,
    sessionAreaRef,
    outerRef,
    onRectChange: setRect,
    onDragMove(moved) {
      // Moves the element directly, without a render for each step of the drag; the `rect` state
      // is left to `onRectChange`. The bounds are reported afterwards, because that call gets the
      // element and not the moved rectangle.
      if (hostRef.current) Object.assign(hostRef.current.style, positionOf(belowTitleBar(moved)));
      reportBounds(hostRef.current, scope);
    },
    onClickReturn() {
      panel.setTab('browser');
      panel.setOpen(true);
      void focusPageAfter();
    },
    onClose: () => scope.sessionId && browsing.tracker.dismiss(scope.sessionId),
  };
  // The work panel shows its error page in the place of a page that failed.
  const viewRect = floating ? floatingViewRect : inPanel && !tab?.error ? panelRect : null;
  const hostProps = { ref: hostRef, state: panel, rect: viewRect, floating };
  return { outerRef, sessionAreaRef, browserSlotRef, floatingProps, hostProps };
}

function useSlotRect(slot: HTMLElement | null, outerRef: ElementRef): Rect | null {
  const [rect, setRect] = useState<Rect | null>(null);
  useLayoutEffect(() => {
    const outer = outerRef.current;
    // Clearing the old rectangle keeps a closed panel from leaving a stale place behind for its
    // next opening.
    if (!slot || !outer) return setRect(null);
    return followSizes([slot, outer], () => {
      const measured = slotRect(slot, outer);
      // A measurement without a result leaves the last rectangle in place.
      if (measured) setRect((old) => keepIfEqual(old, measured));
    });
  }, [slot, outerRef]);
  return rect;
}

/** Starts in the corner for each session, and then stays where the user drags it, as far as there is room. */
function useFloatingRect(floatingSessionId: string | null, sessionAreaRef: ElementRef, outerRef: ElementRef) {
  const [rect, setRect] = useState(INITIAL_FLOATING_RECT);
  // The session that was placed last. It outlives a hidden window, so the same session finds its
  // window where it was, while a switch from A to B and back starts A in the corner again.
  const placedFor = useRef<string>(null);
  useLayoutEffect(() => {
    const [area, outer] = [sessionAreaRef.current, outerRef.current];
    if (!floatingSessionId || !area || !outer) return;
    return followSizes([area], () => {
      const bounds = floatingBounds(area, outer);
      // An area without size gives no usable place. Leaving before `placedFor` is set lets the
      // first real measurement still choose the corner.
      if (bounds.width === 0 || bounds.height === 0) return;
      // Later measurements only pull the window back inside the new bounds.
      if (placedFor.current === floatingSessionId) setRect((old) => keepIfEqual(old, clampFloatingRect(old, bounds)));
      else setRect(defaultFloatingRect(aboveComposer(bounds, area)));
      placedFor.current = floatingSessionId;
    });
  }, [floatingSessionId, sessionAreaRef, outerRef]);
  return [rect, setRect] as const;
}

/** The button that stops the agent must stay in reach, as long as the window finds enough room above it. */
function aboveComposer(bounds: Bounds, area: Element): Bounds {
  const dockTop = area.querySelector('[data-request-dock]')?.getBoundingClientRect().top;
  const dockHeight = dockTop === undefined ? 0 : area.getBoundingClientRect().bottom - dockTop;
  // Takes the dock's height off the room, but not below the initial height of the window, and
  // never exceeds the real bounds. If the initial height were 300 and the dock 200, bounds of 800
  // would give 600, while bounds of 400 would give 300, which overlaps the dock by 100.
  const height = Math.min(bounds.height, Math.max(bounds.height - dockHeight, INITIAL_FLOATING_RECT.height));
  return { ...bounds, height, bottom: bounds.top + height };
}

/** Measures now and after each change of size. Returns the function that ends this. */
function followSizes(elements: Element[], measure: () => void): () => void {
  // Measured at once, so that a layout effect has its rectangle before the browser paints; the
  // observer reports later.
  measure();
  const sizes = new ResizeObserver(measure);
  for (const element of elements) sizes.observe(element);
  return () => sizes.disconnect();
}
