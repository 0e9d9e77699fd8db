import { useEffect, useRef } from 'react';
import type { ComposerHandle } from '../../composer/composer.tsx';

/** The composer's handle. A composer that appears takes the focus, unless the user is working somewhere else. */
export function useComposerFocus(visible: boolean) {
  const composer = useRef<ComposerHandle>(null);
  useEffect(() => {
    const inUse = document.querySelector(':focus-visible, [role="dialog"] :focus, [role="menu"]:focus-within');
    if (visible && !inUse && !document.activeElement?.closest('[data-request-card]')) composer.current?.focus();
  }, [visible]);
  return composer;
}
