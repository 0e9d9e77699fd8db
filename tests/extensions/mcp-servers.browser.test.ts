/*
 * Drives the MCP tab of a running program from installing a server to removing it, with a model
 * whose replies the tests script. A change made in the tab is proved in a session: `askAgent`
 * yields the text of the named tool, or null once the agent no longer has it. The steps of a test
 * build on one another, so a server added early is edited, cleared or removed later. The tab is
 * opened again after a turn in a session.
 */
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { writeFiles } from '../../packages/main/agent-config/testing/test-host.ts';
import { livingProcesses, localEntry } from '../../platform/agent-server/testing/mcp-fixtures.ts';
import { agentVersion, mcpVersion } from '../../platform/cloud/hub/package-formats.ts';
import { publication } from '../../platform/cloud/testing/invalid-packages.ts';
import { until } from '../../shared/testing/until.ts';
import { gate } from '../session/testing/scripted-user.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { agentConfigDir, userWithMcpTab } from './testing/mcp-tab.ts';

describe('MCP servers', () => {
  it('can be installed from the market, used in a session, and removed from the agent again', async () => {
    const { cloud, model, view, tab, askAgent } = await userWithMcpTab();
    // The fillers make the list longer than one page, so that the button for more entries appears.
    for (let number = 0; number < 60; number++) {
      const slug = `other-${number}`;
      await cloud.control('POST', 'hub', { ...publication('mcp', mcpVersion('1.0.0', slug, {})), slug });
    }
    // Opening the tab loads the list, so the fault must be set before that. The refresh afterwards
    // then shows that the list recovers from a failed load.
    await cloud.control('POST', 'fault', { path: '/api/velmor/v1/mcps', status: 500 });
    await tab.open();
    await tab.market.getByRole('alert').getByText('Ostrel API request failed (500)').waitFor();
    await tab.button('刷新', tab.market).click();
    // Use the keyboard, because new rows move the button while the mouse scrolls to it.
    await tab.button('加载更多').press('Enter');
    const rows = tab.market.getByRole('listitem');
    // The fillers alone would give 60 rows, so the condition asks for more. `rows` is looked up
    // anew at each use, so each attempt scrolls to the row that is last at that moment.
    await until('the rows of both pages', async () => {
      await rows.last().scrollIntoViewIfNeeded();
      return (await rows.count()) > 60;
    });
    // The entry is shown as 时钟, so this finds it only if the search ignores case and outer spaces
    // and looks at more than the shown name.
    await tab.market.getByLabel('搜索 Ostrel MCP').fill(' CLOCK');
    await tab.button('安装 时钟').click();
    expect(await rows.count()).toBe(1);
    await tab.answer('安装到Velmor');
    await tab.shows('时钟 已安装');
    await tab.market.getByText('已安装').waitFor();
    // The year is the part of the answer that stays the same between the call and this comparison.
    expect(await askAgent('clock_now')).toContain(String(new Date().getFullYear()));
    model.otherwise = () => 'A minute later.';
    await view.button('添加内容或能力').click();
    await view.button('clock').click();
    await view.send('And now?');
    // The sent message itself must carry the chosen server, so the search for its name stays
    // within that item.
    await view.items.filter({ hasText: 'And now?' }).getByText('clock').waitFor();
    await view.says('A minute later.');

    await tab.open();
    await tab.uninstall('clock');
    await tab.market.getByLabel('搜索 Ostrel MCP').fill('时钟');
    // The offer to install returns only when the market has noticed the removal.
    await tab.button('安装 时钟').waitFor();
    expect(await askAgent('clock_now')).toBeNull();

    await tab.open();
    // This process ends as soon as it starts, so the connection closes before the server can
    // answer. The quotes keep a path with spaces together as one word.
    await tab.add('broken', { command: `"${process.execPath}" -e process.exit(1)` });
    await tab.shows('MCP 连接未完成：MCP error -32000: Connection closed');
    // A server that failed to connect still occupies its name. The second command is never
    // reached, because the name is refused first.
    await tab.add('broken', { command: 'true' });
    await tab.shows('已存在同名 MCP');
    await tab.answer('取消');
    await tab.uninstall('broken');
  });

  it('are offered in the version that an agent team needs, and the team can then be summoned', async () => {
    const { cloud, model, view, tab } = await userWithMcpTab();
    const needs = [{ kind: 'mcp', slug: 'clock', versionRange: '^1.0.0', required: true } as const];
    const agent = agentVersion('1.0.0', 'sample', '---\ndescription: Tells the time.\n---\nBe exact.\n', needs);
    await cloud.control('POST', 'hub', publication('agent', agent));
    // The answer is computed from the tools in the request, so "Clock: true" can appear only if
    // the tool reached the model.
    model.otherwise = ({ tools }) => `Clock: ${tools.includes('clock_now')}`;
    // Runs twice with the same steps: the first time it ends at the missing server, the second
    // time the team answers.
    const summon = async () => {
      await tab.button('专家').click();
      await tab.row('sample').getByRole('button', { name: '召唤' }).click();
      await view.editor.fill('Time?');
      await view.editor.press('Enter');
    };

    await tab.open();
    await summon();
    await tab.button('管理 MCP 连接').click();
    await tab.button('安装此版本', tab.row('clock · v1.0.0')).click();
    await tab.shows('已连接，可以返回召唤');
    await summon();
    await view.says('Clock: true');
  });

  it('accept a credential only while nothing runs, and store it in no file', async () => {
    const { home, page, program, model, view, tab, askAgent } = await userWithMcpTab();
    const secret = 'sk-ledger-7f3a9c1e';
    const pids = join(home.folder, 'pids');
    // Turns the list of words into one line for the form, each word in quotes: node and a.mjs
    // become "node" "a.mjs". A path with spaces thus stays one word.
    const command = localEntry(pids)
      .command.map((word) => `"${word}"`)
      .join(' ');
    // The reply stops at this gate, which keeps the run going until `working.open()`.
    const working = gate();
    model.reply([{ text: 'Working' }, working]);
    await view.start('Long');
    await view.says('Working');

    await tab.open();
    // The configuration holds only a reference to the variable, and its value is entered
    // separately. The name is refused because of its space, and the form stays open, so only the
    // name has to be corrected.
    await tab.add('bad name', { command }, { environment: { KEY: '{env:LEDGER_KEY}' } });
    await tab.shows('配置验证失败: MCP 名称不合法');
    await tab.dialog.getByLabel('名称').fill('ledger');
    await tab.answer('添加');
    await tab.shows('The variable LEDGER_KEY is not set');
    await tab.button('配置凭据', tab.row('ledger')).click();
    await tab.dialog.getByLabel('LEDGER_KEY').fill(secret);
    await tab.answer('保存并连接');
    // The refusal leaves the dialog and the typed value in place, so the same button is enough
    // once the run has ended.
    await tab.shows('有任务正在执行或等待处理，请结束任务后再配置凭据');

    working.open();
    // Opening the gate only lets the reply continue. The credential is accepted after the run has
    // ended, so this waits for that.
    await until('the run to end', async () => !(await program.request('logout:check-running')).data?.running);
    await tab.answer('保存并连接');
    await tab.shows('连接成功，工具已就绪。');
    await tab.answer('完成');
    expect(home.filesHolding(secret)).toEqual([]);
    // The tool returns its environment.
    expect(JSON.parse((await askAgent('ledger_look')) ?? '')).toMatchObject({ environment: { KEY: secret } });

    await tab.open();
    await tab.button('ledger 更多操作').click();
    await page.getByRole('menuitem', { name: '编辑' }).click();
    const commandField = tab.dialog.getByLabel('启动命令');
    // The edit form shows the command as a JSON array, so the new argument goes before the last
    // bracket: ["a","b"] becomes ["a","b","--verbose"].
    await commandField.fill((await commandField.inputValue()).replace(/]$/, ',"--verbose"]'));
    await tab.answer('保存');
    // After the edit the dialog asks for the credential again, and the server connects with the
    // value entered here.
    await tab.dialog.getByLabel('LEDGER_KEY').fill(secret);
    await tab.answer('保存并连接');
    await tab.answer('完成');

    await tab.button('配置凭据', tab.row('ledger')).click();
    await tab.answer('清除凭据');
    await tab.shows('本机凭据已清除，运行环境已刷新。');
    await page.keyboard.press('Escape');
    // Clearing the credential keeps the server in the list, although its tool and its process are
    // gone.
    await tab.row('ledger').waitFor();
    expect(await askAgent('ledger_look')).toBeNull();
    await until('the server to end', () => livingProcesses(pids).length === 0);
    // Read at the end, so that the log covers each use of the secret above.
    expect(home.log()).not.toContain(secret);
  });

  it('are repaired, ignored and removed in the file that contains them, global or of a workspace', async () => {
    const { home, page, tab, askAgent } = await userWithMcpTab();
    const entry = localEntry(join(home.folder, 'pids'));
    // The text in `timeout` makes the entry invalid, and `_error` is the reason that its row
    // shows.
    const heldBack = { ...entry, timeout: 'soon', _error: 'Expected a number' };
    writeFiles(agentConfigDir(home), { 'zarn-pending-mcp.json': { old: heldBack, unwanted: heldBack } });
    writeFiles(home.defaultWorkspace, { '.zarn/zarn-pending-mcp.json': { own: heldBack } });
    // Saves twice: first with the bad timeout, which is refused and leaves the entry pending, then
    // without it. With `replacing`, the name is already taken, so each save also has to confirm
    // the replacement.
    const repair = async (name: string, replacing = false) => {
      const save = async () => {
        await tab.answer('保存');
        if (replacing) await tab.button('替换').click();
      };
      await tab.button('编辑', tab.row(name)).click();
      if (replacing) {
        await tab.answer('保存');
        // The question covers the form, but may stand before it in the document.
        const question = page.getByRole('dialog').filter({ has: tab.button('替换') });
        await tab.button('取消', question).click();
        // The next save asks the same question, so the cancelled one must be gone first.
        await question.waitFor({ state: 'hidden' });
      }
      await save();
      await tab.shows('MCP "timeout" 的值无效');
      await tab.row(name).getByText('Expected a number').waitFor();
      await tab.dialog.getByLabel('额外配置').fill('');
      await save();
      await tab.row(name).getByText('Expected a number').waitFor({ state: 'detached' });
    };

    await tab.open();
    // Counts the two global entries. The entry of the workspace is repaired later, in the
    // settings.
    await tab.button('待处理 (2)').click();
    await tab.button('忽略', tab.row('unwanted')).click();
    await tab.answer('取消');
    await tab.button('忽略', tab.row('unwanted')).click();
    await tab.answer('忽略');
    // Takes the name of the pending entry, so that its repair has to replace a server. The look
    // tool below then shows that the repaired entry won.
    await tab.add('old', { command: 'in-use' });
    await tab.button('待处理 (1)').click();
    await repair('old', true);
    await tab.shows('MCP 已更新');
    expect(await askAgent('old_look')).toContain('folder');

    const settings = new SettingsWindow(page);
    const openPanel = async () => {
      await page.keyboard.press('Control+,');
      await settings.dialog.getByRole('tab', { name: /MCP/ }).click();
    };
    await openPanel();
    await repair('own');
    await settings.panel.getByRole('button', { name: /^更多 \(\d+\)$/ }).click();
    // Each row names its scope, which tells the server of the workspace from the global one.
    await tab.row('own').getByText('项目').waitFor();
    await tab.row('old').getByText('全局').waitFor();
    await tab.button('重新连接 own').waitFor({ state: 'detached' });
    await settings.close();
    expect(await askAgent('own_look')).toContain('folder');

    await openPanel();
    await settings.panel.getByRole('button', { name: /^更多 \(\d+\)$/ }).click();
    await tab.button('删除工作区配置 own').click();
    await tab.shows('已删除工作区 MCP 配置');
    await settings.close();
    expect(await askAgent('own_look')).toBeNull();
  });
});
