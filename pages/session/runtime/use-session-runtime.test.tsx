/*
 * Runs the session runtime hook against a scripted session and checks what reaches its consumers
 * and the host. Each test mounts the hook, selects session A, then moves the script or the store
 * on inside act, so that React has applied the change before the assertion reads it. Covered are
 * the display hold over run periods, the polling for a question, and whose question is shown.
 */
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it } from 'vitest';
import { HaldenContext, type HaldenStore } from '../../shell/state/halden-context.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { answer, scriptedRuntime, settle, snapshot } from '../model/runtime/testing/scripted-session.ts';
import { useSessionRuntime } from './use-session-runtime.ts';

/**
 * The script's inputs double as the store in the context, so whatever a test sets on
 * session.inputs is what the hook reads.
 */
function mount(session: ReturnType<typeof scriptedRuntime>) {
  const store = session.inputs as unknown as HaldenStore;
  const wrapper = ({ children }: { children: ReactNode }) => <HaldenContext value={store}>{children}</HaldenContext>;
  return renderHook(useSessionRuntime, { wrapper });
}

it('keeps the display awake once for each running period, and no longer after it unmounts', async () => {
  const session = scriptedRuntime();
  const { result, unmount } = mount(session);
  // Counts so far, as [holds, releases].
  const holds = () =>
    ['halden:preventDisplaySleep', 'halden:allowDisplaySleep'].map((name) => session.host.got(name).length);
  await act(() => session.select('A'));
  await act(() => result.current.sendPrompt({ parts: [] }));
  await act(() => session.busy());
  await act(() => session.emit('session.error', { error: { message: 'timeout' } }));
  // A retry still counts as running, so the first hold has not been released: [1, 0].
  expect([result.current.status.type, holds()]).toEqual(['retry', [1, 0]]);
  await act(() => result.current.abort());
  await act(() => session.busy());
  unmount();
  // The abort released the first hold, the second busy period took another, and unmounting
  // released that one: [2, 2].
  expect(holds()).toEqual([2, 2]);
});

it('polls for the question of a waiting tool until it is known', async () => {
  const session = scriptedRuntime();
  const tool = {
    id: 't',
    messageID: 'a',
    sessionID: 'A',
    type: 'tool',
    tool: 'question',
    state: { status: 'running' },
  };
  session.client.getSessionSnapshot.mockResolvedValue(snapshot('busy', [answer('a', [tool])]));
  const { result, unmount } = mount(session);
  await act(() => session.select('A'));
  await act(() => settle(3000));
  session.client.questionList.mockResolvedValue([{ id: 'q', sessionID: 'A', questions: [{ question: 'Which?' }] }]);
  await act(() => settle(1500));
  expect(result.current.question?.id).toBe('q');

  // Clearing the call count first makes the next check cover only the time after the question
  // became known.
  session.client.questionList.mockClear();
  await act(() => settle(5000));
  expect(session.client.questionList).not.toHaveBeenCalled();
  unmount();
});

it('shows the question of a sub-agent at any depth, but not that of a fork', async () => {
  const session = scriptedRuntime();
  const sessions = [
    { id: 'A', title: 'Root' },
    { id: 'helper', title: 'Helper', parentID: 'A' },
    { id: 'below', title: "Helper's helper", parentID: 'helper' },
    { id: 'copy', title: 'Fork', parentID: 'A', isFork: true },
  ];
  const workspace = { id: 'ws', name: 'work', path: '/work' } as Workspace;
  session.inputs.setState({ workspaceGroups: [{ workspace, sessions, hasMore: false, status: 'ready', error: null }] });
  const { result, unmount } = mount(session);
  await act(() => session.select('A'));
  const ask = (sessionID: string) =>
    act(() =>
      session.inputs.setState({ questionBySessionId: { [sessionID]: { id: sessionID, sessionID, questions: [] } } }),
    );
  // Each call puts a map with this single entry in place, so the fork's question can't linger into
  // the next step.
  await ask('copy');
  expect(result.current.question).toBeNull();
  // Two levels down: below has the parent helper, whose parent is A.
  await ask('below');
  expect(result.current.question?.id).toBe('below');
  unmount();
});
