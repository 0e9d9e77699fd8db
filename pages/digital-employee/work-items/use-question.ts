import { useConfirm } from '../../shell/kit/confirm.tsx';

type Ask = (text: string, confirmText: string, action: () => void, warning?: string) => void;

/** Returns a function that asks before data is lost. The question closes at once, and the details show the progress. */
export function useQuestion(): Ask {
  const confirm = useConfirm();
  return (text, confirmText, action, warning) => {
    // The catalogue's text contains the question and, after it, the consequences.
    const [title = text, consequences] = text.split(/(?<=[?？])\s*/);
    const description = [consequences, warning].filter(Boolean).join('\n');
    const onConfirm = async () => {
      action();
      return true;
    };
    confirm({ title, description, confirmText, danger: true, onConfirm });
  };
}
