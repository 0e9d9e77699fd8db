import { App } from 'antd';
import { TriangleAlert } from 'lucide-react';
import { useTranslation } from '../base/translation.ts';

interface Confirmation {
  title: string;
  /** A line break starts a new paragraph. */
  description?: string;
  confirmText?: string;
  /** Something is lost by confirming. */
  danger?: boolean;
  /** Resolves to whether it worked. Until then the button spins; after a failure the question stays open. */
  onConfirm(): Promise<boolean>;
}

/** Gives a function that asks the user before something is done. */
export function useConfirm(): (confirmation: Confirmation) => void {
  const { modal } = App.useApp();
  const { t } = useTranslation();

  return ({ title, description, confirmText = t('common.confirm'), danger = false, onConfirm }) => {
    const showBusy = (loading: boolean) => dialog.update({ okButtonProps: { danger, loading } });
    const run = async (close: () => void) => {
      showBusy(true);
      if (await onConfirm().finally(() => showBusy(false))) close();
    };
    const dialog = modal.confirm({
      title,
      content: description?.split('\n').map((paragraph) => (
        <p key={paragraph} className="text-ink-2 not-first:mt-2">
          {paragraph}
        </p>
      )),
      icon: danger ? <TriangleAlert size={20} className="mt-0.5 mr-3 shrink-0 text-dot-run" /> : null,
      okText: confirmText,
      okButtonProps: { danger },
      cancelText: t('common.cancel'),
      // The focus trap puts the focus on the first button, "cancel". The kit's own auto-focus comes by a timer, and
      // would take the focus back from a user who has pressed Tab meanwhile. `focusable` reads null as "ok".
      autoFocusButton: null,
      // Given a promise, the kit could only be kept open by a rejection, which would end in the log as an error.
      onOk: (close) => void run(close),
    });
  };
}
