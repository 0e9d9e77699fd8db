import type { CleanupEntry } from '@velmor/shared/actions/app-data';
import { useCallback, useEffect, useState } from 'react';
import { getCleanupInventory } from '../model/cleanup-client.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';

/**
 * What the program keeps on this machine, and the part of it that may be deleted at any time. Undefined only during the
 * first load: during a later one the old entries stay, and with them the view's buttons and the keyboard's focus.
 */
export function useInventory() {
  const [inventory, setInventory] = useState<CleanupEntry[]>();
  const reload = useCallback(async () => {
    const loaded = await loggedAttempt('[DataManagement] Failed to load inventory:', getCleanupInventory());
    setInventory((previous) => loaded ?? previous ?? []);
  }, []);
  useEffect(() => void reload(), [reload]);
  return { inventory, caches: inventory ? cachesOf(inventory) : [], reload };
}

/** Each with the size of what is deleted of it. */
function cachesOf(inventory: CleanupEntry[]): CleanupEntry[] {
  return inventory
    .filter(({ category }) => category === 'auto-safe')
    .map((entry) => ({ ...entry, sizeBytes: entry.cacheBytes ?? entry.sizeBytes }));
}
