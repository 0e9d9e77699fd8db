import { App, type ModalFuncProps } from 'antd';
import { Info, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '../base/translation.ts';
import { useHubEvent } from '../host/hub-event.ts';
import { OPEN_IN_PLACE } from './dialog.tsx';
import { DialogLayer } from './escape.ts';

/**
 * The focus trap puts the focus on the first button, "cancel". The kit's own auto-focus comes by a timer, and would take
 * the focus back from a user who has pressed Tab meanwhile. It reads null as "ok", so this names no button.
 */
const NO_TIMED_FOCUS = { autoFocusButton: 'none' } as unknown as ModalFuncProps['focusable'];

/**
 * Most actions end long before this. Others, such as a download or a copy from a slow network drive, take minutes, and
 * must not keep the user from the rest of the program.
 */
const CLOSABLE_AFTER_MS = 10_000;

export interface Confirmation {
  title: string;
  /** A line break starts a new paragraph. */
  description?: string;
  /** Stands below the description. */
  details?: ReactNode;
  confirmText?: string;
  cancelText?: string;
  /** Something is lost by confirming. */
  danger?: boolean;
  /** The question mainly tells the user something. */
  info?: boolean;
  /**
   * Resolves to whether it worked. Until then the button spins, and "cancel" is disabled because it would take nothing
   * back. After a failure the question stays open.
   */
  onConfirm(): Promise<boolean>;
  onCancel?(): void;
}

/** Gives a function that asks the user before something is done. */
export function useConfirm(): (confirmation: Confirmation) => void {
  const { modal } = App.useApp();
  const { t } = useTranslation();

  return (confirmation) => {
    const { title, description, details, confirmText = t('common.confirm') } = confirmation;
    const { danger = false, info = false, onConfirm, onCancel, cancelText = t('common.cancel') } = confirmation;
    const cancellable = {
      cancelText,
      cancelButtonProps: { disabled: false },
      keyboard: true,
      onCancel: () => onCancel?.(),
    };
    let isRunning = false;
    const cancel = () => {
      if (isRunning) return;
      dialog.destroy();
      onCancel?.();
    };
    const run = async (close: () => void) => {
      isRunning = true;
      const running = { okButtonProps: { danger, loading: true }, onCancel: undefined };
      dialog.update({ ...running, cancelButtonProps: { disabled: true }, keyboard: false });
      // From now on the button closes the question, and the action goes on.
      const offerClose = () => dialog.update({ ...cancellable, ...running, cancelText: t('common.close') });
      const timer = setTimeout(offerClose, CLOSABLE_AFTER_MS);
      const done = await onConfirm().finally(() => {
        clearTimeout(timer);
        isRunning = false;
        dialog.update({ ...cancellable, okButtonProps: { danger } });
      });
      if (done) close();
    };
    const dialog = modal.confirm({
      ...OPEN_IN_PLACE,
      title,
      content: (
        <>
          <DialogLayer onEscape={cancel} />
          <CloseForNewChat onClose={cancel} />
          {description?.split('\n').map((paragraph) => (
            <p key={paragraph} className="text-ink-2 not-first:mt-2">
              {paragraph}
            </p>
          ))}
          {details}
        </>
      ),
      icon:
        (danger && <TriangleAlert size={20} className="mt-0.5 mr-3 shrink-0 text-dot-run" />) ||
        (info && <Info size={20} className="mt-0.5 mr-3 shrink-0 text-accent-ink" />) ||
        null,
      okText: confirmText,
      okButtonProps: { danger },
      ...cancellable,
      focusable: NO_TIMED_FOCUS,
      // Given a promise, the kit could only be kept open by a rejection, which would end in the log as an error.
      onOk: (close) => void run(close),
    });
  };
}

/** The question would stay in front of the new chat, and take the words that the user types for it. */
function CloseForNewChat({ onClose }: { onClose(): void }): null {
  useHubEvent('window:newChat', onClose);
  return null;
}
