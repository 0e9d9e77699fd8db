import { type RefObject, useEffect } from 'react';
import { LINK_FIELD } from './canvas-popups.ts';

/**
 * The canvas takes the keyboard whenever a text on it is finished, also when a press elsewhere finishes the text. The
 * text is therefore finished before the browser gives the keyboard to what was pressed. Otherwise a prompt that is typed
 * next would be lost, and its letters would act as the canvas's shortcuts.
 *
 * An address in the link field is finished too. The canvas stores it only at Enter and at a press on the drawing, so it
 * would be lost with the board's page.
 */
export function useTextFinishedByPressOutside(board: RefObject<Element | null>): void {
  useEffect(() => {
    const handle = ({ target }: Event) => {
      const canvas = board.current;
      if (!canvas || !(target instanceof Node) || canvas.contains(target)) return;
      const { activeElement } = document;
      if (activeElement instanceof HTMLTextAreaElement && canvas.contains(activeElement)) activeElement.blur();
      // The Tab key may have moved the focus from the field to its buttons.
      const link = canvas.querySelector(`${LINK_FIELD} input`);
      link?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    };
    document.addEventListener('pointerdown', handle, true);
    return () => document.removeEventListener('pointerdown', handle, true);
  }, [board]);
}
