import { useEffect } from 'react';

const FORM = 'form, [role="dialog"]';

/**
 * Chromium keeps one list of steps for all fields of the page. Ctrl+Z on a button would take back the last text that was
 * typed anywhere, such as an unsent prompt. The step stays for its own field. From one text field to another of the same
 * form it is carried out, because the earlier steps would be out of reach behind it.
 */
export function useUndoOnlyInFocus(): void {
  useEffect(() => {
    const handle = (event: InputEvent) => {
      if (event.inputType !== 'historyUndo' && event.inputType !== 'historyRedo') return;
      const focused = document.activeElement;
      if (event.target === focused) return;
      const form = event.target instanceof Element && event.target.closest(FORM);
      if (form && focused?.matches(':read-write') && focused.closest(FORM) === form) return;
      event.preventDefault();
      // Fields with steps of their own would still carry it out.
      event.stopPropagation();
    };
    window.addEventListener('beforeinput', handle, { capture: true });
    return () => window.removeEventListener('beforeinput', handle, { capture: true });
  }, []);
}
