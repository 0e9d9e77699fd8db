import { Check } from 'lucide-react';
import type { MouseEvent } from 'react';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { CopyIcon } from '../../shell/kit/icons.tsx';
import { useCopiedKey } from './copied-key.ts';

interface CopyButtonProps {
  text: string;
  title: string;
  size?: 24 | 28;
  /** The time for which the tick is shown. */
  shownMs?: number;
  className?: string;
  onFailure?: () => void;
}

/** Shows a tick after the text was written. A failure shows nothing. */
export function CopyButton({ text, title, size = 24, shownMs = 1500, className, onFailure }: CopyButtonProps) {
  const { copiedKey, copy } = useCopiedKey(shownMs);
  const onClick = async (event: MouseEvent) => {
    event.stopPropagation();
    if (!(await copy(text, text))) onFailure?.();
  };
  return (
    <IconButton size={size} title={title} className={className} onClick={(event) => void onClick(event)}>
      {copiedKey === text ? <Check size={14} className="text-ok" /> : <CopyIcon size={14} />}
    </IconButton>
  );
}
