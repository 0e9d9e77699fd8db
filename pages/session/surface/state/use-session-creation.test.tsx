/*
 * Runs the hooks for selection, prompt setup and session creation together, over a small store and
 * a client that records its calls. The tests send a first prompt, directly or through the drafts,
 * and check where it arrived, what is selected afterwards, what is left in the field and which
 * toasts appeared. Several hold an answer back, so that the user can open another session, begin
 * another task or stop waiting in the middle of a send. Sending twice matters throughout: a
 * repeated try must not leave a second session behind unless the first one is gone.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { requiredTeamMcpRegistry } from '../../../extensions/model/mcp/required-team-mcps.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { HaldenContext, type HaldenStore } from '../../../shell/state/halden-context.ts';
import { HaldenAppProvider, useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { installTestHost, lateAnswer, success, toasts } from '../../../shell/testing/test-host.ts';
import { EMPTY_STATE } from '../../model/runtime/runtime-state.ts';
import { usePromptSetup } from './use-prompt-setup.ts';
import { useSelection } from './use-selection.ts';
import { useSessionCreation } from './use-session-creation.ts';

const PROMPT = [{ type: 'text' as const, text: 'Hello' }];
/**
 * The workspace is the one that the store selects at first, else the team would not apply. It
 * stays one object because summoning and finishing compare drafts by identity.
 */
const DRAFT = { workspaceId: 'ws_1', slug: 'legal', version: '1', displayName: 'Legal' };

/**
 * Without `workspaces`, a project chosen below the field is not found and the target stays the
 * selection. Tests about such a choice have to pass the list.
 */
function newSessionView(workspaces: object[] = []) {
  const client = {
    listSkills: async () => ({ items: [] }),
    createZarnSession: vi.fn(async () => ({ id: 'ses_new' })),
    // The wide return type lets a test put a delayed function in its place.
    listMcpStatus: async (): Promise<unknown> => ({ data: [{ name: 'db', status: { status: 'connected' } }] }),
    listMcpToolIds: async () => ({ output: { tools: ['db_query'] } }),
    sessionPromptAsync: vi.fn(async (_workspace: string, _session: string, _body: object) => {}),
  };
  // A real store, so the setters change the selection and render the hooks again. The null session
  // makes this the new-session view.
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
      // Selection, setup and creation feed each other in this order, as in the page, and so work
      // on the same drafts.
      const selection = useSelection();
      const setup = usePromptSetup(selection, EMPTY_STATE, () => {});
      return {
        app: useHaldenApp(),
        key: selection.key,
        drafts: setup.composerProps.drafts,
        choices: setup.choices,
        target: setup.target,
        ...useSessionCreation(selection, setup, { ...EMPTY_STATE, noteFirstPrompt }),
      };
    },
    { wrapper },
  );
  const openSession = (id: string | null) => act(() => (store as HaldenStore).getState().setSelectedSessionId(id));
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
  // Both calls begin in the same turn. The first marks itself as running before it waits for
  // anything, so the second finds the mark and returns false without a request.
  const sent = await act(() =>
    Promise.all([createSessionAndSend(PROMPT, 'ws_2'), createSessionAndSend(PROMPT, 'ws_2')]),
  );

  expect(sent).toEqual([true, false]);
  expect(client.createZarnSession.mock.calls).toEqual([['ws_2', { title: 'Hello' }]]);
  // The workspace is switched before the session exists, and the session is selected after its
  // prompt was posted.
  expect(result.current.key).toBe('ws_2::ses_new');
  expect(noteFirstPrompt.mock.calls).toEqual([['ses_new']]);
});

test('a first prompt that is ready only after the user has left starts its session, which is not shown', async () => {
  installTestHost();
  const { client, result, openSession } = newSessionView();
  const { listMcpStatus } = client;
  let answer = () => {};
  const asked = new Promise<void>((resolve) => (answer = resolve));
  // Holds the status back until `answer()` is called, then gives the usual one.
  client.listMcpStatus = () => asked.then(listMcpStatus);
  const sent = result.current.createSessionAndSend([...PROMPT, { type: 'mcp', name: 'db' }], 'ws_2');
  // The user leaves while the prompt is still being built. The selection is no longer current, so
  // the send neither switches to ws_2 nor shows the new session, yet it still posts the prompt.
  openSession('ses_other');
  answer();
  expect(await act(() => sent)).toBe(true);
  expect(client.sessionPromptAsync.mock.calls.map(([workspace, session]) => [workspace, session])).toEqual([
    ['ws_2', 'ses_new'],
  ]);
  expect(result.current.key).toBe('ws_1::ses_other');
});

test('a refused prompt comes back, also to a user who has begun another task, and is sent without another session', async () => {
  installTestHost();
  const { client, result, openSession } = newSessionView();
  const { drafts } = result.current;
  drafts.fieldOf(null).replaceAll('Hello');
  const late = lateAnswer();
  // Only the first post is held back. The second try gets the default answer.
  client.sessionPromptAsync.mockImplementationOnce(() => late.handler() as Promise<void>);
  const submit = () => drafts.send(null, () => result.current.createSessionAndSend(PROMPT));
  const first = submit();
  await waitFor(() => expect(client.sessionPromptAsync).toHaveBeenCalledOnce());
  // This event counts as choosing "new task", after which the first send may no longer switch the
  // view.
  act(() => dispatchWindowEvent('composer:clearSlashes'));
  drafts.fieldOf(null).replaceAll('Another task');
  act(() => late.give(Promise.reject(new ApiError(503, 'unavailable', 'Offline'))));
  // The refused text goes before what was written since, so neither is lost.
  expect([await act(() => first), drafts.fieldOf(null).outline]).toEqual([false, 'Hello\nAnother task']);
  drafts.fieldOf(null).replaceAll('Hello');
  expect(await act(submit)).toBe(true);
  // Two posts, one session: the same workspace and parts form the same text, by which the unposted
  // session is found again.
  expect(client.createZarnSession).toHaveBeenCalledOnce();
  openSession('ses_new');
  expect(drafts.fieldOf(null).isEmpty).toBe(true);
});

test('a first prompt whose answer is lost is sent once more as the same message', async () => {
  installTestHost();
  const { client, send } = newSessionView();
  // Fetch rejects like this when no response comes, so the prompt may have arrived all the same.
  client.sessionPromptAsync.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect([await send(), toasts()]).toEqual([true, []]);
  const [first, again] = client.sessionPromptAsync.mock.calls;
  // Equal arguments include the messageID, which marks the repeat as the same message and not as a
  // second one.
  expect(again).toEqual(first);
});

test('what is written and picked while the first prompt is being sent belongs to its session, but not for a user who has left', async () => {
  installTestHost();
  const { client, result, openSession } = newSessionView();
  const { drafts } = result.current;
  const model = { provider: 'p', model: 'p/picked', displayName: '' };
  // Sends "Hello", holds its post back, writes "Next" and picks an agent and a model, lets
  // `meanwhile` act as the user, and then lets the post succeed.
  const sendAnd = async (id: string, meanwhile: () => void) => {
    client.createZarnSession.mockResolvedValueOnce({ id });
    const late = lateAnswer();
    // Drops the calls of an earlier run, else the wait below would count two posts in the second
    // run.
    client.sessionPromptAsync.mockClear();
    client.sessionPromptAsync.mockImplementationOnce(() => late.handler() as Promise<void>);
    drafts.fieldOf(null).replaceAll('Hello');
    const sent = drafts.send(null, () => result.current.createSessionAndSend(PROMPT));
    // From here on the request is built, so what is written or picked next cannot change it.
    await waitFor(() => expect(client.sessionPromptAsync).toHaveBeenCalledOnce());
    drafts.fieldOf(null).replaceAll('Next');
    act(() => drafts.choose(null, { agent: 'plan', model }));
    meanwhile();
    await act(async () => late.give(undefined));
    expect(await act(() => sent)).toBe(true);
  };
  await sendAnd('ses_1', () => {});
  expect(result.current).toMatchObject({ key: 'ws_1::ses_1', choices: { agent: 'plan', model } });
  // The user stayed, so the text and the picks moved to ses_1 and the field for new tasks is
  // empty.
  expect([drafts.fieldOf('ses_1').outline, drafts.fieldOf(null).outline]).toEqual(['Next', '']);
  openSession(null);
  // Opening ses_1 during the send means that ses_2 is not awaited any more.
  await sendAnd('ses_2', () => openSession('ses_1'));
  expect([drafts.fieldOf('ses_2').outline, drafts.fieldOf(null).outline]).toEqual(['', 'Next']);
  // ses_2 keeps the agent that its prompt was sent with, while the later pick stays with the next
  // new task.
  expect([drafts.choicesOf('ses_2').agent, drafts.choicesOf(null).agent]).toEqual(['velmor', 'plan']);
});

// The columns are the error, the toast and the number of sessions after two tries. Only the 404
// gives 2: the session may have been deleted, so it is forgotten and the second try creates
// another. In the other rows the second try posts to the first session.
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
  // Rejects every post until it is changed below, because one send may post again after a lost
  // answer.
  client.sessionPromptAsync.mockRejectedValue(error);
  expect([await send(), toasts()]).toEqual([false, [text]]);
  client.sessionPromptAsync.mockResolvedValue();
  expect(await send()).toBe(true);
  expect(client.createZarnSession).toHaveBeenCalledTimes(sessions);
  expect(result.current.key).toBe('ws_1::ses_new');
});

test('a first prompt to a provider whose new key waits for running tasks says so', async () => {
  // The error below is the same as in the "no_model" row above. Only this answer from the host
  // leads to the other text.
  installTestHost({ 'halden:isKeyChangePostponed': () => success({ postponed: true }) });
  const { client, send } = newSessionView();
  client.sessionPromptAsync.mockRejectedValueOnce(
    new ApiError(400, 'no_model', 'Not set up', { provider: 'deepseek' }),
  );
  await send();
  // The send does not wait for the toast, so it can appear later than the result.
  await waitFor(() => expect(toasts()).toEqual([expect.stringContaining('密钥的更改要等')]));
});

test('a team is summoned once its MCP servers are there, and only once when its prompt fails', async () => {
  const requiredMcps = [{ slug: 'contracts', version: '2' }];
  // Used up in order: the first summoning lacks a server, the second succeeds. A third would get
  // undefined, so the test also depends on there being no more than two.
  const answers = [
    { code: 409, msg: 'Connect contracts', data: { requiredMcps } },
    success({ session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } }),
  ];
  const host = installTestHost({ 'agentTeam:summon': () => answers.shift() });
  const { client, result, send } = newSessionView();
  act(() => result.current.app.setAgentTeamDraft(DRAFT));

  expect(await send()).toBe(false);
  // Missing servers are no failure: the send returns false, and the reason appears as a connection
  // issue instead of a toast.
  expect([result.current.teamConnectionIssue?.message, toasts()]).toEqual(['Connect contracts', []]);
  act(() => result.current.teamConnectionIssue?.onManage());
  expect([requiredTeamMcpRegistry.get('ws_1'), result.current.app.extensionSubTab]).toEqual([requiredMcps, 'mcp']);

  client.sessionPromptAsync.mockRejectedValueOnce(new ApiError(500, 'failed', 'Offline'));
  // The items are evaluated from left to right, so the toasts are read after the failed send and
  // before the next one.
  expect([await send(), toasts(), await send()]).toEqual([false, ['Offline'], true]);
  const [first, second] = client.sessionPromptAsync.mock.calls;
  expect(second).toEqual(first);
  // The agent comes from the summoned team and replaces the one in the built prompt.
  expect(second).toMatchObject(['ws_1', 'ses_team', { agent: 'team-legal', messageID: expect.any(String) }]);
  // Three sends, two summonings: the first came to nothing and was forgotten, the second was kept
  // when its post failed, and the third send used its session again.
  expect(host.got('agentTeam:summon')).toEqual([DRAFT, DRAFT]);
  expect(result.current).toMatchObject({ key: 'ws_1::ses_team', app: { agentTeamDraft: null } });
});

test('a team is used for the selected project only, whatever was chosen below the field', async () => {
  const team = { session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } };
  const host = installTestHost({ 'agentTeam:summon': () => success(team) });
  const { client, result, selectWorkspace, openSession } = newSessionView([{ id: 'ws_1' }, { id: 'ws_2' }]);
  act(() => result.current.app.setAgentTeamDraft(DRAFT));
  // The team belongs to ws_1, so with ws_2 selected there is no draft and the prompt makes an
  // ordinary session. The team itself stays chosen and applies again once ws_1 is selected.
  selectWorkspace('ws_2');
  expect(result.current.draft).toBeNull();
  expect(await act(() => result.current.createSessionAndSend(PROMPT))).toBe(true);
  expect([host.got('agentTeam:summon'), client.sessionPromptAsync.mock.calls[0]?.[0]]).toEqual([[], 'ws_2']);
  openSession(null);
  selectWorkspace('ws_1');
  act(() => result.current.drafts.choose(null, { workspaceId: 'ws_2' }));
  // With a team the target ignores the project chosen below the field and stays with the
  // selection.
  expect([result.current.draft, result.current.target.workspaceId]).toEqual([DRAFT, 'ws_1']);
  // "ws_2" is passed on purpose: the team's own workspace goes before it.
  expect(await act(() => result.current.createSessionAndSend(PROMPT, 'ws_2'))).toBe(true);
  expect(host.got('agentTeam:summon')).toEqual([DRAFT]);
});

test('the user need not wait for a team: another try joins the first, and meanwhile other tasks can start', async () => {
  const late = lateAnswer();
  const host = installTestHost({ 'agentTeam:summon': late.handler });
  const { client, result, send } = newSessionView();
  act(() => result.current.app.setAgentTeamDraft(DRAFT));
  const sent = result.current.createSessionAndSend(PROMPT);
  // `cancel` exists only while a summoning is awaited.
  await waitFor(() => expect(result.current.cancel).toBeDefined());
  // Ends the waiting, not the summoning, whose promise is kept for the same draft.
  act(() => result.current.cancel?.());
  expect(await sent).toBe(false);
  await waitFor(() => expect(result.current).toMatchObject({ preparing: false, cancel: undefined }));

  // The answer comes after the user stopped waiting. The next send takes the session from it,
  // hence one call to the host and one post.
  late.give(success({ session: { id: 'ses_team' }, team: { runtimeAgentId: 'team-legal' } }));
  expect(await send()).toBe(true);
  expect(client.sessionPromptAsync).toHaveBeenCalledOnce();
  expect(host.got('agentTeam:summon')).toHaveLength(1);
});
