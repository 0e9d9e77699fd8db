import { useEffect, useState } from 'react';
import { copyTextToClipboard } from '../../conversation/parts/copy-text.ts';

const SHOWN_MS = 2000;

export interface Copying {
  /** The control whose value was copied last, for two seconds. */
  copiedKey: string | null;
  copy(value: string, key: string): Promise<void>;
}

/** Copies for several controls, of which one at a time shows that it has. A failure shows nothing. */
export function useCopiedKey(): Copying {
  const [copied, setCopied] = useState<{ key: string } | null>(null);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async (value: string, key: string) => {
    if (await copyTextToClipboard(value.trim())) setCopied({ key });
  };
  return { copiedKey: copied?.key ?? null, copy };
}
