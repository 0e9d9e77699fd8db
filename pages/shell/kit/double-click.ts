import { useEffect } from 'react';

/** Pointer events are not among them: they do not count the clicks. */
const MOUSE_EVENTS = ['mousedown', 'mouseup', 'click', 'dblclick'] as const;

/** Menus, the browser's own dialogs, and what is drawn beside the page: the kit's dialogs and popups. */
const LAYER = '[role="menu"], dialog, body > *';

/** What a press acts on. Text is not among them: a double click there selects a word. */
const CONTROL = 'a, button, input, textarea, [role="button"], [contenteditable]';

/** What opens and closes something. A double click would do both. */
const TOGGLE = '[aria-expanded], summary';

/**
 * For users who double-click every button. When the first click opens or closes a dialog or menu, removes a row or moves
 * the buttons of a panel, the second one hits what has come under the pointer, which the user did not mean: it does
 * nothing. Nor does it close again the menu, panel or details whose button was clicked. All other double clicks stay as
 * they are, so that a button can be pressed quickly several times.
 */
export function useDoubleClicks(): void {
  useEffect(() => {
    let pressed: Element | null = null;
    let pressedControl: Element | null = null;
    const hear = (event: MouseEvent) => {
      if (!(event.target instanceof Element)) return;
      const layer = event.target.closest(LAYER);
      const control = event.target.closest(CONTROL);
      if (event.detail > 1) {
        const isSame = layer === pressed && (!pressedControl || control === pressedControl);
        // A name in a row that opens and closes can be edited by a double click.
        const isSecondToggle = event.type === 'click' && event.target.closest(TOGGLE);
        if (isSame && !isSecondToggle && !event.target.closest('button[aria-haspopup]')) return;
        // The default action of a press would take the focus from the dialog's first field.
        event.preventDefault();
        event.stopImmediatePropagation();
      } else if (event.type === 'mousedown') {
        pressed = layer;
        pressedControl = control;
      }
    };
    for (const type of MOUSE_EVENTS) window.addEventListener(type, hear, true);
    return () => {
      for (const type of MOUSE_EVENTS) window.removeEventListener(type, hear, true);
    };
  }, []);
}
