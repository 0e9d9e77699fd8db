import { App } from 'antd';
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { NO_LATE_FOCUS } from '../../shell/kit/confirm.tsx';
import { registerLeaveQuestion } from './active-recorder.ts';

/** Asks before the user leaves a voice recording behind. Draws nothing by itself. */
export function LeaveRecordingQuestion() {
  const { modal } = App.useApp();
  const { t } = useTranslation();
  const ask = useEffectEvent(
    () =>
      new Promise<boolean>((resolve) => {
        modal.confirm({
          centered: true,
          title: t('composer.recordingTitle'),
          content: t('composer.recordingLeaveConfirm'),
          okText: t('composer.stopAndLeave'),
          okButtonProps: { danger: true },
          cancelText: t('composer.keepRecording'),
          focusable: NO_LATE_FOCUS,
          onOk: () => resolve(true),
          onCancel: () => resolve(false),
        });
      }),
  );
  useEffect(() => registerLeaveQuestion(() => ask()), []);
  return null;
}
