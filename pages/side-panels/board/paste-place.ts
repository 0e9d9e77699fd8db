import { type RefObject, useEffect } from 'react';
import { takesPaste } from './canvas-focus.ts';

/**
 * The canvas pastes only while the pointer is over the drawing, and knows the pointer only from its moves. In a board that
 * was just created or opened, it is mostly still where the menu was. What is pasted then goes to the middle of the drawing.
 */
export function usePasteWithoutPointer(board: RefObject<Element | null>): void {
  useEffect(() => {
    let pointer = { clientX: 0, clientY: 0 };
    const listening = new AbortController();
    const { signal } = listening;
    // On the document like the canvas, so that both know the same place.
    document.addEventListener('pointermove', ({ clientX, clientY }) => (pointer = { clientX, clientY }), { signal });
    const handle = () => {
      const drawing = board.current?.querySelector('canvas.interactive');
      if (!drawing || !takesPaste(board.current)) return;
      if (document.elementFromPoint(pointer.clientX, pointer.clientY) === drawing) return;
      const area = drawing.getBoundingClientRect();
      const middle = { clientX: area.x + area.width / 2, clientY: area.y + area.height / 2 };
      board.current?.dispatchEvent(new PointerEvent('pointermove', { ...middle, bubbles: true }));
    };
    // Before the canvas, which listens on the document.
    window.addEventListener('paste', handle, { capture: true, signal });
    return () => listening.abort();
  }, [board]);
}
