/*
 * Tests the authorisation, credentials and Feishu dialogs against a test host that answers by
 * channel and records what it was sent. The host is installed before a dialog is rendered, because
 * the dialogs call it as soon as they open. The tests then act through visible texts and labels
 * and check callbacks, the page or the recorded calls. Many of them are about order: an answer
 * that comes late, a cancel that is refused, a retry that must not repeat a finished step.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../../shell/testing/test-host.ts';
import { FeishuConnectDialog } from './feishu-connect-dialog.tsx';
import { McpAuthDialog } from './mcp-auth-dialog.tsx';
import { McpCredentialsDialog } from './mcp-credentials-dialog.tsx';

/** The questions to the user. They are not drawn: above another dialog, the real one does not return in jsdom. */
const confirm = vi.hoisted(() => vi.fn());
// Vitest moves this call above the imports, so the factory can only use `confirm` because that was
// made with vi.hoisted.
vi.mock('../../../shell/kit/confirm.tsx', () => ({ useConfirm: () => confirm }));

// Unmounting also runs the stop step of the dialogs, so no polling timer lives on into the next
// test.
afterEach(cleanup);

const target = { name: 'calendar', workspacePath: '/project' };
/**
 * findByText waits for the text and rejects if it does not appear, so awaiting this is an
 * assertion in itself.
 */
const shows = (text: string) => screen.findByText(text);
const press = async (text: string) => userEvent.click(await shows(text));
/**
 * The first call rejects and later ones resolve, which gives one failed connection and then a
 * successful retry.
 */
const failingOnce = () => vi.fn().mockRejectedValueOnce(new Error('Not ready')).mockResolvedValue(undefined);

it('does not send the user to the browser again after the connection failed', async () => {
  const host = installTestHost({ 'halden:mcpAuthorize': () => success() });
  // StrictMode runs the opening effect twice. The first pass is closed before its microtask runs,
  // so the host must still see a single request.
  render(<McpAuthDialog target={target} onSuccess={failingOnce()} onClose={vi.fn()} />, { wrapper: StrictMode });
  await shows('连接未完成');
  await press('重试');
  await shows('授权完成');
  expect(host.got('halden:mcpAuthorize')).toEqual([target]);
});

it('stays open when the cancel is refused, and cancels once on Escape', async () => {
  // Answers are taken from the front: the button gets the refusal, Escape the success. The
  // authorisation itself is never answered and stays pending throughout.
  const cancels = [failure('No'), success()];
  const host = installTestHost({
    'halden:mcpAuthorize': lateAnswer().handler,
    'halden:mcpAuthorizeCancel': () => cancels.shift(),
  });
  const onClose = vi.fn();
  const { unmount } = render(<McpAuthDialog target={target} onSuccess={vi.fn()} onClose={onClose} />);
  await press('取消授权');
  await shows('取消授权失败，请重试取消。');
  await userEvent.keyboard('{Escape}');
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  unmount();
  // One call for the button and one for Escape. Unmounting adds none, because the successful
  // cancel ended the wait.
  expect(host.got('halden:mcpAuthorizeCancel')).toEqual([target, target]);
});

it('drops typed credentials once they are stored, and does not save them twice', async () => {
  const host = installTestHost({
    'mcp:listInputs': () => success([{ key: 'TOKEN', label: 'TOKEN', configured: false }]),
    'mcp:saveInputs': () => success(),
    'mcp:applyInputs': () => success(),
  });
  render(<McpCredentialsDialog target={target} onConnected={failingOnce()} onClose={vi.fn()} />);
  await userEvent.type(await screen.findByLabelText('TOKEN'), 'abc{Enter}');
  await shows('Not ready');
  expect(screen.queryByLabelText('TOKEN')).toBeNull();
  await press('重试应用');
  await shows('连接成功，工具已就绪。');
  // Applying ran twice, but only the first attempt saved.
  expect(host.got('mcp:saveInputs')).toEqual([{ ...target, values: { TOKEN: 'abc' } }]);
});

it.each([
  ['credentials', 'TOKEN', McpCredentialsDialog],
  ['the Feishu application', 'App Secret', FeishuConnectDialog],
])('asks before Escape discards typed %s', async (_, label, Dialog) => {
  installTestHost({
    'mcp:listInputs': () => success([{ key: 'TOKEN', label: 'TOKEN', configured: false }]),
    'mcp:connectCli': () => success({ phase: 'needs-credentials', message: '' }),
  });
  // The mock is shared by the tests in this file. A call left from the previous case would satisfy
  // the check below too early.
  confirm.mockClear();
  const onClose = vi.fn();
  // One object serves both dialogs, and each reads only the props it knows.
  const props = { target, name: 'feishu-lark-cli', onConnected: vi.fn(), onSuccess: vi.fn(), onClose };
  render(<Dialog {...props} />);
  await userEvent.type(await screen.findByLabelText(label), 'abc{Escape}');
  await waitFor(() => expect(confirm).toHaveBeenCalled());
  expect(onClose).not.toHaveBeenCalled();
  // Plays the user's yes to the question. Only then may the dialog close.
  await confirm.mock.lastCall?.[0].onConfirm();
  expect(onClose).toHaveBeenCalledOnce();
});

it("keeps the Feishu run's own answer when it comes before the answer to the cancel", async () => {
  const [connect, cancel] = [lateAnswer(), lateAnswer()];
  installTestHost({ 'mcp:connectCli': connect.handler, 'mcp:cancelCli': cancel.handler });
  render(<FeishuConnectDialog name="feishu-lark-cli" onSuccess={vi.fn()} onClose={vi.fn()} />);
  await press('取消连接');
  connect.give({ code: 499, data: { phase: 'cancelled', message: '已取消连接，可稍后继续' } });
  await shows('重试');
  // The cancel is answered after the run has ended. It must not replace the message that the run
  // brought.
  await act(async () => cancel.give(success()));
  expect(screen.getByRole('status').textContent).toBe('已取消连接，可稍后继续');
});

it('follows a Feishu connection that a reload of the window left behind, and can correct its application', async () => {
  // The handler reads this variable at each poll, so the cancel below changes what the next poll
  // reports. Since connecting is refused with 409, the dialog learns the end of the connection
  // only by polling.
  let state: object = { phase: 'authorizing', message: '请在浏览器中完成飞书授权' };
  const host = installTestHost({
    'mcp:connectCli': () => failure('已有 CLI 连接正在进行', 409),
    'mcp:cliState': () => success(state),
    'mcp:cancelCli': () => {
      state = { phase: 'cancelled', message: '已取消连接，可稍后继续', appId: 'cli_typo' };
      return success();
    },
  });
  render(<FeishuConnectDialog name="feishu-lark-cli" onSuccess={vi.fn()} onClose={vi.fn()} />);
  await shows('请在浏览器中完成飞书授权');
  await press('取消连接');
  await press('修改应用信息');
  expect(screen.getByLabelText('App ID')).toHaveProperty('value', 'cli_typo');
  expect(host.got('mcp:connectCli')).toHaveLength(1);
});

it('cancels the work of a dialog that is closed from outside', async () => {
  const host = installTestHost({ 'halden:mcpAuthorize': lateAnswer().handler, 'mcp:connectCli': lateAnswer().handler });
  render(<McpAuthDialog target={target} onSuccess={vi.fn()} onClose={vi.fn()} />);
  render(<FeishuConnectDialog name="feishu-lark-cli" onSuccess={vi.fn()} onClose={vi.fn()} />);
  // The work starts in a microtask after mounting. Unmounting before that would start nothing, and
  // there would be nothing to cancel.
  await shows('正在检查运行环境…');
  cleanup();
  expect([host.got('halden:mcpAuthorizeCancel'), host.got('mcp:cancelCli')]).toEqual([[target], [{}]]);
});
