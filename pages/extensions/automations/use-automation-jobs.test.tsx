/*
 * Tests the job list hook against a test host: which jobs survive when a workspace fails or
 * answers late, and how workspaces of the same name are labelled.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { useAutomationJobs } from './use-automation-jobs.ts';

test('a workspace that fails keeps its jobs, and the answer to an older refresh is dropped', async () => {
  const late = lateAnswer();
  const listOf = (id: string) => success({ items: [{ id }] });
  // The handler looks up `answers` at each request, so assigning a new object changes what the
  // next refresh gets. The refresh on mount is left waiting for `a`.
  let answers: Record<string, unknown> = { a: late.handler(), b: listOf('b0') };
  installTestHost({ 'cron:listJobs': (params) => answers[(params as { workspaceId: string }).workspaceId] });
  const halden = createStore(() => ({ workspaces: ['a', 'b'].map((id) => ({ id, name: id })) }) as HaldenValue);
  const { result, unmount } = renderHook(useAutomationJobs, {
    wrapper: ({ children }) => <HaldenContext value={halden}>{children}</HaldenContext>,
  });

  answers = { a: listOf('a1'), b: listOf('b1') };
  await act(result.current.refresh);
  answers = { a: failure('尚未就绪'), b: listOf('b2') };
  await act(result.current.refresh);
  // The first refresh gets its last answer only now, after two newer ones, so `a0` must not show
  // up.
  await act(async () => late.give(listOf('a0')));
  // `b2` comes first because fresh jobs precede those kept for a failed workspace; `a1` is left
  // from the second refresh.
  expect(result.current).toMatchObject({ jobs: [{ id: 'b2' }, { id: 'a1' }], error: 'a: 尚未就绪', loading: false });
  unmount();
});

test('projects of the same name are told apart by their folders', async () => {
  installTestHost({ 'cron:listJobs': () => success({ items: [{ id: 'job' }] }) });
  // `slice(3)` cuts off the parent folder, so the first two get the same name and the third a
  // unique one.
  const workspaces = ['/a/报告', '/b/报告', '/b/周报'].map((path) => ({ id: path, name: path.slice(3), path }));
  const halden = createStore(() => ({ workspaces }) as HaldenValue);
  const { result } = renderHook(useAutomationJobs, {
    wrapper: ({ children }) => <HaldenContext value={halden}>{children}</HaldenContext>,
  });
  await act(result.current.refresh);
  const names = result.current.jobs.map(({ workspaceName }) => workspaceName);
  expect(names).toEqual(['报告 (/a/报告)', '报告 (/b/报告)', '周报']);
});
