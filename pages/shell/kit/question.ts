import { useRef } from 'react';
import { type Confirmation, useConfirm } from './confirm.tsx';

type Question = Omit<Confirmation, 'onConfirm' | 'onCancel'>;

/**
 * Gives a function that asks and resolves to whether the user agrees. While its last question is open, it does not ask
 * again and answers null.
 */
export function useQuestion(): (question: Question) => Promise<boolean> | null {
  const confirm = useConfirm();
  const asking = useRef(false);
  return (question) => {
    if (asking.current) return null;
    asking.current = true;
    return new Promise((resolve) => {
      const answer = (agreed: boolean) => {
        asking.current = false;
        resolve(agreed);
      };
      confirm({
        ...question,
        async onConfirm() {
          answer(true);
          return true;
        },
        onCancel: () => answer(false),
      });
    });
  };
}
