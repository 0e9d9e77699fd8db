/*
 * Tests how work items are put right after a host has ended, with a real store and a mocked
 * session service. SessionRecovery compares running items with the present state of their
 * sessions, and StartupRecovery also uses the recorded events to mend blocked and completed items.
 * recoveryOf builds both over one item, which itemWithSession has led through the given statuses,
 * and makes that item look old so that recovery does not wait for it.
 */
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { expect, onTestFinished, test, vi } from 'vitest';
import { itemWithSession, SESSION } from '../testing/item-with-session.ts';
import { SessionRecovery } from './session-recovery.ts';
import { StartupRecovery } from './startup-recovery.ts';

/** The recovery of a host that starts a long time after the last one ended. */
function recoveryOf(session: unknown, ...way: WorkItemStatus[]) {
  const item = itemWithSession(...way);
  // An item changed a moment ago is left alone, as a later test shows. Without the old date the
  // cases here would see no change.
  item.database.exec("UPDATE work_items SET updated_at = '2020-01-01T00:00:00.000Z'");
  const settleWorkItem = vi.fn(async () => {});
  const getSession = vi.fn(async () => {
    // An error stands for a service that cannot be reached, null for a session that no longer
    // exists.
    if (session instanceof Error) throw session;
    return session as never;
  });
  const captureCapabilityLearning = vi.fn(() => null);
  // Shared with the recovery, so a test can mark the item as starting by adding its id.
  const startingWorkItems = new Set<string>();
  const warn = vi.fn();
  const log = { info() {}, warn, error() {}, debug() {} };
  const shared = { getWorkItemStore: () => item.store, sessions: { getSession }, log };
  const recovery = new SessionRecovery({ ...shared, settlement: { settleWorkItem }, startingWorkItems });
  const startup = new StartupRecovery({
    ...shared,
    checkStore: () => item.store.readAll(),
    recovery,
    followUp: { syncMergeRequests: async () => {} },
    regression: { runMergedRegression: async () => {} },
    learnings: { captureCapabilityLearning },
  });
  return { ...item, recovery, startup, startingWorkItems, settleWorkItem, captureCapabilityLearning, warn };
}

const INTERRUPTED = '关联 Session 执行已中断';

// Busy and retrying sessions leave the item running, and so does a failed request, because it says
// nothing about the session. The status comes both as a plain string and as an object with a type,
// and both must be understood.
test.each<[unknown, WorkItemStatus, string | null]>([
  [{ status: { type: 'busy' } }, 'RUNNING', null],
  [{ status: 'idle', outcome: 'completed' }, 'SETTLING', null],
  [{ status: { type: 'retry' } }, 'RUNNING', null],
  [{ status: { type: 'idle' }, outcome: 'failed' }, 'BLOCKED', '关联 Session 执行失败，请继续执行后重试'],
  [{ status: { type: 'idle' }, outcome: 'interrupted' }, 'BLOCKED', INTERRUPTED],
  // The host ended before it sent the first prompt.
  [{ time: { created: 1 } }, 'BLOCKED', INTERRUPTED],
  [null, 'BLOCKED', '关联 Session 已删除，任务执行已中断'],
  [new Error('服务尚未就绪'), 'RUNNING', null],
])('a running item whose session is now %j becomes %s', async (session, status, error) => {
  const { recovery, item, settleWorkItem, id } = recoveryOf(session, 'RUNNING');
  await recovery.recoverActiveSessions();
  expect(item()).toMatchObject({ status, error });
  // Settlement may begin after the recovery has returned, hence the wait. Only the completed
  // session may lead to it.
  await vi.waitFor(() => expect(settleWorkItem.mock.calls).toEqual(status === 'SETTLING' ? [[id, SESSION]] : []));
});

test('an item whose prompt may still be on its way is left alone', async () => {
  const done = { status: { type: 'idle' }, outcome: 'completed' };
  const { recovery, startingWorkItems, store, database, id, item } = recoveryOf(done, 'RUNNING');
  // Two reasons to wait are tested in turn: first the id in the set, then, with the set empty, the
  // recent change made by the update.
  startingWorkItems.add(id);
  await recovery.recoverActiveSessions();
  startingWorkItems.clear();
  store.update(id, {});
  await recovery.recoverActiveSessions();
  expect(item()?.status).toBe('RUNNING');

  // The clock was set back since then.
  database.exec("UPDATE work_items SET updated_at = '2222-01-01T00:00:00.000Z'");
  // A time in the future must not count as recent, or the item would stay untouched until the
  // clock reached it.
  await recovery.recoverActiveSessions();
  expect(item()?.status).toBe('SETTLING');
});

test('the next process does not wait for a prompt of one that was killed', async () => {
  const { recovery, store, id, item } = recoveryOf({ status: 'idle', outcome: 'interrupted' }, 'RUNNING');
  store.update(id, {});
  // With an uptime of zero the update just made lies before the start of this process. Its prompt
  // cannot still be on its way, so the item is blocked at once.
  const uptime = vi.spyOn(process, 'uptime').mockReturnValue(0);
  onTestFinished(() => uptime.mockRestore());
  await recovery.recoverActiveSessions();
  expect(item()?.status).toBe('BLOCKED');
});

// The session says "completed" in all three rows, so the outcome in the event makes the
// difference. "failed" keeps the item blocked, and an event without an outcome lets it settle.
test.each([
  ['completed', 'SETTLING'],
  ['failed', 'BLOCKED'],
  [undefined, 'SETTLING'],
])('a run that ended as "%s" after its item was blocked leaves it %s at the next start', async (outcome, status) => {
  const { startup, store, id, item, database } = recoveryOf({ outcome: 'completed' }, 'RUNNING', 'BLOCKED');
  // Puts the block into the past, so that the idle event added next is clearly the later one.
  database.exec("UPDATE work_item_events SET created_at = '2020-01-01T00:00:00.000Z'");
  const payload = { type: 'session.idle', properties: { outcome } };
  const event = { workspaceId: 'ws', workItemId: id, actorType: 'integration', actorId: SESSION, payload } as const;
  store.appendEvent({ ...event, eventType: 'session.idle' });
  await startup.run();
  expect(item()?.status).toBe(status);
});

test('a start mends what items say about their errors, and looks for experience that was not kept', async () => {
  const blocked = recoveryOf(null, 'RUNNING', 'BLOCKED');
  const payload = { properties: { error: { message: 'It broke' } } };
  const event = { workspaceId: 'ws', workItemId: blocked.id, actorType: 'integration', payload } as const;
  blocked.store.appendEvent({ ...event, eventType: 'session.error' });
  // Removes the message from the item, which leaves the session.error event as its only source.
  blocked.store.update(blocked.id, { error: null });
  await blocked.startup.run();
  expect(blocked.item()?.error).toBe('It broke');

  const completed = recoveryOf(null, 'RUNNING', 'SETTLING', 'COMPLETED');
  // A completed item must lose its old error. Its detail names a reusable capability for which no
  // learning was stored, so the start has to ask for it.
  completed.store.update(completed.id, { error: 'old', detail: { reusableCapability: 'Measure first' } });
  await completed.startup.run();
  expect(completed.item()?.error).toBeNull();
  expect(completed.captureCapabilityLearning).toHaveBeenCalledWith(completed.id);
});
