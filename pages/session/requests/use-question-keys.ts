import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { hasOpenLayer } from '../../shell/kit/escape.ts';
import { areKeysForWebPage } from '../../shell/kit/stray-typing.ts';
import { endKeyNotice, isKeyNotice } from './notice-time.ts';
import type { QuestionForm } from './use-question-form.ts';

const TEXT_FIELD = 'input, textarea, [contenteditable]';
/** The request covers it, and the user sees only the highlighted option. */
const EMPTY_COMPOSER = '[data-composer]:not([data-draft])';
const OPTION = '[data-question-option]';
const CONTROL = 'button, a[href], select, summary, [role="button"], [role="menuitem"], [role="option"], [role="tab"]';

/**
 * Lets the user answer with arrows, Enter and Escape without focusing the bar first. Since these keys answer or reject
 * for good, the bar only takes those that nothing else on the page has a use for.
 */
export function useQuestionKeys(bar: RefObject<HTMLElement | null>, form: QuestionForm, enabled: boolean): void {
  /** The sub-question over which the user has typed a text that no field has taken. The Enter key after it answers nothing. */
  const lostTextAt = useRef<number | null>(null);
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing({ nativeEvent: event }) || !bar.current || areKeysForWebPage()) return;
    const { key, target, altKey, ctrlKey, metaKey } = event;
    const isText = [...key].length === 1 && key !== ' ' && !altKey && !ctrlKey && !metaKey;
    const isBeside = target === document.body || (target instanceof Element && bar.current.contains(target));
    if (isText && isBeside && !(target as Element).closest(TEXT_FIELD)) lostTextAt.current = form.index;
    const isArrow = key.startsWith('Arrow');
    if (isArrow) lostTextAt.current = null;
    const action = actionOf(event, form);
    if (!action || isCovered(bar.current)) return;
    event.preventDefault();
    if (isArrow) {
      endKeyNotice();
      // The Enter key that follows picks the highlighted option, and not the button that had the focus.
      if (!(target as Element).closest(OPTION)) bar.current.focus({ preventScroll: true });
    }
    if (!isKeyNotice() && (key !== 'Enter' || lostTextAt.current !== form.index)) action();
  });

  useEffect(() => {
    if (!enabled) return;
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, [enabled]);
}

function actionOf({ key, repeat, target }: KeyboardEvent, form: QuestionForm): (() => void) | undefined {
  const within = (selector: string) => target instanceof Element && target.closest(selector) !== null;
  // The pages of the side panel have their own keys, also where these do nothing at the moment, as on a board.
  if (within('[role="dialog"], [role="menu"], [data-side-panel]')) return undefined;
  // A key that is still held since it sent a prompt, gave an answer or closed something must not answer this question.
  if (key === 'Escape') return repeat || hasOpenLayer() ? undefined : form.close;
  if (within(TEXT_FIELD) && !(key.startsWith('Arrow') && within(EMPTY_COMPOSER))) return undefined;
  if (key === 'Enter') {
    if (within(CONTROL) && !within(OPTION)) return undefined;
    return () => repeat || form.pick(form.highlight);
  }
  const count = form.current?.options.length ?? 0;
  if (count === 0 || (key !== 'ArrowDown' && key !== 'ArrowUp')) return undefined;
  return () => form.setHighlight((form.highlight + (key === 'ArrowDown' ? 1 : count - 1)) % count);
}

/** Whether a dialog's mask or another view covers the bar. A bar that has just come up lets the mouse through to its dock. */
function isCovered(bar: HTMLElement): boolean {
  const { x, y, width, height } = bar.getBoundingClientRect();
  return !bar.parentElement?.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}
