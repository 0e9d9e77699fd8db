import { useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../../shell/kit/dialog.tsx';

interface DeleteWorkspaceQuestionProps {
  name: string;
  /** Resolves to whether it worked. After a failure the question stays open. */
  onConfirm(): Promise<boolean>;
  onClose(): void;
}

export function DeleteWorkspaceQuestion({ name, onConfirm, onClose }: DeleteWorkspaceQuestionProps) {
  const { t } = useTranslation();
  const [deleting, setDeleting] = useState(false);
  // The text marks the name's place by tags. The name itself is put in as text, whatever it holds.
  const [before, , after] = t('work.workspace.deleteConfirm', { name: '' }).split(/<\/?strong>/);

  async function confirm() {
    setDeleting(true);
    const deleted = await onConfirm();
    setDeleting(false);
    if (deleted) onClose();
  }

  return (
    <Dialog title={t('common.confirm')} width={416} onDismiss={onClose}>
      <p className="text-ink-2 wrap-anywhere">
        {before}
        <strong className="font-semibold text-ink-1">{name}</strong>
        {after}
      </p>
      <p className="mt-2 text-ink-3 text-row">{t('work.workspace.deleteNote')}</p>
      <DialogActions>
        <Button data-autofocus onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button
          look="primary"
          className="bg-bad-solid enabled:hover:bg-bad-solid/90"
          busy={deleting}
          onClick={() => void confirm()}
        >
          {t('common.delete')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
