import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/** Elements in which the user may be typing. */
const BUSY_PLACES = 'input, textarea, [contenteditable], [role="dialog"] *';

/** Focuses a field when it becomes usable, also after it was disabled. Does nothing while the user types elsewhere. */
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
