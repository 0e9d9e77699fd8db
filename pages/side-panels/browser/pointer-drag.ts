import type { PointerEvent as PressEvent } from 'react';

interface DragOptions {
  /** The page's cursor during the drag. */
  cursor: string;
  /** Called with the pointer's distance from its start. */
  onMove(offsetX: number, offsetY: number): void;
  /** `released` is false when something else ended the drag. */
  onEnd(released: boolean): void;
}

/** Follows the pointer of a press until it is released or lost. Returns the function that ends the drag early. */
export function startPointerDrag(press: PressEvent<HTMLElement>, { cursor, onMove, onEnd }: DragOptions): () => void {
  const { currentTarget: handle, pointerId, clientX, clientY } = press;
  const { style } = document.body;
  const before = { cursor: style.cursor, userSelect: style.userSelect };
  const listening = new AbortController();

  const end = (released = false) => {
    if (listening.signal.aborted) return;
    listening.abort();
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    Object.assign(style, before);
    onEnd(released);
  };
  const onPointer = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    if (event.type === 'pointermove') onMove(event.clientX - clientX, event.clientY - clientY);
    else end(event.type === 'pointerup');
  };

  handle.setPointerCapture(pointerId);
  Object.assign(style, { cursor, userSelect: 'none' });
  for (const type of ['pointermove', 'pointerup', 'pointercancel', 'lostpointercapture'] as const) {
    handle.addEventListener(type, onPointer, listening);
  }
  window.addEventListener('blur', () => end(), listening);
  document.addEventListener('visibilitychange', () => end(), listening);
  return () => end();
}
