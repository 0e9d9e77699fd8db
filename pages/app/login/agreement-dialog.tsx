import { useEffect, useRef } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';

interface AgreementConfirmDialogProps {
  open: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

export function AgreementConfirmDialog({ open, onConfirm, onCancel }: AgreementConfirmDialogProps) {
  const { t } = useTranslation();
  const dialog = useRef<HTMLDialogElement>(null);
  const confirm = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    // Closed rather than taken away: so the browser gives the focus back to the button that was pressed.
    if (!open) return dialog.current?.close();
    dialog.current?.showModal();
    confirm.current?.focus();
  }, [open]);

  return (
    <dialog
      ref={dialog}
      aria-labelledby="agreement-title"
      className="m-auto w-80 max-w-[calc(100%-32px)] animate-fade-in rounded-12 bg-surface text-ink-1 shadow-dialog backdrop:bg-scrim"
      onCancel={onCancel}
      // Only the layer behind the card is the dialog itself; the card's own clicks come from its content.
      onMouseDown={(event) => event.target === event.currentTarget && onCancel()}
    >
      <div className="p-5">
        <h2 id="agreement-title" className="text-title">
          {t('login.agreeRequired')}
        </h2>
        <p className="mt-2 text-row text-ink-2">{t('login.agreeRequiredDesc')}</p>
        <div className="mt-5 flex justify-end gap-2">
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <Button ref={confirm} look="primary" onClick={onConfirm}>
            {t('login.agreeAndContinue')}
          </Button>
        </div>
      </div>
    </dialog>
  );
}
