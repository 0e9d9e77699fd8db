import { type RefObject, useEffect, useEffectEvent } from 'react';

type ElementRef = RefObject<Element | null>;

/** Reports a pointer press outside the element and the anchor that opened it. */
export function useClickOutside(
  elementRef: ElementRef,
  anchorRef: ElementRef | null,
  onOutside: () => void,
  enabled: boolean,
): void {
  const onPress = useEffectEvent(({ target }: PointerEvent) => {
    const element = elementRef.current;
    if (!element || !(target instanceof Node)) return;
    if (!element.contains(target) && !anchorRef?.current?.contains(target)) onOutside();
  });

  useEffect(() => {
    if (!enabled) return;
    const listener = (event: PointerEvent) => onPress(event);
    // While capturing, so that a view that stops the event cannot keep the menu open.
    window.addEventListener('pointerdown', listener, true);
    return () => window.removeEventListener('pointerdown', listener, true);
  }, [enabled]);
}
