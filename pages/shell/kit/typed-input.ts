import { useRef } from 'react';
import { useTranslation } from '../base/translation.ts';
import { useConfirm } from './confirm.tsx';

interface TypedInput {
  /** Belongs on the element around the fields. */
  onInput(): void;
  /** Runs `close` at once while nothing has been typed, and else only if the user agrees to lose it. */
  leave(close: () => void): void;
}

/** For forms that Escape, a click beside them or a "back" button closes: none of these may discard what was typed. */
export function useTypedInput(): TypedInput {
  const ask = useDiscardQuestion();
  const typed = useRef(false);
  return {
    onInput() {
      typed.current = true;
    },
    leave(close) {
      if (!typed.current) return close();
      ask(() => {
        typed.current = false;
        close();
      });
    },
  };
}

/** Gives a function that asks the user before typed text is lost. */
export function useDiscardQuestion(): (discard: () => void, description?: string) => void {
  const { t } = useTranslation();
  const confirm = useConfirm();
  return (discard, description = t('common.discardDescription')) =>
    confirm({
      danger: true,
      title: t('common.discardTitle'),
      description,
      confirmText: t('common.discard'),
      cancelText: t('common.keepEditing'),
      async onConfirm() {
        discard();
        return true;
      },
    });
}
