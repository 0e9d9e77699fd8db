import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { failureText } from '../../shell/base/failure-text.ts';
import { withoutGaps, withVisibleMarks } from '../../shell/base/text-values.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';

/**
 * Returns a function that shows what the host asks before an action.
 * @param action Called with the question when the user says yes.
 */
export function useConsent(): (
  name: string,
  question: RefusalReason,
  action: (allowed: RefusalReason) => void,
) => void {
  const confirm = useConfirm();
  return (name, question, action) => {
    const onConfirm = async () => {
      action(question);
      return true;
    };
    const details = (
      <p className="scrollbar-always max-h-58 overflow-y-auto whitespace-pre-line text-ink-2 wrap-anywhere">
        {withoutGaps(withVisibleMarks(failureText('', question)))}
      </p>
    );
    confirm({ title: name, details, confirmText: name, onConfirm });
  };
}
