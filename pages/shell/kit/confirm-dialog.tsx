/*
 * Asks a yes-or-no question in a `Dialog`, drawn from its props alone. It keeps no state: a button
 * only calls `onConfirm` or `onCancel`, and the question stays until the owner renders it with
 * `open` false.
 */
import { CircleAlert, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';
import { Button } from './button.tsx';
import { Dialog } from './dialog.tsx';

const VARIANTS = {
  warning: { Icon: CircleAlert, tile: 'bg-warn-soft text-warn' },
  danger: { Icon: TriangleAlert, tile: 'bg-bad-soft text-bad' },
};

interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /**
   * Line breaks in a string are kept, by `whitespace-pre-line`.
   */
  message?: ReactNode;
  confirmLabel: string;
  cancelLabel: string;
  /**
   * Picks the icon and its tile colours only; the confirm button looks the same for both.
   */
  variant?: keyof typeof VARIANTS;
  onConfirm(): void;
  onCancel(): void;
}

/** A question with two buttons. No key and no click outside closes it: its owner does, through `open`. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { open, title, message, confirmLabel, cancelLabel, variant = 'warning', onConfirm, onCancel } = props;
  // Unmounts the `Dialog`, so the next opening mounts a new one and sets the initial focus again.
  if (!open) return null;
  const { Icon, tile } = VARIANTS[variant];
  const heading = (
    <span className="flex items-start gap-3">
      <span className={cn('grid size-8 shrink-0 place-items-center rounded-full', tile)}>
        <Icon />
      </span>
      <span className="min-w-0 py-1 wrap-anywhere">{title}</span>
    </span>
  );
  // Leaving out `onDismiss` is what removes the close button and makes the mask inert.
  // `data-autofocus` puts the first focus on cancel, so an immediate Enter does not confirm.
  return (
    <Dialog title={heading} width={400}>
      {message && <div className="-mt-1.5 whitespace-pre-line pl-11 text-ink-2 wrap-anywhere">{message}</div>}
      <div className="mt-6 grid grid-cols-2 gap-2">
        <Button data-autofocus onClick={() => onCancel()}>
          {cancelLabel}
        </Button>
        <Button look="primary" onClick={() => onConfirm()}>
          {confirmLabel}
        </Button>
      </div>
    </Dialog>
  );
}
