/*
 * Drives a WorkItemBoard against a fake host and checks what its view holds after each poll,
 * action or failure. Every test goes through startBoard, which installs the host's answers, starts
 * the board and stops it when the test ends. Time is faked, so a poll happens only when a test
 * moves the clock. Tests change host.items or a flag between polls to play a host whose data
 * changes, then read the view anew.
 */
import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { listingOf, workItem } from '../work-items/testing/work-items.ts';
import { WorkItemBoard } from './work-item-board.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Has to equal the board's own poll interval, which is not exported. With a smaller number here,
 * advancing the clock once would not reach the next poll.
 */
const POLL_MS = 3000;

/** A started board whose host has these items. */
function startBoard(handlers: Record<string, (params: never) => unknown> = {}) {
  // The handler reads host.items at each call, so a test that assigns a new list changes the
  // answer to the next poll.
  const host = { items: [workItem()] };
  // The host must be installed before the board starts, because start() sends its first requests
  // at once. The given handlers are spread last and so replace the defaults.
  const requests = installTestHost({
    'digitalEmployee:listWorkItems': (params) => listingOf(host.items, params),
    'digitalEmployee:listCapabilityLearnings': () => success({ items: [] }),
    'digitalEmployee:listEvents': () => success({ items: [] }),
    'digitalEmployee:listExecutions': () => success({ items: [] }),
    ...handlers,
  });
  const board = new WorkItemBoard('ws');
  board.start();
  onTestFinished(() => board.stop());
  return { host, board, requests, view: () => board.view.getState() };
}

const titles = (items: WorkItemRow[] | null) => items?.map(({ title }) => title);
/**
 * Advancing by zero lets answers that are already due arrive, without reaching the next poll.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

test('an answer that a newer refresh has overtaken changes nothing', async () => {
  const late = lateAnswer();
  // The read that start() sends takes the late answer, and the explicit refresh takes the second
  // one. When 'old' arrives, its refresh is no longer the latest and is dropped.
  const answers = [late.handler, () => success({ items: [workItem({ title: 'new' })] })];
  const { board, view } = startBoard({ 'digitalEmployee:listWorkItems': () => answers.shift()?.() });
  await board.refreshBoard();
  late.give(success({ items: [workItem({ title: 'old' })] }));
  await settle();
  expect(titles(view().items)).toEqual(['new']);
});

test('a host that answers slower than the board asks is still shown', async () => {
  // Each answer takes 6000 ms, so the poll at 3000 ms finds the first read still running and is
  // skipped. If it started a second refresh, that would overtake the first, and no answer would
  // ever count.
  const slow = () => new Promise((resolve) => setTimeout(() => resolve(success({ items: [workItem()] })), 2 * POLL_MS));
  const { view } = startBoard({ 'digitalEmployee:listWorkItems': slow });
  await vi.advanceTimersByTimeAsync(2 * POLL_MS);
  expect(view().items).toHaveLength(1);
});

test('a failed read keeps what is shown and says so until a read works', async () => {
  let broken = false;
  const { view } = startBoard({
    'digitalEmployee:listCapabilityLearnings': () => (broken ? failure('locked') : success({ items: [] })),
  });
  await settle();
  broken = true;
  await vi.advanceTimersByTimeAsync(POLL_MS);
  // The list was read in the same refresh and stays visible. For learnings the view shows a text
  // of its own, not the host's 'locked'.
  expect(view()).toMatchObject({ items: [{ id: 'item' }], refreshError: '项目经验加载失败，任务仍可查看' });
  broken = false;
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect(view().refreshError).toBeNull();
});

test('a history that cannot be read is not shown as empty', async () => {
  const { board, view } = startBoard({ 'digitalEmployee:listEvents': () => failure('locked') });
  board.openItem('item');
  await settle();
  // The executions were read, but a history is stored only when both halves succeed.
  expect(view()).toMatchObject({ history: null, historyError: 'locked' });
});

test('a new item opens once, as soon as the list holds it, and then follows the list', async () => {
  const { host, board, view } = startBoard();
  board.openItem('new');
  await settle();
  expect(view().openItem).toBeNull();

  host.items = [workItem({ id: 'new', status: 'READY' }), ...host.items];
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect(view().openItem?.status).toBe('READY');
  host.items = [workItem({ id: 'new', status: 'RUNNING' })];
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect(view().openItem?.status).toBe('RUNNING');

  // Showing the item ended the wait for its id, so the next poll has no reason to open it again.
  board.closeItem();
  await vi.advanceTimersByTimeAsync(POLL_MS);
  expect(view().openItem).toBeNull();
});

test('a failed start says why and shows what the host recorded, until the next one works', async () => {
  const { host, board, view, requests } = startBoard({
    'digitalEmployee:startWorkItem': () => {
      // The first call records an error on the item and refuses. The second call finds that error
      // and succeeds.
      if (host.items[0]?.error) return success({ item: host.items[0], session: { id: 'ses' } });
      host.items = [workItem({ status: 'READY', currentExecutionId: 'run', error: '服务尚未就绪' })];
      return failure('服务尚未就绪');
    },
  });
  await settle();
  board.openItem('item');
  const started = board.execute('item');
  // Busy is set before the first await, so it can be seen while the call is still pending.
  expect(view().busy).toBe(true);
  expect(await started).toBe(false);
  expect(view()).toMatchObject({ busy: false, actionError: '服务尚未就绪', openItem: { status: 'READY' } });

  expect(await board.execute('item')).toBe(true);
  expect(view().actionError).toBeNull();
  expect(requests.got('digitalEmployee:startWorkItem')).toEqual(Array(2).fill({ id: 'item', workspaceId: 'ws' }));
});

test('a call that the host never answers frees the buttons and says so', async () => {
  const { board, view } = startBoard({
    'digitalEmployee:continueWorkItem': () => Promise.reject(new Error('The host has stopped')),
  });
  expect(await board.continue('item')).toBe(false);
  expect(view()).toMatchObject({ busy: false, actionError: 'The host has stopped' });
});

test('a deleted item closes, and its history is asked for no more', async () => {
  const { host, board, view, requests } = startBoard({
    'digitalEmployee:deleteWorkItem': () => {
      const [item] = host.items.splice(0);
      return success({ item });
    },
  });
  board.openItem('item');
  await settle();
  await board.delete('item');
  expect(view()).toMatchObject({ openItem: null, items: [] });
  await vi.advanceTimersByTimeAsync(POLL_MS);
  // The one request came from opening the item. Closing it stops the history timer, and it happens
  // before the action reads again, so neither asks for more.
  expect(requests.got('digitalEmployee:listEvents')).toHaveLength(1);
});
