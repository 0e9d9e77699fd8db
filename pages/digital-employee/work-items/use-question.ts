import { useConfirm } from '../../shell/kit/confirm.tsx';

/** Returns a function that asks before data is lost. The question closes at once, and the details show the progress. */
export function useQuestion(): (text: string, confirmText: string, action: () => void) => void {
  const confirm = useConfirm();
  return (text, confirmText, action) => {
    // The catalogue's text contains the question and, after it, the consequences.
    const [title = text, description] = text.split(/(?<=[?？])\s*/);
    const onConfirm = async () => {
      action();
      return true;
    };
    confirm({ title, description, confirmText, danger: true, onConfirm });
  };
}
