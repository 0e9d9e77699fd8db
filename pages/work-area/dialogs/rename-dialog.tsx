/*
 * Shows a modal form with one text field and hands edits, saving and cancelling to its owner. The
 * text is not kept here: a keystroke goes out through `onTitleChange` and is seen again once the
 * owner passes it back as `title`. The Enter key and the primary button both end in `onSave`.
 */
import { Input } from 'antd';
import { useId } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';

interface RenameDialogProps {
  open: boolean;
  /** The text of the field, which the owner keeps. */
  title: string;
  heading: string;
  label: string;
  busy: boolean;
  canSave: boolean;
  onClose(): void;
  onSave(): void;
  onTitleChange(text: string): void;
}

export function RenameDialog(props: RenameDialogProps) {
  const { open, title, heading, label, busy, canSave, onClose, onSave, onTitleChange } = props;
  const { t } = useTranslation();
  const fieldId = useId();
  // This return has to stay below the hooks, because React expects the same hooks in each render,
  // open or closed.
  if (!open) return null;
  return (
    <Dialog title={heading} width={420} onDismiss={onClose}>
      <label htmlFor={fieldId} className="mt-3 mb-1.5 block text-ink-2 text-row">
        {label}
      </label>
      <Input
        data-autofocus
        id={fieldId}
        value={title}
        autoComplete="off"
        placeholder={t('renameSession.placeholder')}
        onChange={({ target }) => onTitleChange(target.value)}
        onKeyDown={(event) => {
          // An Enter that confirms an input method's candidate belongs to the text and must not
          // save.
          if (event.key !== 'Enter' || isComposing(event)) return;
          event.preventDefault();
          // The key does not pass through the save button, so its disabled state has to be checked
          // again here.
          if (canSave) onSave();
        }}
      />
      <DialogActions>
        <Button disabled={busy} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="primary" busy={busy} disabled={!canSave} onClick={onSave}>
          {t('common.save')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
