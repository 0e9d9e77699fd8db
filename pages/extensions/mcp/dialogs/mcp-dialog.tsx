import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { Dialog } from '../../../shell/kit/dialog.tsx';

interface McpDialogProps {
  title: string;
  width?: number;
  onDismiss?: () => void;
  children: ReactNode;
}

export function McpDialog({ width = 480, ...props }: McpDialogProps) {
  return <Dialog width={width} {...props} />;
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
