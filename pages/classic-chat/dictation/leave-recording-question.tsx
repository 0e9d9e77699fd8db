/*
 * Connects the question dialog to the recorder module, which calls it when the user wants to leave
 * while recording. The marker in the details lets the voice button recognize this dialog, so that
 * opening it doesn't stop the recording.
 */
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useQuestion } from '../../shell/kit/question.ts';
import { registerLeaveQuestion } from './active-recorder.ts';

/** Asks before the user leaves a voice recording behind. Draws nothing by itself. */
export function LeaveRecordingQuestion() {
  const ask = useQuestion();
  const { t } = useTranslation();
  const mayLeave = useEffectEvent(async () => {
    const question = {
      danger: true,
      title: t('composer.recordingTitle'),
      description: t('composer.recordingLeaveConfirm'),
      details: <span data-recording-question />,
      confirmText: t('composer.stopAndLeave'),
      cancelText: t('composer.keepRecording'),
    };
    return (await ask(question)) === true;
  });
  // The returned function unregisters the question when the component is removed.
  useEffect(() => registerLeaveQuestion(() => mayLeave()), []);
  return null;
}
