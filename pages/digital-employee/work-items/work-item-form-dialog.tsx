/*
 * Puts the fields of the caller into an HTML form with a cancel and a submit button. The busy flag
 * and the error come from the board's store, not from the promise of `onSubmit`. While the board
 * is busy, the dialog cannot be dismissed, Cancel is disabled and a submission is ignored.
 */
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { DialogActions } from '../../shell/kit/dialog.tsx';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import { Notice } from '../form/notice.tsx';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { WorkItemDialog } from './work-item-dialog.tsx';

interface WorkItemFormDialogProps {
  board: WorkItemBoard;
  heading: string;
  /** Shown below the heading. */
  note: string;
  width: number;
  submitText: string;
  /** Whether all required fields are filled in. */
  ready: boolean;
  /** Starts an action of the board. Its failure is shown above the buttons. */
  onSubmit(): Promise<void>;
  onClose(): void;
  children: ReactNode;
}

/** A form about one work item. It stays open while an action runs. */
export function WorkItemFormDialog(props: WorkItemFormDialogProps) {
  const { board, heading, note, width, submitText, ready, onSubmit, onClose, children } = props;
  const { t } = useTranslation();
  const { busy, actionError } = useStore(board.view);
  // Dismisses the error before closing, because the detail dialog behind the form shows the same
  // actionError and would go on showing it.
  const cancel = () => {
    board.dismissError();
    onClose();
  };
  // `onInput` sees the input events of all fields as they bubble up to the form. Dismissing the
  // dialog goes through `leave`, while the Cancel button calls `cancel` directly.
  const { onInput, leave } = useTypedInput();
  return (
    <WorkItemDialog
      heading={heading}
      note={note}
      width={width}
      margin={120}
      onDismiss={busy ? undefined : () => leave(cancel)}
    >
      <form
        onInput={onInput}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault();
          // The check of `busy` keeps a second submission from starting while the board is at
          // work.
          if (ready && !busy) void onSubmit();
        }}
      >
        <div className="grid grid-cols-1 gap-4">
          {children}
          {actionError && <Notice tone="bad">{actionError}</Notice>}
        </div>
        <DialogActions>
          <Button disabled={busy} onClick={cancel}>
            {t('halden.digitalEmployeeText.text138')}
          </Button>
          <Button type="submit" look="primary" busy={busy} disabled={!ready}>
            {submitText}
          </Button>
        </DialogActions>
      </form>
    </WorkItemDialog>
  );
}
