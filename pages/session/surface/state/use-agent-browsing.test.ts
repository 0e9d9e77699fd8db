/*
 * Renders `useAgentBrowsing` against a fake host and checks which calls reach it, and in what
 * order, when a turn ends. The message with the opened tab and the idle status arrive in the same
 * render, so the hook gets no earlier chance to bind the page handle.
 */
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { installTestHost, success } from '../../../shell/testing/test-host.ts';
import type { SidePanelState } from '../../../side-panels/model/side-panel-store.ts';
import type { RuntimeState } from '../../model/runtime/runtime-state.ts';
import { useAgentBrowsing } from './use-agent-browsing.ts';

test('a tab that the agent opens at the end of its turn belongs to the session when the turn ends', () => {
  const asked: string[] = [];
  // Only the actions listed below record themselves, so the hook's cursor call does not show up in
  // `asked`.
  const note = (action: string) => () => {
    asked.push(action);
    return success();
  };
  const actions = ['browser:bindHandleToSession', 'browser:aiTaskEnd'];
  installTestHost(Object.fromEntries(actions.map((action) => [action, note(action)])));
  const scope = { workspacePath: '/work', workspaceId: 'ws', sessionId: 'A' };
  const panel = { scope, browserTabs: [], surfaceTabs: [], activeBrowserTabId: null } as unknown as SidePanelState;
  const prompt = { info: { id: 'u', role: 'user' }, parts: [] };
  const open = { type: 'tool', tool: 'velmor-browser_open', state: { output: 'pg_0123456789' } };
  const runtime = (type: string, ...messages: object[]) => ({ status: { type }, messages }) as unknown as RuntimeState;

  const initialProps = runtime('busy', prompt);
  const { rerender } = renderHook((state: RuntimeState) => useAgentBrowsing(panel, state), { initialProps });
  rerender(runtime('idle', prompt, { info: { id: 'a', role: 'assistant' }, parts: [open] }));
  // Compares the order too: the binding has to come before the end of the task.
  expect(asked).toEqual(actions);
});
