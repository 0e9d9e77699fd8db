import { useEffect } from 'react';

const STOPS = 'a[href], button, input, select, summary, textarea, [tabindex]';
/** Within this time other code may move the focus itself, for example a dialog that closes. */
const PATIENCE_MS = 200;
/** When a whole page is replaced, the next one may have to load first. */
const MAX_ATTEMPTS = 25;

/**
 * A button often disappears with the work that it has done. Its keyboard user would no longer see where they are, so the
 * first control that is left in its surroundings takes the focus.
 */
export function useLostFocus(): void {
  useEffect(() => {
    let byKeyboard = false;
    let timer: number | undefined;
    const hearFocus = ({ target }: FocusEvent) => {
      // The composer of the next session takes the focus by itself, however late that session is loaded.
      byKeyboard = target instanceof HTMLElement && target.matches(':focus-visible') && !target.isContentEditable;
    };
    // This event comes while the element is still in the document.
    const hearBlur = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget || !byKeyboard || !(target instanceof HTMLElement)) return;
      const surroundings = surroundingsOf(target);
      const attempt = (number: number) => {
        timer = window.setTimeout(() => {
          if (document.activeElement !== document.body || target.checkVisibility()) return;
          const next = firstStopIn(surroundings);
          // A view that has just appeared puts the focus into its own field one frame later.
          if (next) requestAnimationFrame(() => document.activeElement === document.body && next.focus());
          else if (number < MAX_ATTEMPTS) attempt(number + 1);
        }, PATIENCE_MS);
      };
      window.clearTimeout(timer);
      attempt(1);
    };
    document.addEventListener('focusin', hearFocus);
    document.addEventListener('focusout', hearBlur);
    return () => {
      window.clearTimeout(timer);
      document.removeEventListener('focusin', hearFocus);
      document.removeEventListener('focusout', hearBlur);
    };
  }, []);
}

/** The elements around this one, the nearest first, up to its dialog or the page's main part. */
function surroundingsOf(element: HTMLElement): HTMLElement[] {
  const around: HTMLElement[] = [];
  for (let each = element.parentElement; each; each = each.parentElement) {
    around.push(each);
    if (each.matches('[role="dialog"], main, aside')) return around;
  }
  return [];
}

function firstStopIn(surroundings: HTMLElement[]): HTMLElement | undefined {
  return surroundings
    .filter((each) => each.isConnected)
    .flatMap((each) => [...each.querySelectorAll<HTMLElement>(STOPS)])
    .find((each) => each.tabIndex >= 0 && !each.matches(':disabled, [inert] *') && each.checkVisibility());
}
