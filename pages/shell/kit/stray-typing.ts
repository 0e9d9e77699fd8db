import { useEffect, useEffectEvent } from 'react';
import { isComposing } from '../base/composition.ts';
import { hasOpenLayer, KIT_LAYER } from './escape.ts';

/** What may have the focus although the user does not write there: a clicked control that keeps it, or nothing. */
const NO_FIELD = 'body, button, a, summary';
/** These have keys of their own, such as a board's shortcuts. */
const OWN_KEYS = `[data-side-panel], ${KIT_LAYER}`;

/**
 * Text that is typed while nothing takes it goes to the page's composer. Many buttons go away with a click or keep the
 * focus, and the first words after it would be lost.
 */
export function useStrayTyping(focusComposer: () => unknown): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, defaultPrevented } = event;
    // Space presses buttons and scrolls.
    const entersText = [...key].length === 1 && key !== ' ' && !altKey && !ctrlKey && !metaKey;
    if (!entersText || defaultPrevented || isComposing({ nativeEvent: event }) || hasOpenLayer()) return;
    const { activeElement } = document;
    if (!activeElement?.matches(NO_FIELD) || activeElement.closest(OWN_KEYS)) return;
    // The key's letter goes to whatever has the focus after this event.
    focusComposer();
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', hear);
    return () => window.removeEventListener('keydown', hear);
  }, []);
}
