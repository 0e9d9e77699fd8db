import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { registerLeaveQuestion } from './active-recorder.ts';

/** Asks before the user leaves a voice recording behind. Draws nothing by itself. */
export function LeaveRecordingQuestion() {
  const confirm = useConfirm();
  const { t } = useTranslation();
  const ask = useEffectEvent(
    () =>
      new Promise<boolean>((resolve) => {
        confirm({
          danger: true,
          title: t('composer.recordingTitle'),
          description: t('composer.recordingLeaveConfirm'),
          details: <span data-recording-question />,
          confirmText: t('composer.stopAndLeave'),
          cancelText: t('composer.keepRecording'),
          async onConfirm() {
            resolve(true);
            return true;
          },
          onCancel: () => resolve(false),
        });
      }),
  );
  useEffect(() => registerLeaveQuestion(() => ask()), []);
  return null;
}
