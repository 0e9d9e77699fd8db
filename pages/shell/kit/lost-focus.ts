import { useEffect } from 'react';
import { onWindowEvent } from '../base/window-events.ts';

const STOPS = 'a[href], button, input, select, summary, textarea, [tabindex]';
/** Within this time other code may move the focus itself, for example a dialog that closes. */
const PATIENCE_MS = 200;
/** When a whole page is replaced, the next one may have to load first. */
const MAX_ATTEMPTS = 25;
const DIALOG = '[role="dialog"]';

/**
 * A button often disappears with the work that it has done, or is disabled meanwhile. Its keyboard user would no longer see
 * where they are, so the button takes the focus again, or else the first control that is left in its surroundings.
 */
export function useLostFocus(): void {
  useEffect(() => {
    let byKeyboard = false;
    let timer: number | undefined;
    /** Those of the last control that had the focus. */
    let lastSurroundings: HTMLElement[] = [];
    /** Those of the control that opened a dialog. It may be gone when the dialog closes, like the row of a deleted item. */
    const behindDialog = new WeakMap<Element, HTMLElement[]>();
    const surroundingsOf = (element: HTMLElement) => {
      const around = ancestorsOf(element);
      const dialog = around.at(-1);
      return dialog ? [...around, ...(behindDialog.get(dialog) ?? [])] : [];
    };
    const hearFocus = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return;
      // The composer of the next session takes the focus by itself, however late that session is loaded.
      byKeyboard = target.matches(':focus-visible') && !target.isContentEditable;
      const dialog = target.closest(DIALOG);
      if (dialog && !behindDialog.has(dialog)) behindDialog.set(dialog, lastSurroundings);
      const surroundings = surroundingsOf(target);
      if (surroundings.length > 0) lastSurroundings = surroundings;
    };
    // This event comes while the element is still in the document.
    const hearBlur = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !byKeyboard || !(target instanceof HTMLElement)) return;
      const surroundings = surroundingsOf(target);
      const wasDisabled = target.matches(':disabled');
      const attempt = (number: number) => {
        timer = window.setTimeout(() => {
          if (document.activeElement !== document.body) return;
          const remains = target.checkVisibility();
          if (remains && !wasDisabled) return;
          const next = remains ? stopIn([target]) : firstStopIn(surroundings);
          // A view that has just appeared puts the focus into its own field one frame later.
          if (next) requestAnimationFrame(() => document.activeElement === document.body && next.focus());
          else if (number < MAX_ATTEMPTS) attempt(number + 1);
        }, PATIENCE_MS);
      };
      window.clearTimeout(timer);
      attempt(1);
    };
    // So does that of a session that is opened from a dialog.
    const stopHearing = onWindowEvent('halden:gotoSession', (session) => {
      if (session) byKeyboard = false;
    });
    document.addEventListener('focusin', hearFocus);
    document.addEventListener('focusout', hearBlur);
    return () => {
      window.clearTimeout(timer);
      stopHearing();
      document.removeEventListener('focusin', hearFocus);
      document.removeEventListener('focusout', hearBlur);
    };
  }, []);
}

/** The elements around this one, the nearest first, up to its dialog or the page's main part. */
function ancestorsOf(element: HTMLElement): HTMLElement[] {
  const around: HTMLElement[] = [];
  for (let each = element.parentElement; each; each = each.parentElement) {
    around.push(each);
    if (each.matches(`${DIALOG}, main, aside`)) return around;
  }
  return [];
}

function firstStopIn(surroundings: HTMLElement[]): HTMLElement | undefined {
  return stopIn(
    surroundings.filter((each) => each.isConnected).flatMap((each) => [...each.querySelectorAll<HTMLElement>(STOPS)]),
  );
}

function stopIn(controls: HTMLElement[]): HTMLElement | undefined {
  return controls.find((each) => each.tabIndex >= 0 && !each.matches(':disabled, [inert] *') && each.checkVisibility());
}
