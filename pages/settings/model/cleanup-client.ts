import type { CleanupEntry, CleanupResult } from '@velmor/shared/actions/app-data';
import { callHost } from '../../shell/host/page-bridge.ts';

export async function getCleanupInventory(): Promise<CleanupEntry[]> {
  const { code, data } = await callHost('app:get-cleanup-inventory');
  return code === 0 && data ? data : [];
}

/** Gives one result for each target, and none at all when the request has failed as a whole. */
export async function cleanupData(targets: string[], quitAfter = false): Promise<CleanupResult[]> {
  const { code, data } = await callHost('app:cleanup-data', { targets, quitAfter });
  return code === 0 && data ? data : [];
}
