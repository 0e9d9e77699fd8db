import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readWorktreeStatus } from '../project/git-worktrees.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { failedDeliveryBlock } from './failed-delivery.ts';
import { commitInRequest } from './request-events.ts';

/** Whether a run or the user has left something in the worktree of a blocked item that its merged request lacks. */
export async function hasUndeliveredWork(store: WorkItemStore, item: WorkItem): Promise<boolean> {
  const { id, worktreePath } = item;
  const lastChange = store.findLastEvent(id, 'status.changed');
  if (lastChange?.payload.regression === 'failed' || !worktreePath || !existsSync(worktreePath)) return false;
  // The user may have put it right meanwhile. Then the next run only ends the item.
  if (failedDeliveryBlock(store, item)) return true;
  const { clean, commit } = await readWorktreeStatus(worktreePath);
  return !clean || commit !== commitInRequest(store, item);
}
