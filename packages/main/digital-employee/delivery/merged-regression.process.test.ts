/*
 * Runs a merged regression against a stored item and an MCP server with scripted answers, then
 * checks the item's status, its error, its history and the calls that the server got. A helper
 * wires the item, server and configuration together, with one scripted list serving both the run
 * and the status tool. Both tests act on the same store that the regression reads, so a status set
 * by a test is seen by a run in progress.
 */
import type { EmployeeContextSnapshot } from '@velmor/shared/digital-employee/employee-context';
import { expect, test, vi } from 'vitest';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { itemWithSession, SESSION } from '../testing/item-with-session.ts';
import { MergedRegression } from './merged-regression.ts';

/** A merged item whose project verifies it with a job that gives these answers. */
function mergedItem(...answers: object[]) {
  // The item has to end up as VERIFYING, because a regression leaves an item in any other status
  // alone.
  const item = itemWithSession('RUNNING', 'SETTLING', 'MR_PENDING', 'REVIEW_REQUIRED', 'VERIFYING');
  const server = new AnsweringMcpServer({ run: answers, status: answers });
  const job = { connection: server.connection, name: 'smoke', runTool: 'run', statusTool: 'status' };
  const config = { integrations: { regression: job } };
  const captureCapabilityLearning = vi.fn(() => null);
  const silent = () => {};
  const regression = new MergedRegression({
    getWorkItemStore: () => item.store,
    contexts: { workItemEmployeeContext: () => ({ config }) as unknown as EmployeeContextSnapshot },
    learnings: { captureCapabilityLearning },
    log: { info: silent, debug: silent, warn: silent, error: silent },
  });
  const run = () => regression.runMergedRegression(item.id, SESSION);
  return { ...item, server, run, captureCapabilityLearning };
}

const RUNNING = { id: 'job', status: 'running', exitCode: null };

// An output of '\n' is blank once trimmed, so the third row expects the exit code in the error.
// The last row's answer is no valid job: the error thrown for it blocks the item as well.
test.each([
  [{ status: 'passed', exitCode: 0, output: 'fine' }, 'COMPLETED', null],
  [{ status: 'failed', exitCode: 1, output: 'no\n' }, 'BLOCKED', 'no\n'],
  [{ status: 'failed', exitCode: 3, output: '\n' }, 'BLOCKED', '回归执行失败，退出码：3'],
  [{ status: 'failed', exitCode: null }, 'BLOCKED', '回归执行失败'],
  [{ status: 'odd' }, 'BLOCKED', 'MCP 作业字段不合法'],
])('a regression that ends with %j leaves its item %s', async (end, status, error) => {
  const { run, item, newEvents, captureCapabilityLearning } = mergedItem({ id: 'job', ...end });
  // The second call finds the item's id in flight and returns at once, so one pair of events is
  // expected, not two.
  await Promise.all([run(), run()]);
  expect(item()).toMatchObject({ status, error });
  const passed = status === 'COMPLETED';
  const eventType = `work_item.regression_${passed ? 'passed' : 'failed'}`;
  const expected = [eventType, 'status.changed'].map((type) => expect.objectContaining({ eventType: type }));
  expect(newEvents()).toEqual(expected);
  expect(captureCapabilityLearning).toHaveBeenCalledTimes(passed ? 1 : 0);
});

test('a job goes on after a restart of the host, and one of an item that was changed is given up', async () => {
  const passed = { id: 'job', status: 'passed', exitCode: 0 };
  const { run, server, store, id, item } = mergedItem(RUNNING);
  const given = run();
  await vi.waitFor(() => expect(item()?.detail.remoteRegressionJob?.status).toBe('running'));
  const detail = item()?.detail;
  // The regression no longer finds its item in VERIFYING, so it must store neither an error nor
  // further progress of the job.
  store.setStatus(id, 'BLOCKED');
  await given;
  expect(item()).toMatchObject({ status: 'BLOCKED', error: null, detail });

  store.setStatus(id, 'VERIFYING');
  // Execution, commit and attempt are unchanged, so the stored job has the same key and is
  // resumed: only its status is asked for.
  server.answer({ run: [], status: [passed] });
  await run();
  expect(server.calls()).toMatchObject([{ tool: 'status', input: { id: 'job' } }]);
  expect(item()?.status).toBe('COMPLETED');
});
