import { useEffect } from 'react';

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
      const isPrompt = event.target instanceof HTMLElement && event.target.isContentEditable;
      if (!isPrompt && focused?.matches('input, textarea')) return;
      event.preventDefault();
      // Fields with steps of their own would still carry it out.
      event.stopPropagation();
    };
    window.addEventListener('beforeinput', handle, { capture: true });
    return () => window.removeEventListener('beforeinput', handle, { capture: true });
  }, []);
}
