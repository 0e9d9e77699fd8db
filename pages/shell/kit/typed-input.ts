import { useRef } from 'react';
import { useTranslation } from '../base/translation.ts';
import { useConfirm } from './confirm.tsx';

export interface TypedInput {
  /** Belongs on the element around the fields. */
  onInput(): void;
  /** Runs `close` at once while nothing has been typed, and else only if the user agrees to lose it. */
  leave(close: () => void): void;
}

/**
 * For forms that Escape, a click beside them or a "back" button closes: none of these may discard what was typed.
 * @param typedBefore Whether the form opens with a text that the user has typed earlier.
 */
export function useTypedInput(typedBefore = false): TypedInput {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const typed = useRef(typedBefore);
  return {
    onInput() {
      typed.current = true;
    },
    leave(close) {
      if (!typed.current) return close();
      confirm({
        danger: true,
        title: t('common.discardTitle'),
        description: t('common.discardDescription'),
        confirmText: t('common.discard'),
        cancelText: t('common.keepEditing'),
        async onConfirm() {
          typed.current = false;
          close();
          return true;
        },
      });
    },
  };
}
