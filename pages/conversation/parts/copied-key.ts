import { useEffect, useState } from 'react';
import { copyTextToClipboard } from './copy-text.ts';

export interface Copying {
  /** The control whose text was copied last, while its tick is shown. */
  copiedKey: string | null;
  /** Resolves to whether the text was copied. */
  copy(text: string, key: string): Promise<boolean>;
}

/** Copies the texts of several controls. Only the last one used shows the tick. */
export function useCopiedKey(shownMs: number): Copying {
  const [copied, setCopied] = useState<{ key: string } | null>(null);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), shownMs);
    return () => clearTimeout(timer);
  }, [copied, shownMs]);

  const copy = async (text: string, key: string) => {
    const written = await copyTextToClipboard(text);
    if (written) setCopied({ key });
    return written;
  };
  return { copiedKey: copied?.key ?? null, copy };
}
