import { App } from 'antd';
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { OPEN_IN_PLACE } from '../../shell/kit/dialog.tsx';
import { registerLeaveQuestion } from './active-recorder.ts';

/** Asks before the user leaves a voice recording behind. Draws nothing by itself. */
export function LeaveRecordingQuestion() {
  const { modal } = App.useApp();
  const { t } = useTranslation();
  const ask = useEffectEvent(
    () =>
      new Promise<boolean>((resolve) => {
        modal.confirm({
          ...OPEN_IN_PLACE,
          centered: true,
          title: t('composer.recordingTitle'),
          content: t('composer.recordingLeaveConfirm'),
          okText: t('composer.stopAndLeave'),
          okButtonProps: { danger: true },
          cancelText: t('composer.keepRecording'),
          // The focus trap puts the focus on the first button, which does no harm.
          autoFocusButton: null,
          onOk: () => resolve(true),
          onCancel: () => resolve(false),
        });
      }),
  );
  useEffect(() => registerLeaveQuestion(() => ask()), []);
  return null;
}
