/*
 * Takes a written report and sends it through submitFeedback. The caller owns both the text and
 * the submitting flag, so typing goes out through setText and comes back as a prop. A submit
 * raises the flag, waits for the result and lowers the flag, then shows a toast and, on success,
 * empties the text.
 */
import { Input } from 'antd';
import { MessageSquareWarning } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { submitFeedback } from '../model/feedback-client.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';

export interface FeedbackDraft {
  text: string;
  setText(text: string): void;
  submitting: boolean;
  setSubmitting(submitting: boolean): void;
}

/**
 * 500 still passes; 501 marks the field as an error and disables the button. The length counts
 * UTF-16 units, so many emoji take two or more.
 */
const MAX_FEEDBACK_LENGTH = 500;

export function FeedbackForm({ text, setText, submitting, setSubmitting }: FeedbackDraft) {
  const { t } = useTranslation();
  // A pasted text stays whole until the user has shortened it.
  const isTooLong = text.length > MAX_FEEDBACK_LENGTH;

  async function submit() {
    // While this is set the field is read-only, so nothing typed in the meantime is lost when
    // success empties the text.
    setSubmitting(true);
    // An empty text goes out as undefined; it does not block the submit.
    const result = await loggedAttempt('[Feedback] submit failed:', submitFeedback(text || undefined));
    setSubmitting(false);
    // The text stays for another try. The reply's own error is preferred to the general message.
    if (!result?.success) return toast.error(result?.error || t('feedback.error'));
    toast.success(t('feedback.success'));
    setText('');
  }

  return (
    <section>
      <h3 className="flex items-center gap-2 font-semibold">
        <MessageSquareWarning className="text-dot-run" />
        {t('feedback.submitForm')}
      </h3>
      <p className="mt-1 mb-3 text-ink-3 text-row">{t('feedback.description')}</p>
      <Input.TextArea
        rows={4}
        status={isTooLong ? 'error' : ''}
        readOnly={submitting}
        aria-label={t('feedback.submitForm')}
        placeholder={t('feedback.placeholder')}
        className="block resize-none px-3 py-2"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="mt-3 flex items-start justify-between">
        <span className="text-cap text-ink-3 tabular-nums">
          {text.length} / {MAX_FEEDBACK_LENGTH}
        </span>
        <Button look="primary" busy={submitting} disabled={isTooLong} onClick={() => void submit()}>
          {t('common.submit')}
        </Button>
      </div>
    </section>
  );
}
