import { useEffect, useState } from 'react';
import { fileVersion } from '../../shell/host/file-version.ts';

const POLL_INTERVAL_MS = 1000;

/**
 * A text that changes with the file, whoever writes it; "" while there is no file, and null until the first answer.
 * Nothing watches the folder, so the host is asked again and again while the window can be seen.
 */
export function useFileVersion(path: string): string | null {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    let ended = false;
    let asking = false;
    const ask = async () => {
      if (asking) return;
      asking = true;
      const found = await fileVersion(path).catch(() => '');
      asking = false;
      if (!ended) setVersion(found);
    };
    void ask();
    const timer = setInterval(() => document.hidden || void ask(), POLL_INTERVAL_MS);
    return () => {
      ended = true;
      clearInterval(timer);
    };
  }, [path]);
  return version;
}
