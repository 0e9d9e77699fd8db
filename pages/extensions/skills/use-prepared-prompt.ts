import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';

/** The composer replaces its text when the session changes, so the prompt must come after that. */
const PREFILL_DELAY_MS = 400;

/** Gives a function that opens the new-session view with a text in its composer. */
export function usePreparedPrompt(): (text: string) => void {
  const { gotoSession } = useHaldenApp();
  return (text) => {
    gotoSession(null);
    // Not cancelled with the view that asked: going to the session unmounts it.
    setTimeout(() => dispatchWindowEvent('composer:prefill', text), PREFILL_DELAY_MS);
  };
}
