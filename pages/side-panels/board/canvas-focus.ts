import type { BoardDocument } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { type PointerEvent, type RefObject, useEffect } from 'react';

/** These give the focus back by themselves when they close. */
const POPUP = '[role="dialog"], [data-radix-popper-content-wrapper]';

export function focusCanvas(board: Element | null): void {
  board?.querySelector<HTMLElement>('.excalidraw-container')?.focus();
}

/** Whether what the user pastes is meant for the drawing, and not for a field on it. */
export function takesPaste(board: Element | null): boolean {
  const { activeElement } = document;
  return board?.contains(activeElement) === true && !activeElement?.matches('input, textarea');
}

/**
 * The menu that has created the board leaves the keyboard to its own button. A text that the user is writing meanwhile
 * keeps it.
 */
export function focusNewBoard(board: Element | null, { revision, metadata }: BoardDocument): void {
  if (revision > 1 || fieldsOf(metadata.createdBy).type !== 'user') return;
  if (!document.activeElement?.matches('input, textarea, [contenteditable]')) focusCanvas(board);
}

/**
 * The canvas removes the page's selection as soon as it is pressed, and a prompt could no longer tell where its caret
 * was. The prompt therefore loses the focus before that.
 */
export function leavePrompt({ target, currentTarget }: PointerEvent<HTMLElement>): void {
  const { activeElement } = document;
  if (!(target instanceof HTMLCanvasElement) || currentTarget.contains(activeElement)) return;
  if (activeElement instanceof HTMLElement) activeElement.blur();
}

/**
 * A click hides or disables some of the canvas's buttons, such as the one that deletes the selection. The page would
 * have the focus then: Ctrl+Z would take back the text of the prompt, and a shortcut's letter would be written there.
 */
export function useFocusKeptOnCanvas(board: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const canvas = board.current;
    const handle = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !(target instanceof HTMLButtonElement) || target.closest(POPUP)) return;
      // The browser reports a removed button before it is gone.
      queueMicrotask(() => {
        const isGone = target.disabled || !target.checkVisibility();
        if (isGone && document.activeElement === document.body) focusCanvas(canvas);
      });
    };
    canvas?.addEventListener('focusout', handle);
    return () => canvas?.removeEventListener('focusout', handle);
  }, [board]);
}
