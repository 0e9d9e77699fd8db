import { type ReactNode, useEffect, useEffectEvent, useId } from 'react';
import { Dialog } from '../../../shell/kit/dialog.tsx';
import { useEscape } from '../../../shell/kit/escape.ts';

interface McpDialogProps {
  title: string;
  width?: number;
  onDismiss?: () => void;
  children: ReactNode;
}

/** Its buttons come and go with the work's progress and take the focus along. Escape must not reach the page then. */
export function McpDialog({ width = 480, ...props }: McpDialogProps) {
  useEscape(true, () => props.onDismiss?.());
  return <Dialog width={width} {...props} />;
}

interface FieldProps {
  label: string;
  hint?: string;
  children(id: string): ReactNode;
}

export function Field({ label, hint, children }: FieldProps) {
  const id = useId();
  return (
    <div className="mt-4">
      <label htmlFor={id} className="mb-1.5 block text-ink-2 text-row wrap-anywhere">
        {label}
      </label>
      {children(id)}
      {hint && <p className="mt-1 text-cap text-ink-3">{hint}</p>}
    </div>
  );
}

/** Starts a dialog's work when it opens and stops it when it closes. A dialog that closes at once starts nothing. */
export function useWorkWhileOpen(start: () => Promise<void>, stop: () => void): void {
  const onOpen = useEffectEvent(start);
  const onClose = useEffectEvent(stop);
  useEffect(() => {
    let open = true;
    queueMicrotask(() => open && void onOpen());
    return () => {
      open = false;
      onClose();
    };
  }, []);
}
