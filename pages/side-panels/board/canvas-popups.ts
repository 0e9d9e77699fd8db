/* The canvas is made for a whole window. In the panel, its menu, link field and help need this. */
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import type { KeyboardEvent, MouseEvent, PointerEvent as PointerMove } from 'react';

export const LINK_FIELD = '.excalidraw-hyperlinkContainer';

/**
 * The canvas fits its context menu into the window only when it begins at the window's corner. In the panel, the menu
 * would be cut off at the right and at the bottom.
 */
export function keepMenuInside({ currentTarget }: MouseEvent<HTMLElement>): void {
  // The canvas draws the menu after this event, and before the next frame.
  requestAnimationFrame(() => keepInside(currentTarget.querySelector('.context-menu')?.parentElement));
}

/** The canvas places its link field above the middle of the element, also where that is beside the panel. */
export function keepLinkFieldInside(board: HTMLElement): void {
  keepInside(board.querySelector(LINK_FIELD));
}

function keepInside(box: Element | null | undefined): void {
  if (!(box instanceof HTMLElement) || !(box.offsetParent instanceof HTMLElement)) return;
  const { clientWidth, clientHeight } = box.offsetParent;
  const left = Math.max(0, Math.min(box.offsetLeft, clientWidth - box.offsetWidth));
  const top = Math.max(0, Math.min(box.offsetTop, clientHeight - box.offsetHeight));
  // The canvas keeps the box's own place up to date.
  box.style.translate = `${left - box.offsetLeft}px ${top - box.offsetTop}px`;
}

/**
 * The canvas closes its link field once the pointer has left the field and its element. It computes the field's place as
 * if the canvas began at the corner of the window, so it is told that the pointer is right above the element.
 */
export function keepLinkFieldOpen(event: PointerMove): void {
  const field = event.target instanceof Element && event.target.closest<HTMLElement>(LINK_FIELD);
  if (!field || event.buttons > 0) return;
  event.stopPropagation();
  const { left, top, height } = field.getBoundingClientRect();
  const [x = 0, y = 0] = field.style.translate.split(' ').map(Number.parseFloat);
  const clientX = left - x + Number.parseFloat(field.style.width) / 2;
  const clientY = top - y + height / 2;
  document.dispatchEvent(new PointerEvent('pointermove', { clientX, clientY, bubbles: true }));
}

/** The help closes itself only while it has the focus. Its links would take that, but they are hidden. */
export function closeHelp(event: KeyboardEvent, canvas: ExcalidrawImperativeAPI): void {
  if (event.key !== 'Escape' || canvas.getAppState().openDialog?.name !== 'help') return;
  event.stopPropagation();
  canvas.updateScene({ appState: { openDialog: null } });
}
