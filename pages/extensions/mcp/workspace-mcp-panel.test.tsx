import { act, cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand';
import { ApiError } from '../../shell/agent-server/api-error.ts';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { WorkspaceMcpPanel } from './workspace-mcp-panel.tsx';

// Without it the panel of an earlier test would stay in the document, and a query for one button
// could find two.
afterEach(cleanup);

/** The panel of one workspace, whose agent server reports these servers. */
function renderPanel(listMcp: () => object[], reconnectMcp?: (...entry: unknown[]) => Promise<void>) {
  // `listMcp` calls the test's function on every request, so a test can change the answer after
  // the first render.
  const client = { listMcp: async () => ({ items: listMcp() }), syncEngineConfig: async () => {}, reconnectMcp };
  const workspaces = [{ id: 'ws', name: 'Project', path: '/project', workspaceType: 'local' }];
  // Holds only the fields that these tests need, hence the cast through `unknown`.
  const halden = createStore(() => ({ client, workspaces, selectedWsId: 'ws' }) as unknown as HaldenValue);
  render(<WorkspaceMcpPanel />, {
    wrapper: ({ children }) => <HaldenContext value={halden}>{children}</HaldenContext>,
  });
}

/**
 * Waits for the button, so it can be called right after rendering or after a step that loads data.
 * A string has to match the whole name, a pattern only a part.
 */
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }));

// The server's status changes only when the inputs are applied, so the reconnect button can appear
// only if the panel asks for the list again after clearing.
it('no longer shows a server as connected after its credentials were cleared', async () => {
  let status = 'connected';
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['ledger'], global: [] }),
    'mcp:listPending': () => success([]),
    'mcp:listInputs': () => success([{ key: 'TOKEN', label: 'TOKEN', configured: true }]),
    'mcp:clearInputs': () => success(),
    'mcp:applyInputs': () => {
      status = 'failed';
      return success();
    },
  });
  // The placeholder names the same key that the inputs handler reports.
  const config = { type: 'local', command: ['ledger'], environment: { TOKEN: '{env:TOKEN}' } };
  renderPanel(() => [{ name: 'ledger', source: 'config.project', config, status }]);

  await press('配置凭据');
  // Checked while still connected; otherwise the last line could pass without any change.
  expect(screen.queryByRole('button', { name: '重新连接 ledger' })).toBeNull();
  await press('清除凭据');
  await press('完成');
  await screen.findByRole('button', { name: '重新连接 ledger' });
});

it('reports no failed connection for an entry that was removed meanwhile', async () => {
  let items = [{ name: 'slow', source: 'config.project', config: { type: 'local' }, status: 'disconnected' }];
  // Replaced as soon as the promise below is created, because a promise runs its executor at once.
  let failConnection = (_: Error) => {};
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['slow'], global: [] }),
    'mcp:listPending': () => success([]),
    'mcp:removeWorkspace': () => {
      items = [];
      return success({ removed: true });
    },
  });
  const connecting = new Promise<void>((_, reject) => {
    failConnection = reject;
  });
  renderPanel(
    () => items,
    () => connecting,
  );
  // The promise stays open, so the entry is removed while its connection is still being made.
  await press('重新连接 slow');
  await press('删除工作区配置 slow');
  await screen.findByText('暂无 MCP 工具');
  // `act` lets the updates that follow the rejection finish; the check for the missing message
  // could otherwise run before it had a chance to appear.
  await act(async () => failConnection(new Error('There is no MCP server named slow')));
  expect(screen.queryByText(/no MCP server/)).toBeNull();
});

it('connects an entry only as its row shows it, and says when it has changed', async () => {
  // Kept apart from `config`, which is replaced later, so that the final check compares with what
  // the row displayed.
  const shown = { type: 'local', command: ['seen'] };
  let config = shown;
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['brought'], global: [] }),
    'mcp:listPending': () => success([]),
  });
  const connect = vi.fn().mockRejectedValue(new ApiError(409, 'mcp_changed', 'changed'));
  renderPanel(() => [{ name: 'brought', source: 'config.project', config, status: 'disconnected' }], connect);
  // The first list has to be on screen before the configuration changes, or the panel would never
  // have shown the old command.
  await screen.findByText('brought');
  config = { ...shown, command: ['unseen'] };
  await press('重新连接 brought');
  await screen.findByText(/配置已更改/);
  // The client must receive the command "seen" although the list would by now answer "unseen": the
  // server can compare the two and refuse.
  expect(connect).toHaveBeenCalledExactlyOnceWith('ws', 'brought', shown);
});

// The first press on reconnect may only reveal the command, and so may the button for credentials.
// The connection is made by a later press, when the command has been shown.
it("shows what a project's entry starts before a click can connect it for the first time", async () => {
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['brought'], global: [] }),
    'mcp:listPending': () => success([]),
    'mcp:listInputs': lateAnswer().handler,
  });
  const config = { type: 'local', command: ['unseen', '{env:TOKEN}'] };
  const connect = vi.fn().mockResolvedValue(undefined);
  const state = { status: 'disconnected', statusCode: 'needs_consent' };
  renderPanel(() => [{ name: 'brought', source: 'config.project', config, ...state }], connect);
  await press('重新连接 brought');
  await screen.findByText(/"unseen"/);
  // The pattern is tied to the start, so it matches the row's own button and not the reconnect
  // button, whose name ends with the entry's name.
  await press(/^brought/);
  await press('配置凭据');
  await screen.findByText(/"unseen"/);
  // One comparison for two conditions: no call to the client so far, and no credentials dialog.
  expect([connect.mock.calls, screen.queryByRole('dialog')]).toEqual([[], null]);
  await press('重新连接 brought');
  await vi.waitFor(() => expect(connect).toHaveBeenCalledExactlyOnceWith('ws', 'brought', config));
});

it('shows an entry that awaits consent before the others, so that the folded list does not hide it', async () => {
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['brought'], global: [] }),
    'mcp:listPending': () => success([]),
  });
  const config = { type: 'remote', url: 'x' };
  // Six connected entries, a to f, come before the waiting one in the server's answer. It is
  // seventh there, so its first place in the list is the panel's doing.
  const own = [...'abcdef'].map((name) => ({ name, source: 'config.global', config, status: 'connected' }));
  const state = { status: 'disconnected', statusCode: 'needs_consent' };
  renderPanel(() => [...own, { name: 'brought', source: 'config.project', config, ...state }]);
  const [first] = await screen.findAllByRole('listitem');
  expect(first?.textContent).toMatch(/^brought.*待允许/);
});

it('goes on to the sign-in when the typed credentials are those of its client', async () => {
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['notes'], global: [] }),
    'mcp:listPending': () => success([]),
    'mcp:listInputs': () => success([{ key: 'SECRET', label: 'SECRET', configured: false }]),
    'mcp:saveInputs': () => success(),
    'mcp:applyInputs': () => success(),
    'halden:mcpAuthorize': lateAnswer().handler,
  });
  // The client secret refers to SECRET, the key that the inputs handler reports as not configured.
  // Typing it completes the sign-in's client, not the sign-in itself.
  const oauth = { clientId: 'desk', clientSecret: '{env:SECRET}' };
  const config = { type: 'remote', url: 'https://example.com/mcp', oauth };
  // The status stays at needs_auth after the credentials are saved, which is why the panel has to
  // continue with the authorisation.
  renderPanel(() => [{ name: 'notes', source: 'config.project', config, status: 'needs_auth' }]);
  await press('配置凭据');
  await userEvent.type(await screen.findByLabelText('SECRET'), 'abc');
  await press('保存并连接');
  await screen.findByText('请在浏览器完成授权');
});

// In the first three rows the expected text differs from `statusError`, so passing the server's
// message through would fail. The third has no status code and is recognised by its status alone.
// The last has no translation to expect and must keep the server's words.
it.each([
  [{ status: 'disconnected', statusCode: 'needs_consent', statusError: 'came with the folder' }, '尚未获得允许'],
  [{ status: 'disconnected', statusCode: 'starting', statusError: 'still starting' }, '请稍后再次连接'],
  [{ status: 'needs_auth', statusError: 'Error POSTing to endpoint' }, '请重新授权'],
  [{ status: 'failed', statusError: 'spawn uvx ENOENT' }, 'spawn uvx ENOENT'],
])('explains %j in the user’s language, and otherwise in the server’s words', async (state, text) => {
  installTestHost({
    'mcp:listConfigNames': () => success({ workspace: ['brought'], global: [] }),
    'mcp:listPending': () => success([]),
  });
  renderPanel(() => [{ name: 'brought', source: 'config.project', config: { type: 'remote', url: 'x' }, ...state }]);
  // The explanation is looked for after the row's own button has been pressed.
  await press(/^brought/);
  expect((await screen.findByRole('alert')).textContent).toContain(text);
});
