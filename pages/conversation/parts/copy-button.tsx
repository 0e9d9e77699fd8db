import { Check } from 'lucide-react';
import { type MouseEvent, useEffect, useState } from 'react';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { CopyIcon } from '../../shell/kit/icons.tsx';
import { copyTextToClipboard } from './copy-text.ts';

const TICK_MS = 1500;

/** Shows a tick after the text was written. A failure shows nothing. */
export function CopyButton({ text, title, className }: { text: string; title: string; className?: string }) {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (copiedAt === 0) return;
    const timer = setTimeout(() => setCopiedAt(0), TICK_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);

  const copy = async (event: MouseEvent) => {
    event.stopPropagation();
    if (await copyTextToClipboard(text)) setCopiedAt(Date.now());
  };
  return (
    <IconButton size={24} title={title} className={className} onClick={(event) => void copy(event)}>
      {copiedAt === 0 ? <CopyIcon size={14} /> : <Check size={14} className="text-ok" />}
    </IconButton>
  );
}
