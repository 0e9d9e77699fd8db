import { useEffect } from 'react';

/**
 * Chromium keeps one list of steps for all fields of the page. Ctrl+Z on a button, or in a field without steps, would
 * take back the last text that was typed anywhere, such as an unsent prompt. The step stays for its own field.
 */
export function useUndoOnlyInFocus(): void {
  useEffect(() => {
    const handle = (event: InputEvent) => {
      if (event.inputType !== 'historyUndo' && event.inputType !== 'historyRedo') return;
      if (event.target === document.activeElement) return;
      event.preventDefault();
      // Fields with steps of their own would still carry it out.
      event.stopPropagation();
    };
    window.addEventListener('beforeinput', handle, { capture: true });
    return () => window.removeEventListener('beforeinput', handle, { capture: true });
  }, []);
}
