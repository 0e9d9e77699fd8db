/*
 * Renders the whole dialog against a test host whose answers are set per test, and checks it by
 * its visible Chinese texts. The cases cover the reach line and its badges, the device list and
 * hidden token, and refused changes. Host calls are recorded, so a test can also check what was
 * sent.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { MobileProxyInfo, RemoteAccessStatus } from '@velmor/shared/actions/halden';
import { afterEach, expect, test } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { RemoteConsoleDialog } from './remote-console-dialog.tsx';

// Queries on `screen` search the whole document, so a dialog left from an earlier test would match
// as well.
afterEach(cleanup);

const MINUTE_MS = 60_000;
/**
 * A negative number gives a time in the future: `ago(-5)` is five minutes ahead.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE_MS).toISOString();
const device = (deviceId: string, connectedAt: string, deviceName?: string) => ({
  deviceId,
  deviceName,
  connectedAt,
  lastActiveAt: connectedAt,
});
/**
 * Two clients but three devices: the badge must take its number from `connectedClients`, not from
 * the length of the list.
 */
const PROXY: MobileProxyInfo = {
  running: true,
  port: 4000,
  mobileToken: 'secret-token',
  workspaceId: 'ws_a',
  workspaceName: 'A/B c',
  endpoints: [],
  zarnConnected: true,
  connectedClients: 2,
  connectedDevices: [
    device('a-phone', ago(90), '手机'),
    device('0123456789', ago(50 * 60)),
    device('a-watch', ago(-5), '手表'),
  ],
};

/**
 * A test names only what differs. `status` is merged over an idle, enabled status, and `handlers`
 * come last, so they replace the default answers.
 */
function showConsole(status: Partial<RemoteAccessStatus>, handlers: Parameters<typeof installTestHost>[0] = {}) {
  const host = installTestHost({
    'halden:getMobileProxyInfo': () => success(PROXY),
    'halden:getRemoteAccessStatus': () => success({ enabled: true, status: 'idle', lastError: null, ...status }),
    'halden:getDesktopName': () => success('书房'),
    ...handlers,
  });
  render(
    <KitProvider>
      <RemoteConsoleDialog workspaceId="ws_a" onClose={() => {}} />
    </KitProvider>,
  );
  return host;
}

test.each<[Partial<RemoteAccessStatus>, string, string | null]>([
  [{ status: 'connected' }, '可通过账号同步或局域网从手机访问', '远程已就绪'],
  [{ status: 'registering' }, '正在连接中继服务器...', null],
  [{ status: 'reconnecting' }, '正在连接中继服务器...', '正在重连'],
  [{ status: 'error' }, '中继连接出错', '出错'],
  [{ status: 'error', lastError: '网络不可达' }, '网络不可达', '出错'],
  [{ enabled: false }, '局域网模式 — 同一 Wi-Fi 下可访问', null],
])('the dialog shows how phones can reach the workspace: %j', async (status, line, badge) => {
  showConsole(status);
  await screen.findByText(line);
  for (const each of ['远程已就绪', '正在重连', '出错']) {
    // The text is part of both compared pairs, so a failing case names the badge that was wrong.
    expect([each, screen.queryByText(each) !== null]).toEqual([each, each === badge]);
  }
  await screen.findByText('2 台设备在线');
});

test('the dialog lists the phones, shows the token only on request, and shows no code without a network', async () => {
  showConsole({});
  await screen.findByText('手机');
  const rows = screen.getAllByRole('listitem').map((row) => row.textContent);
  // 90 minutes round down to one hour, and 50 hours to two days. The second device has no name, so
  // the first eight characters of its id stand in for it. A time in the future reads as just now.
  expect(rows).toEqual(['手机1小时前', '012345672天前', '手表刚刚']);

  // The details are not mounted while their section is closed, so even the token's label is
  // missing.
  expect(screen.queryByText('令牌')).toBeNull();
  await userEvent.click(screen.getByText('连接详情'));
  expect([screen.queryByRole('figure'), screen.queryByText('局域网地址'), screen.queryByText('secret-token')]).toEqual([
    null,
    null,
    null,
  ]);
  await userEvent.click(screen.getByTitle('显示令牌'));
  screen.getByText('secret-token');
});

test('a name that the host refuses stays in its field, and a failed disconnection shows a message', async () => {
  // Taken one per call: the first save is refused, the second accepted.
  const answers = [failure('磁盘已满'), success()];
  const host = showConsole(
    {},
    {
      'halden:setDesktopName': () => answers.shift(),
      'halden:revokeRemoteSessions': () => failure('移动端遥控未启用'),
    },
  );
  await screen.findByText('书房');
  await userEvent.click(screen.getByTitle('编辑'));
  const field = screen.getByLabelText('设备名称');
  await userEvent.clear(field);
  // The field holds only spaces, so Enter must not reach the host.
  await userEvent.type(field, '  {Enter}');
  expect(host.got('halden:setDesktopName')).toEqual([]);
  await userEvent.type(field, '客厅 {Enter}');
  expect(screen.queryByText(/^设备名称已更新/)).toBeNull();
  // Works without typing again, because the refused text is still in the field. Both calls carry
  // the name without its trailing space.
  await userEvent.type(field, '{Enter}');
  await screen.findByText(/^设备名称已更新/);
  await screen.findByText('客厅');
  expect(host.got('halden:setDesktopName')).toEqual([{ name: '客厅' }, { name: '客厅' }]);

  await userEvent.click(screen.getByText('断开全部'));
  await screen.findByText('移动端遥控未启用');
});
