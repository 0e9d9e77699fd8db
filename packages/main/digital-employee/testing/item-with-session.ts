/*
 * Prepares a work item that already has an execution and a session, in a new store and folder. The
 * caller names the statuses to pass through, and gets the store back with two functions that read
 * the item and its later events.
 */
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { testFolder } from '../../core/testing/test-folder.ts';
import { emptyStore } from './empty-store.ts';

export const SESSION = 'ses_1';

/** An item outside git whose session is `SESSION`, in the last of these statuses. A blocked one has an error. */
export function itemWithSession(...way: WorkItemStatus[]) {
  const folder = testFolder();
  const { database, contexts, store } = emptyStore();
  const input = { workspaceId: 'ws', workspacePathSnapshot: folder, type: 'bug', sourceKey: 'A', title: 'A' };
  const { id, detail } = store.create(input);
  store.createExecution(id);
  const place = { executionWorkspaceId: folder, detail: { ...detail, executionMode: 'workspace' as const } };
  store.update(id, { rootSessionId: SESSION, ...place });
  // Sets each status in turn, so RUNNING, BLOCKED leaves a blocked item that has been running.
  for (const status of way) store.setStatus(id, status);
  if (way.at(-1) === 'BLOCKED') store.update(id, { error: 'The first reason' });
  // Counted after the set-up, so `newEvents` leaves out the events recorded up to here.
  const recorded = store.listEvents(id).length;
  return {
    folder,
    database,
    contexts,
    store,
    id,
    item: () => store.findById(id),
    newEvents: () => store.listEvents(id).slice(recorded),
  };
}
