import { useConfirm } from '../../shell/kit/confirm.tsx';

/** Gives a function that asks before something is lost. The details below show how the action goes on. */
export function useQuestion(): (text: string, confirmText: string, action: () => void) => void {
  const confirm = useConfirm();
  return (text, confirmText, action) => {
    // The text is a question and then what follows from it.
    const [title = text, description] = text.split(/(?<=[?？])\s*/);
    const onConfirm = async () => {
      action();
      return true;
    };
    confirm({ title, description, confirmText, danger: true, onConfirm });
  };
}
