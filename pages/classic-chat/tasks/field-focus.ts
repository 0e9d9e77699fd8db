import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/** Where the user may be typing something else. */
const BUSY_PLACES = 'input, textarea, [contenteditable], [role="dialog"] *';

/**
 * Puts the focus into a field as soon as it can be used, and again after each time that it was disabled. Somebody who is
 * typing elsewhere keeps it.
 */
export function useFieldFocus(field: RefObject<HTMLElement | null>, usable: boolean): void {
  const opened = useRef(false);
  const take = useEffectEvent(() => {
    const focused = document.activeElement;
    if (focused === document.body || (!opened.current && !focused?.matches(BUSY_PLACES))) field.current?.focus();
    opened.current = true;
  });
  useEffect(() => {
    if (usable) take();
  }, [usable]);
}
