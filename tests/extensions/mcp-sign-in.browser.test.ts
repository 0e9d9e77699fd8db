import { writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { chromium } from 'playwright-core';
import { describe, expect, it, onTestFinished } from 'vitest';
import { installFeishuStandIn } from '../../packages/main/tools/connectors/testing/install-stand-in.ts';
import { OAuthMcpServer } from '../../packages/main/tools/mcp/testing/oauth-mcp-server.ts';
import { mcpVersion } from '../../platform/cloud/hub/package-formats.ts';
import { publication } from '../../platform/cloud/testing/invalid-packages.ts';
import { chromiumFlags, findChromium } from '../../scripts/set-up.mjs';
import { gate } from '../session/testing/scripted-user.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { PATIENCE } from '../testing/running-program.ts';
import { agentConfigDir, userWithMcpTab } from './testing/mcp-tab.ts';

/**
 * Must be called while a test runs, because `onTestFinished` belongs to the current test.
 */
async function usersBrowser() {
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: chromiumFlags().split(' ').filter(Boolean),
    ...PATIENCE,
  });
  // Registered before the page is made, so that the browser is closed even if that fails.
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE.timeout);
  return page;
}

describe('signing in to an MCP server', () => {
  it('works through the consent page in a real browser, and can be undone and repeated', async () => {
    const system = recordingBrowser();
    const [remote, browser] = await Promise.all([OAuthMcpServer.start(), usersBrowser()]);
    const { home, cloud, view, tab, askAgent } = await userWithMcpTab(system.options);
    const listing = { slug: 'calendar', name: '日历', quickPrompts: ['今天有什么会？'] };
    await cloud.control('POST', 'hub', { ...publication('mcp', mcpVersion('1.0.0', 'calendar', {})), ...listing });
    // Without `address` it takes the one that the program has just opened. A caller that has
    // already taken it passes it in, since no new one will come.
    const consent = async (choice: string, heading: string, address?: string) => {
      await browser.goto(address ?? (await system.opened()));
      await browser.getByText(choice).click();
      await browser.getByRole('heading', { name: heading }).waitFor();
    };

    await tab.open();
    await tab.add('calendar', { url: remote.url });
    // In the row behind the dialog, for a server that wants a key instead
    await tab.shows('此 MCP 需要检查 API Key');
    await consent('Deny', '授权已取消');
    await tab.answer('重试');
    const address = await system.opened();
    // The code is right but the state is not, so the callback must be refused. The same address is
    // then allowed below, which shows that the false callback did not use up the attempt.
    await browser.goto(remote.callbackFor(address, { code: remote.code, state: 'wrong' }));
    await browser.getByRole('heading', { name: '授权链接无效' }).waitFor();
    await consent('Allow', '授权成功', address);
    await tab.answer('完成');
    await tab.row('calendar').getByText('已授权').waitFor();
    expect(await askAgent('calendar_agenda')).toBe('Review at ten');
    // Only the database may hold the token. The list is compared as a whole, so a copy in a second
    // file fails the test.
    expect(home.filesHolding(remote.accessToken).map((file) => basename(file))).toEqual(['zarn.db']);

    await tab.open();
    await tab.button('calendar 详情').click();
    await tab.answer('今天有什么会？');
    await view.shows('新会话');
    // The quick prompt is only placed in the editor, not sent. It is cleared so that it does not
    // mix with later input.
    await view.editor.filter({ hasText: '今天有什么会？' }).clear();

    await tab.open();
    await tab.button('解绑').click();
    await tab.shows('已断开本机授权');
    expect(await askAgent('calendar_agenda')).toBeNull();
    // Disconnecting must remove the token from the database too, not just hide the tool.
    expect(home.filesHolding(remote.accessToken)).toEqual([]);

    await tab.open();
    await tab.button('连接', tab.row('calendar')).click();
    // A new connection opens a new address, so none is passed.
    await consent('Allow', '授权成功');
    await tab.answer('完成');
    expect(await askAgent('calendar_agenda')).toBe('Review at ten');
  });

  it('connects the Feishu CLI, and never interrupts a running task for it', async () => {
    const { home, model, view, tab, askAgent } = await userWithMcpTab();
    // Installed before the tab is opened, so that the program finds this tool in its own folder.
    // The returned folder is where the test controls it.
    const scripts = installFeishuStandIn(join(agentConfigDir(home), 'mcp-cli', 'feishu-lark-cli'));
    const secret = 'feishu-5c0ffee5';
    const signIn = async () => {
      // The spaces around the ID must be trimmed, as the answer of the tool shows below.
      await tab.dialog.getByLabel('App ID').fill(' cli_a1 ');
      await tab.dialog.getByLabel('App Secret').fill(secret);
      await tab.answer('继续授权');
      await tab.dialog.getByRole('link', { name: '重新打开飞书授权页面' }).waitFor();
    };

    await tab.open();
    await tab.button('安装 飞书').click();
    await tab.answer('安装到Velmor');
    await signIn();
    await tab.answer('取消连接');
    await tab.shows('已取消连接，可稍后继续');
    // This file lets the sign-in finish. Without it the first attempt stays waiting, which gives
    // the test time to cancel.
    writeFileSync(join(scripts, 'login'), '');
    // The ID and the secret are not typed again, so the cancelled attempt must have kept them.
    await tab.answer('重试');
    await tab.shows('已连接，可以在输入框中使用飞书');
    await tab.answer('完成');
    // The tool reports only the length, 15 here, which proves that the secret arrived without
    // putting it into the session.
    expect(await askAgent('feishu-lark-cli_me')).toBe(`cli_a1 with a secret of ${secret.length} characters`);
    expect(home.filesHolding(secret)).toEqual([]);

    const working = gate();
    // The gate splits one reply in two, so the server is disconnected in the middle of the run.
    model.reply([{ text: 'Working' }, working, { text: ' and finished.' }]);
    await view.start('Long');
    await view.says('Working');
    await tab.open();
    await tab.button('解绑').click();
    await tab.shows('已解绑，请重新打开Velmor以刷新会话工具');
    await tab.row('feishu-lark-cli').getByText('待连接').waitFor();
    working.open();
    await view.open('Long');
    // The second half arrives only if the disconnection left the run alone. After it, the tool is
    // gone.
    await view.says('Working and finished.');
    expect(await askAgent('feishu-lark-cli_me')).toBeNull();
  });
});
