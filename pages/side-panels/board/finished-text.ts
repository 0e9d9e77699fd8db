import { type RefObject, useEffect } from 'react';

/**
 * The canvas takes the keyboard whenever a text on it is finished, also when a press elsewhere finishes the text. The
 * text is therefore finished before the browser gives the keyboard to what was pressed. Otherwise a prompt that is typed
 * next would be lost, and its letters would act as the canvas's shortcuts.
 */
export function useTextFinishedByPressOutside(board: RefObject<Element | null>): void {
  useEffect(() => {
    const handle = ({ target }: Event) => {
      const { activeElement } = document;
      if (!(activeElement instanceof HTMLTextAreaElement) || !board.current?.contains(activeElement)) return;
      if (target instanceof Node && !board.current.contains(target)) activeElement.blur();
    };
    document.addEventListener('pointerdown', handle, true);
    return () => document.removeEventListener('pointerdown', handle, true);
  }, [board]);
}
