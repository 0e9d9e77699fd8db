/*
 * Drives the task store through its public actions and compares its state with what the host
 * answered or announced. A test host supplies replies by action name, and late answers let a test
 * decide the order in which they arrive. The cases cover refusals, replies that overtake each
 * other or an event, and events that repeat or name an unknown task. All tests work on the same
 * store, so each one starts from its initial state.
 */
import type { WorkTask, WorkTaskMessage } from '@velmor/shared/actions/work-task';
import { beforeEach, describe, expect, it } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { workTaskStore } from './task-store.ts';

const task = (id: string, fields: Partial<WorkTask> = {}): WorkTask => ({
  id,
  title: id,
  prompt: id,
  status: 'running',
  messages: [],
  createdAt: 0,
  updatedAt: 0,
  ...fields,
});
const message = (id: string, fields: Partial<WorkTaskMessage> = {}): WorkTaskMessage => ({
  id,
  role: 'assistant',
  content: id,
  timestamp: 0,
  ...fields,
});

/**
 * Kept as a function, so that every store() reads the state of that moment and not a snapshot from
 * before an action.
 */
const store = workTaskStore.getState;
const ids = () => store().tasks.map(({ id }) => id);

beforeEach(() => workTaskStore.setState(workTaskStore.getInitialState()));

describe('without a host', () => {
  it('completes every operation with an empty result', async () => {
    installTestHost();
    expect(await store().startTask('Hello')).toBeNull();
    expect(store()).toMatchObject({ error: '启动任务失败', isLoading: false });
    await Promise.all([store().loadTasks(), store().loadWorkspaces()]);
    expect(store()).toMatchObject({ tasks: [], workspaces: [], activeWorkspaceId: null });
    // No task is open yet, so this fails for lack of one. The same call further down has an open
    // task and reports a failed sending instead.
    await store().sendFollowUp('More');
    expect(store().error).toBe('没有活动的任务');
    await store().loadTaskById('a');
    expect(store()).toMatchObject({ error: '任务不存在', currentTask: null });

    const listed = task('a');
    workTaskStore.setState({ tasks: [listed], currentTask: listed, currentTaskId: 'a' });
    await store().sendFollowUp('More');
    expect(store().error).toBe('发送消息失败');
    // Neither a refused deletion nor a refused cancellation may remove the task from the list.
    await Promise.all([store().deleteTask('a'), store().cancelTask()]);
    expect(ids()).toEqual(['a']);
  });
});

describe('the host’s answers', () => {
  it('list a started task once, in whichever order its event and its reply arrive', async () => {
    const { handler, give } = lateAnswer();
    const host = installTestHost({ 'work:startTask': handler });
    workTaskStore.setState({ tasks: [task('old')], activeWorkspaceId: 'ws_1' });
    const started = store().startTask('Hello');
    // The event arrives while the start request is still pending. The reply then brings the same
    // task again, which must not give ['new', 'new', 'old'].
    store().handleTaskCreated(task('new'));
    give(success({ taskId: 'new', task: task('new') }));
    expect(await started).toMatchObject({ id: 'new' });
    expect([ids(), store().currentTaskId]).toEqual([['new', 'old'], 'new']);
    // The call passed only a prompt, so the workspace in the request comes from the active
    // selection.
    expect(host.got('work:startTask')).toEqual([{ prompt: 'Hello', workspaceId: 'ws_1', workingDir: undefined }]);
  });

  it('keep the messages of the open task when a list arrives after it', async () => {
    // The list delivers task 'a' with no messages. If that copy replaced the open task, m1 would
    // be lost and only m2 would remain.
    installTestHost({
      'work:getTask': () => success({ task: task('a', { messages: [message('m1')] }) }),
      'work:getTaskList': () => success({ tasks: [task('a'), task('b')] }),
    });
    await store().loadTaskById('a');
    await store().loadTasks();
    store().addMessage('a', message('m2'));
    expect(store().currentTask?.messages.map(({ id }) => id)).toEqual(['m1', 'm2']);
  });

  it('fill the first list although a workspace is selected meanwhile, and the latest selection wins', async () => {
    const answers = [lateAnswer(), lateAnswer(), lateAnswer()];
    // Hands out the answers in order of request: 0 to the first list, 1 to the choice of ws_2, 2
    // to the choice of null.
    let asked = 0;
    installTestHost({
      'work:getTaskList': () => answers[asked++]?.handler(),
      'work:getWorkspaces': () => success([{ id: 'ws_1', name: 'One', path: '/one', isDefault: true }]),
    });
    const first = store().loadTasks();
    // Selects the default workspace ws_1 while the first list is pending; that list must still be
    // accepted.
    await store().loadWorkspaces();
    answers[0]?.give(success({ tasks: [task('all')] }));
    await first;
    expect([ids(), store().activeWorkspaceId]).toEqual([['all'], 'ws_1']);

    const choices = [store().setActiveWorkspace('ws_2'), store().setActiveWorkspace(null)];
    // The newer request is answered first, so the answer for ws_2 arrives stale and must not
    // replace 'late'.
    answers[2]?.give(success({ tasks: [task('late')] }));
    answers[1]?.give(success({ tasks: [task('early')] }));
    await Promise.all(choices);
    expect(ids()).toEqual(['late']);
  });

  it('list the tasks of all workspaces when the selected one was removed', async () => {
    const host = installTestHost({
      'work:getWorkspaces': () => success([{ id: 'ws_1', name: 'One', path: '/one', isDefault: true }]),
      'work:getTaskList': () => success({ tasks: [task('a')] }),
    });
    // This id is not among the workspaces the host returns, so loading them must reset the
    // selection to null and request the list once, without a workspace.
    workTaskStore.setState({ activeWorkspaceId: 'ws_gone' });
    await store().loadWorkspaces();
    expect([ids(), store().activeWorkspaceId]).toEqual([['a'], null]);
    expect(host.got('work:getTaskList')).toMatchObject([{ workspaceId: undefined }]);
  });

  it('open the task that was requested last, in whichever order the answers arrive', async () => {
    const answers = [lateAnswer(), lateAnswer()];
    let asked = 0;
    installTestHost({ 'work:getTask': () => answers[asked++]?.handler() });
    const openings = [store().loadTaskById('a'), store().loadTaskById('b')];
    // Task 'b' was requested last but is answered first; the later answer for 'a' must neither
    // open it nor leave the store loading.
    answers[1]?.give(success({ task: task('b') }));
    answers[0]?.give(success({ task: task('a') }));
    await Promise.all(openings);
    expect(store()).toMatchObject({ currentTaskId: 'b', currentTask: { id: 'b' }, isLoading: false });
  });

  it('leave a refused permission request open, and a newer one alone', async () => {
    const replies = [failure('down'), success()];
    installTestHost({
      'work:respondPermission': () => {
        const reply = replies.shift();
        // Raises the next request before the reply to the first one is returned. The store must
        // therefore clear the pending request only if it is still per_1, or per_2 would vanish
        // unanswered. The handler may use the constant declared below it, because it runs only
        // after that declaration.
        if (reply?.code === 0) store().handlePermissionRequested({ ...request, id: 'per_2' });
        return reply;
      },
    });
    const request = { id: 'per_1', sessionID: 'a', taskId: 'a', metadata: {} };
    store().handlePermissionRequested(request);
    expect(await store().respondToPermission(true, false)).toBe(false);
    expect(store().pendingPermission?.id).toBe('per_1');
    expect(await store().respondToPermission(true, false)).toBe(true);
    expect(store().pendingPermission?.id).toBe('per_2');
  });
});

describe('the host’s events', () => {
  it('change the open task with the listed one, and add no message twice', () => {
    store().handleTaskCreated(task('a'));
    store().handleMessagesAdded('a', [message('m1', { thinkContent: 'Hm' }), message('m2')]);
    // Held to compare by identity: messages that are all known must leave the very same task
    // object, not an equal copy.
    const before = store().tasks[0];
    store().handleMessagesAdded('a', [message('m1'), message('m2')]);
    expect(store().tasks[0]).toBe(before);

    // The undefined thinkContent means no change, so 'Hm' stays while the content becomes 'More'.
    store().handleMessageUpdated('a', 'm1', 'More', undefined, true);
    store().handleTaskUpdated('a', { status: 'failed', error: 'Why' });
    store().handleProgressUpdated('unknown', 1);
    // The open task and its list entry must be one object after every event, or the two would show
    // different states.
    expect(store().currentTask).toBe(store().tasks[0]);
    expect(store().currentTask).toMatchObject({
      status: 'failed',
      error: 'Why',
      messages: [{ content: 'More', thinkContent: 'Hm', isError: true }, { content: 'm2' }],
    });

    store().handleTaskDeleted('a');
    expect(store()).toMatchObject({ tasks: [], currentTask: null, currentTaskId: null });
  });
});
