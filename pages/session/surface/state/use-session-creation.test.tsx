import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { requiredTeamMcpRegistry } from '../../../extensions/model/mcp/required-team-mcps.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { claimUnsentTexts } from '../../../shell/host/unsent-texts.ts';
import { HaldenContext, type HaldenStore } from '../../../shell/state/halden-context.ts';
import { HaldenAppProvider, useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { installTestHost, lateAnswer, success, toasts } from '../../../shell/testing/test-host.ts';
import { EditorField } from '../../editor/editor-field.ts';
import { EMPTY_STATE } from '../../model/runtime/runtime-state.ts';
import { usePromptSetup } from './use-prompt-setup.ts';
import { useSelection } from './use-selection.ts';
import { useSessionCreation } from './use-session-creation.ts';

const PROMPT = [{ type: 'text' as const, text: 'Hello' }];
const DRAFT = { workspaceId: 'ws_1', slug: 'legal', version: '1', displayName: 'Legal' };

function newSessionView(workspaces: object[] = []) {
  const client = {
    listSkills: async () => ({ items: [] }),
    createZarnSession: vi.fn(async () => ({ id: 'ses_new' })),
    listMcpStatus: async (): Promise<unknown> => ({ data: [{ name: 'db', status: { status: 'connected' } }] }),
    listMcpToolIds: async () => ({ output: { tools: ['db_query'] } }),
    sessionPromptAsync: vi.fn(async (_workspace: string, _session: string, _body: object) => {}),
  };
  const store = createStore((set) => ({
    client,
    workspaces,
    workspaceGroups: [],
    selectedWsId: 'ws_1',
    selectedSessionId: null,
    setSelectedWsId: (selectedWsId: string) => set({ selectedWsId }),
    setSelectedSessionId: (selectedSessionId: string) => set({ selectedSessionId }),
    refreshWorkspaceSessions: async () => true,
    refreshSession: async () => {},
  }));
  const wrapper = ({ children }: { children: ReactNode }) => (
    <HaldenContext value={store as HaldenStore}>
      <HaldenAppProvider>{children}</HaldenAppProvider>
    </HaldenContext>
  );
  const noteFirstPrompt = vi.fn();
  const { result } = renderHook(
    () => {
      const selection = useSelection();
      const setup = usePromptSetup(selection, EMPTY_STATE, () => {});
      return {
        app: useHaldenApp(),
        key: selection.key,
        drafts: setup.composerProps.drafts,
        choices: setup.choices,
        ...useSessionCreation(selection, setup, { ...EMPTY_STATE, noteFirstPrompt }),
      };
    },
    { wrapper },
  );
  const openSession = (id: string) => act(() => (store as HaldenStore).getState().setSelectedSessionId(id));
  const selectWorkspace = (id: string) => act(() => (store as HaldenStore).getState().setSelectedWsId(id));
  return {
    client,
    result,
    noteFirstPrompt,
    openSession,
    selectWorkspace,
    send: () => act(() => result.current.createSessionAndSend(PROMPT)),
  };
}

test('a prompt for another workspace makes one session there, also when it is sent twice', async () => {
  installTestHost();
  const { client, result, noteFirstPrompt } = newSessionView();
  const { createSessionAndSend } = result.current;
  const sent = await act(() =>
    Promise.all([createSessionAndSend(PROMPT, 'ws_2'), createSessionAndSend(PROMPT, 'ws_2')]),
  );

  expect(sent).toEqual([true, false]);
  expect(client.createZarnSession.mock.calls).toEqual([['ws_2', { title: 'Hello' }]]);
  expect(result.current.key).toBe('ws_2::ses_new');
  expect(noteFirstPrompt.mock.calls).toEqual([['ses_new']]);
});

test('a first prompt that is ready only after the user has left starts its session, which is not shown', async () => {
  installTestHost();
  const { client, result, openSession } = newSessionView();
  const { listMcpStatus } = client;
  let answer = () => {};
  const asked = new Promise<void>((resolve) => (answer = resolve));
  client.listMcpStatus = () => asked.then(listMcpStatus);
  const sent = result.current.createSessionAndSend([...PROMPT, { type: 'mcp', name: 'db' }], 'ws_2');
  openSession('ses_other');
  answer();
  expect(await act(() => sent)).toBe(true);
  expect(client.sessionPromptAsync.mock.calls.map(([workspace, session]) => [workspace, session])).toEqual([
    ['ws_2', 'ses_new'],
  ]);
  expect(result.current.key).toBe('ws_1::ses_other');
});

test('a new task need not wait for the last one, and a refused prompt comes back without another session', async () => {
  installTestHost();
  claimUnsentTexts('user');
  const { client, result, send } = newSessionView();
  const { drafts } = result.current;
  const field = new EditorField(document.createElement('div'), () => {});
  field.replaceAll('Hello');
  drafts.show(null, field);
  let refuse = (_: Error) => {};
  client.sessionPromptAsync.mockImplementationOnce(() => new Promise((_, reject) => (refuse = reject)));
  const first = result.current.createSessionAndSend(PROMPT);
  await waitFor(() => expect(client.sessionPromptAsync).toHaveBeenCalledOnce());

  act(() => dispatchWindowEvent('composer:clearSlashes'));
  expect([result.current.preparing, field.outline]).toEqual([false, '']);
  refuse(new Error('Offline'));
  expect([await act(() => first), field.outline, result.current.key]).toEqual([false, 'Hello', 'ws_1::']);
  expect(await send()).toBe(true);
  expect(client.createZarnSession).toHaveBeenCalledOnce();
});

test.each(['stays', 'has begun another task'])(
  'an agent and a model that are picked while the first prompt is being sent are those of its session, also when the user %s',
  async (what) => {
    installTestHost();
    const { client, result, openSession } = newSessionView();
    const field = new EditorField(document.createElement('div'), () => {});
    const { drafts } = result.current;
    drafts.show(null, field);
    let post = () => {};
    client.sessionPromptAsync.mockImplementationOnce(() => new Promise((resolve) => (post = resolve)));
    const sent = result.current.createSessionAndSend(PROMPT);
    await waitFor(() => expect(client.sessionPromptAsync).toHaveBeenCalledOnce());
    const model = { provider: 'p', model: 'p/picked', displayName: '' };
    act(() => drafts.choose({ agent: { name: 'plan', preset: null }, model }));
    if (what !== 'stays') act(() => dispatchWindowEvent('composer:clearSlashes'));
    post();
    await act(() => sent);

    expect(client.sessionPromptAsync.mock.calls[0]?.[2]).toMatchObject({ agent: 'velmor' });
    openSession('ses_new');
    expect(result.current.choices).toEqual({ agent: 'plan', model });
  },
);

test.each([
  [new TypeError('Failed to fetch'), 'Agent 服务暂时没有响应，请稍后重试', 1],
  [new Error('Request timed out.'), 'Agent 服务暂时没有响应，请稍后重试', 1],
  [new ApiError(503, 'unavailable', 'Service Unavailable'), 'Agent 服务暂时没有响应，请稍后重试', 1],
  [new ApiError(404, 'not_found', 'No such session'), 'No such session', 2],
  [
    new ApiError(400, 'folder_missing', 'Missing', { folder: '/mnt/项目' }),
    '找不到项目文件夹 /mnt/项目。请连接它所在的磁盘，或恢复文件夹的名称，然后重新发送。',
    1,
  ],
  [
    new ApiError(400, 'no_model', 'Not set up', { provider: 'deepseek' }),
    '模型提供商 deepseek 现在不能使用。请检查它的密钥，或选择其他模型。',
    1,
  ],
])('a first prompt that fails with %s says "%s", and two tries make %i session(s)', async (error, text, sessions) => {
  installTestHost();
  const { client, result, send } = newSessionView();
  client.sessionPromptAsync.mockRejectedValueOnce(error);
  expect([await send(), toasts(), await send()]).toEqual([false, [text], true]);
  expect(client.createZarnSession).toHaveBeenCalledTimes(sessions);
  expect(result.current.key).toBe('ws_1::ses_new');
});

test('a first prompt to a provider whose new key waits for running tasks says so', async () => {
  installTestHost({ 'halden:isKeyChangePostponed': () => success({ postponed: true }) });
  const { client, send } = newSessionView();
  client.sessionPromptAsync.mockRejectedValueOnce(
    new ApiError(400, 'no_model', 'Not set up', { provider: 'deepseek' }),
  );
  await send();
  await waitFor(() => expect(toasts()).toEqual([expect.stringContaining('密钥的更改要等')]));
});

test('a team is summoned once its MCP servers are there, and only once when its prompt fails', async () => {
  const requiredMcps = [{ slug: 'contracts', version: '2' }];
  const answers = [
    { code: 409, msg: 'Connect contracts', data: { requiredMcps } },
    success({ session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } }),
  ];
  const host = installTestHost({ 'agentTeam:summon': () => answers.shift() });
  const { client, result, send } = newSessionView();
  act(() => result.current.app.setAgentTeamDraft(DRAFT));

  expect(await send()).toBe(false);
  expect([result.current.teamConnectionIssue?.message, toasts()]).toEqual(['Connect contracts', []]);
  act(() => result.current.teamConnectionIssue?.onManage());
  expect([requiredTeamMcpRegistry.get('ws_1'), result.current.app.extensionSubTab]).toEqual([requiredMcps, 'mcp']);

  client.sessionPromptAsync.mockRejectedValueOnce(new Error('Offline'));
  expect([await send(), toasts(), await send()]).toEqual([false, ['Offline'], true]);
  const [first, second] = client.sessionPromptAsync.mock.calls;
  expect(second).toEqual(first);
  expect(second).toMatchObject(['ws_1', 'ses_team', { agent: 'team-legal', messageID: expect.any(String) }]);
  expect(host.got('agentTeam:summon')).toEqual([DRAFT, DRAFT]);
  expect(result.current).toMatchObject({ key: 'ws_1::ses_team', app: { agentTeamDraft: null } });
});

test.each([
  ['another project was chosen for the new task', 'local', 'ws_2'],
  ['the new task was for a remote project, which has no teams', 'remote', 'ws_1'],
])('a team that is chosen after %s runs where the composer says', async (_, workspaceType, runsIn) => {
  const team = { session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } };
  const host = installTestHost({ 'agentTeam:summon': () => success(team) });
  const projects = [
    { id: 'ws_1', path: '/1' },
    { id: 'ws_2', path: '/2', workspaceType },
  ];
  const { client, result, send } = newSessionView(projects);
  act(() => result.current.drafts.chooseWorkspace('ws_2'));
  act(() => result.current.app.setAgentTeamDraft(DRAFT));
  expect(result.current.draft).toEqual({ ...DRAFT, workspaceId: runsIn });
  expect(result.current.key, 'the selection').toBe('ws_1::');

  expect(await send()).toBe(true);
  expect(host.got('agentTeam:summon')).toEqual([{ ...DRAFT, workspaceId: runsIn }]);
  expect(client.sessionPromptAsync.mock.calls[0]?.slice(0, 2)).toEqual([runsIn, 'ses_team']);
  expect(result.current.key).toBe(`${runsIn}::ses_team`);
});

test('a team is not used for a text that was begun for another project than the team', async () => {
  const host = installTestHost();
  const { client, result, selectWorkspace } = newSessionView([{ id: 'ws_1' }, { id: 'ws_2' }]);
  const field = new EditorField(document.createElement('div'), () => {});
  act(() => result.current.app.setAgentTeamDraft(DRAFT));
  selectWorkspace('ws_2');
  act(() => result.current.drafts.show(null, field));
  field.replaceAll('Hello');
  selectWorkspace('ws_1');
  expect(result.current.draft).toBeNull();
  expect(await act(() => result.current.createSessionAndSend(PROMPT, 'ws_2'))).toBe(true);
  expect(host.got('agentTeam:summon')).toEqual([]);
  expect(client.sessionPromptAsync.mock.calls[0]?.[0]).toBe('ws_2');
});

test('the user need not wait for a team: another try joins the first, and meanwhile other tasks can start', async () => {
  const late = lateAnswer();
  const host = installTestHost({ 'agentTeam:summon': late.handler });
  const { client, result, send } = newSessionView();
  act(() => result.current.app.setAgentTeamDraft(DRAFT));
  const sent = result.current.createSessionAndSend(PROMPT);
  await waitFor(() => expect(result.current.cancel).toBeDefined());
  act(() => result.current.cancel?.());
  expect(await sent).toBe(false);
  await waitFor(() => expect(result.current).toMatchObject({ preparing: false, cancel: undefined }));

  late.give(success({ session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } }));
  expect(await send()).toBe(true);
  expect(client.sessionPromptAsync).toHaveBeenCalledOnce();
  expect(host.got('agentTeam:summon')).toHaveLength(1);
});
