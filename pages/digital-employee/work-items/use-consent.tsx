import { useConfirm } from '../../shell/kit/confirm.tsx';

/**
 * Returns a function that shows the host's question about programs or services of the project.
 * @param action Called with the question when the user says yes.
 */
export function useConsent(): (name: string, question: string, action: (allowed: string) => void) => void {
  const confirm = useConfirm();
  return (name, question, action) => {
    const onConfirm = async () => {
      action(question);
      return true;
    };
    const details = <p className="max-h-58 overflow-y-auto whitespace-pre-line text-ink-2 wrap-anywhere">{question}</p>;
    confirm({ title: name, details, confirmText: name, onConfirm });
  };
}
