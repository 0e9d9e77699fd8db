/*
 * Runs the two hooks that decide a session's model and agent against a host whose answers are set
 * up here. Both keep the user's choices in a `Drafts`, so the tests rerender one hook with
 * changing session ids and read what it then resolves to. The steps build on each other: a choice
 * made early is expected again further down, so their order matters.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { Drafts } from '../editor/drafts.ts';
import { useSessionAgent } from './use-session-agent.ts';
import { useSessionModel } from './use-session-model.ts';

it('keeps a picked model for its session only, and follows the stored one elsewhere', async () => {
  // The handler below reads this variable at each call, so a later assignment changes what the
  // next reload returns.
  let stored = 'p/first';
  const host = installTestHost({
    'work:getSelectedModel': () => success({ model: { provider: 'p', model: stored, displayName: '' } }),
    'work:getAllApiKeyStatus': () =>
      success({ P: { exists: true }, q: { exists: false }, r: { exists: false, keyless: true } }),
    'work:getAvailableProviders': () => success({ providers: [] }),
  });
  const drafts = new Drafts();
  const { result, rerender } = renderHook((sessionId) => useSessionModel(sessionId, drafts), {
    initialProps: null as string | null,
  });
  const modelOf = (sessionId: string | null) => {
    rerender(sessionId);
    return result.current.model?.model;
  };
  // `P` is lower-cased, `q` has no key, and `r` counts because it is keyless. Waiting here also
  // ensures that the settings have loaded.
  await waitFor(() => expect([...result.current.configuredProviderIds]).toEqual(['p', 'r']));

  // No session exists yet, so the pick is held under null until `becomeSession` hands it to
  // `created`.
  act(() => result.current.pick('p', 'p/picked', ''));
  act(() => drafts.becomeSession('created', {}));
  expect(['created', 'other', null, 'created'].map(modelOf)).toEqual(['p/picked', 'p/first', 'p/first', 'p/picked']);
  expect(host.got('work:setSelectedModel')).toEqual([]);

  stored = 'p/second';
  act(() => dispatchWindowEvent('halden:providers-changed'));
  await waitFor(() => expect(modelOf('other')).toBe('p/second'));
});

it("uses the bound agent, else the user's choice, else the last one used, else the default", async () => {
  const binding = { workspaceId: 'ws', sessionId: 'team', runtimeAgentId: 'runtime' };
  installTestHost({ 'agentTeam:getSessionBinding': () => success(binding) });
  const base: Parameters<typeof useSessionAgent>[0] = {
    workspaceId: 'ws',
    sessionId: 's',
    session: null,
    preset: null,
    workItem: null,
    drafts: new Drafts(),
  };
  const { result, rerender } = renderHook(useSessionAgent, { initialProps: base });
  const agentWith = (changes: Partial<typeof base>) => {
    rerender({ ...base, ...changes });
    return result.current.agent;
  };
  const executionAgent = { id: 'velmor-employee-1', name: 'Ada' };

  expect(agentWith({ sessionId: null, preset: 'science' })).toBe('research');
  // An employee's agent does not count as the last one used, nor does the agent of a record for
  // another session.
  expect(agentWith({ session: { id: 's', agent: 'velmor-employee-1' } })).toBe('velmor');
  expect(agentWith({ session: { id: 'earlier', agent: 'build' } })).toBe('velmor');
  expect(agentWith({ session: { id: 's', agent: 'build' } })).toBe('build');
  act(() => result.current.choose('plan'));
  expect(agentWith({ workItem: { id: '1', workspaceId: 'ws', executionAgent } })).toBe('velmor-employee-1');
  // The work item locks the agent at this point, so this choice is dropped and `plan` survives.
  act(() => result.current.choose('ignored'));
  expect(agentWith({ workItem: { id: '1', workspaceId: 'other', executionAgent } })).toBe('plan');

  rerender({ ...base, sessionId: 'team' });
  await waitFor(() => expect(result.current.lockedAgent).toEqual({ id: 'runtime', name: '专家' }));
  expect(agentWith({})).toBe('plan');
});
