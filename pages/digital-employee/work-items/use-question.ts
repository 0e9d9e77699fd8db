import type { ReactNode } from 'react';
import { useConfirm } from '../../shell/kit/confirm.tsx';

type Ask = (text: string, confirmText: string, action: () => void, details?: ReactNode) => void;

/** Returns a function that asks before data is lost. The question closes at once, and the details show the progress. */
export function useQuestion(): Ask {
  const confirm = useConfirm();
  return (text, confirmText, action, details) => {
    // The catalogue's text contains the question and, after it, the consequences.
    const [title = text, description] = text.split(/(?<=[?？])\s*/);
    const onConfirm = async () => {
      action();
      return true;
    };
    confirm({ title, description, details, confirmText, danger: true, onConfirm });
  };
}
