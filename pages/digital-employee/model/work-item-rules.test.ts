/*
 * Pins down the rules that decide what a user may do with a work item and what the pages say about
 * it. Most cases are rows of a table: a few changed fields laid over a default item, and the
 * expected result. The rules are plain functions of the item and its events, so no host, clock or
 * board is needed. The expected Chinese texts come from the real translations, so a changed
 * wording also fails here.
 */
import { canEditWorkItem, type WorkItem } from '@velmor/shared/digital-employee/work-item';
import { expect, test } from 'vitest';
import { workItem, workItemEvent } from '../work-items/testing/work-items.ts';
import { describeWorkItemEvent, milestonesOf, workItemBlockedReason } from './work-item-events.ts';
import { formatWorkItemTime, labelOf, workItemSourceLabel, workItemStatusLabels } from './work-item-labels.ts';
import { canDeleteWorkItem, workItemActions, workItemEmployeeId } from './work-item-rules.ts';

/**
 * These three build on each other and stand for how far a start has come: an execution, then a
 * worktree with its branch, then a session.
 */
const PREPARED = { currentExecutionId: 'run' };
const WITH_WORKTREE = { ...PREPARED, worktreePath: '/project/.velmor/task', branchName: 'velmor/task' };
const STARTED = { ...WITH_WORKTREE, rootSessionId: 'ses' };

// Each row holds a name, the changed fields, and the offered actions in their expected order,
// joined by spaces. An execution id alone already takes 'ready' and 'cancelTask' away from a READY
// item. A blocked item can be reopened only once its merge request is merged or closed, not while
// it is open.
test.each<[string, Partial<WorkItem>, string]>([
  ['created', { status: 'NEW' }, 'execute ready cancelTask'],
  ['marked as waiting', { status: 'READY' }, 'execute cancelTask'],
  ['failed to start before anything was prepared', { status: 'NEW', error: '技能未安装' }, 'execute ready cancelTask'],
  ['failed to start without a worktree', { status: 'READY', ...PREPARED, error: '服务尚未就绪' }, 'execute'],
  ['failed to start without a session', { status: 'READY', ...WITH_WORKTREE, error: '服务尚未就绪' }, 'execute'],
  ['failed to start after a reopening', { status: 'READY', ...PREPARED, executionNumber: 2 }, 'execute'],
  ['running', { status: 'RUNNING', ...STARTED }, ''],
  ['being read', { status: 'SETTLING', ...STARTED }, ''],
  ['without its merge request', { status: 'MR_PENDING', ...STARTED, error: 'push failed' }, 'retry'],
  ['in review', { status: 'REVIEW_REQUIRED', ...STARTED, mrStatus: 'open' }, ''],
  ['merged', { status: 'MERGED', ...STARTED, mrStatus: 'merged' }, 'reopen'],
  ['in regression', { status: 'VERIFYING', ...STARTED }, ''],
  ['completed', { status: 'COMPLETED', ...STARTED }, 'reopen'],
  ['closed', { status: 'CLOSED', ...STARTED, mrStatus: 'closed' }, 'reopen'],
  ['cancelled', { status: 'CANCELLED' }, 'reopen'],
  ['blocked in its run', { status: 'BLOCKED', ...STARTED }, 'continue'],
  ['blocked with an open request', { status: 'BLOCKED', ...STARTED, mrStatus: 'open' }, 'continue'],
  ['blocked after its merge', { status: 'BLOCKED', ...STARTED, mrStatus: 'merged' }, 'continue reopen'],
  ['blocked with a closed request', { status: 'BLOCKED', ...STARTED, mrStatus: 'closed' }, 'continue reopen'],
])('an item that is %s offers what leads on', (_state, changes, offered) => {
  const item = workItem(changes);
  // The second argument says whether the project uses git. For the check without it, the pattern
  // removes the action together with the space before it, so 'continue reopen' becomes 'continue'.
  // One replacement is enough, as no row offers both 'retry' and 'reopen'.
  expect(workItemActions(item, true).join(' ')).toBe(offered);
  // Outside git there are no merge requests, and no branches from which to start again.
  expect(workItemActions(item, false).join(' ')).toBe(offered.replace(/ ?(retry|reopen)/, ''));
});

test('an item can be edited until something is prepared for it, and deleted unless it still has work or a worktree', () => {
  expect(canEditWorkItem(workItem())).toBe(true);
  // A branch name alone is enough to lock the item, even while its status is still NEW.
  expect(canEditWorkItem(workItem({ branchName: 'velmor/task' }))).toBe(false);
  expect(canEditWorkItem(workItem({ status: 'CANCELLED' }))).toBe(false);

  expect(canDeleteWorkItem(workItem())).toBe(true);
  expect(canDeleteWorkItem(workItem({ status: 'READY' }))).toBe(false);
  expect(canDeleteWorkItem(workItem({ status: 'CLOSED' }))).toBe(true);
  // The same status as in the line above, but the worktree that is left keeps the item from being
  // deleted.
  expect(canDeleteWorkItem(workItem({ status: 'CLOSED', worktreePath: '/project/.velmor/task' }))).toBe(false);
});

test('an item of an older version belongs to the employee that its detail names, else to the first one', () => {
  // The type requires an employee id, so the cast is needed to build an item that lacks one.
  const old = { employeeId: undefined as unknown as string };
  expect(workItemEmployeeId(workItem({ ...old, detail: { employeeInstanceId: 'writer' } }))).toBe('writer');
  expect(workItemEmployeeId(workItem(old))).toBe('software-bug-fixer');
});

/**
 * Puts the message at the deepest place where the description looks for it, under
 * properties.error.data.
 */
const failed = (message: string) =>
  workItemEvent('session.error', { payload: { properties: { error: { data: { message } } } } });
/**
 * Carries a reason but no message, so it does not describe itself and counts only when no other
 * event does.
 */
const blocking = workItemEvent('status.changed', { toStatus: 'BLOCKED', payload: { reason: 'session_missing' } });

// Each row holds a name, the changed fields, the events from oldest to newest, and the expected
// reason. In the third row the blocking event is the newest but has no message, so the search goes
// on to 'new' and never reaches 'old'. The first row also shows that the spaces around an error
// are trimmed.
test.each<[string, Partial<WorkItem>, ReturnType<typeof workItemEvent>[], string | null]>([
  ['its own error first', { status: 'BLOCKED', error: ' 分支不匹配 ' }, [failed('old')], '分支不匹配'],
  ['the error of a failed start', { status: 'READY', error: '服务尚未就绪' }, [], '服务尚未就绪'],
  ['the newest message of its events', { status: 'BLOCKED' }, [failed('old'), failed('new'), blocking], 'new'],
  ['the reason of its last block', { status: 'BLOCKED' }, [blocking], 'session_missing'],
  ['nothing for an item that goes on', { status: 'RUNNING' }, [failed('old')], null],
  ['nothing for an item that has ended', { status: 'COMPLETED', error: 'old' }, [blocking], null],
])('the reason why an item does not go on: %s', (_case, changes, events, reason) => {
  expect(workItemBlockedReason(workItem(changes), events)).toBe(reason);
});

test('an edit names the fields that it changed', () => {
  const edited = (payload: object) => workItemEvent('work_item.edited', { payload: { ...payload } });
  // 'dueDate' has no label and keeps its raw name among the translated ones.
  expect(describeWorkItemEvent(edited({ fields: ['title', 'priority', 'dueDate'] }))).toBe(
    '修改：标题、优先级、dueDate',
  );
  // With no fields to name, the description falls back to the message, trimmed. Without a message
  // either, it is null.
  expect(describeWorkItemEvent(edited({ fields: [], message: ' 已同步 ' }))).toBe('已同步');
  expect(describeWorkItemEvent(edited({ fields: [] }))).toBeNull();
});

test('the milestones are the latest twelve events that matter, newest first', () => {
  // Gives 28 events in which shown and hidden ones alternate, so 14 of them matter.
  const events = Array.from({ length: 14 }, () => [workItemEvent('status.changed'), workItemEvent('session.updated')]);
  const matter = events.flat().filter(({ eventType }) => eventType === 'status.changed');
  // The two oldest of the 14 drop out. If the list were cut to twelve before it was filtered, only
  // six would be left.
  expect(milestonesOf(events.flat())).toEqual(matter.slice(2).reverse());
});

test('values without a label are shown unchanged', () => {
  expect(labelOf(workItemStatusLabels, 'RUNNING')).toBe('处理中');
  expect(labelOf(workItemStatusLabels, 'PAUSED')).toBe('PAUSED');
  // Every object inherits a 'constructor', so this fails if the lookup goes beyond the table's own
  // keys.
  expect(labelOf(workItemStatusLabels, 'constructor')).toBe('constructor');
  expect(workItemSourceLabel({ sourceType: 'import' })).toBe('import');
  expect(workItemSourceLabel({ sourceType: '' })).toBe('未知');
  expect(formatWorkItemTime('last week')).toBe('last week');
  expect(formatWorkItemTime(null)).toBe('未知');
});
