/*
 * Runs expert teams from the hub in real sessions and checks what reaches the model: system
 * prompts, tools and tool results. `userAtTeams` provides the market user with the list of teams
 * and a way to summon one. The tests inject faults or publish new packages through the cloud's
 * control requests, and let scripted replies act on the prompt they receive. Together they cover
 * cached packages, MCP servers that a team requires, and versions that share the name of an MCP
 * entry.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, test } from 'vitest';
import { agentVersion, teamVersion } from '../../platform/cloud/hub/package-formats.ts';
import { publication } from '../../platform/cloud/testing/invalid-packages.ts';
import { until } from '../../shared/testing/until.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { HUB_API, userAtMarket } from './testing/market-user.ts';

async function userAtTeams() {
  const user = await userAtMarket();
  const teams = user.page.getByRole('region', { name: '专家' });
  const summon = (name: string) =>
    teams.getByRole('listitem').filter({ hasText: name }).getByRole('button', { name: '召唤' }).click();
  return { ...user, teams, summon };
}

test('a team uses its skill, MCP server and members; a changed cache is refused until the next summon', async () => {
  const { page, program, cloud, home, model, view, openTab, teams, summon, work, workspace } = await userAtTeams();
  // Lets the tool calls of the script run without a question to the user.
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  // Makes the list of teams fail. The retry below succeeds without the fault being lifted, so it
  // applies to one request.
  await cloud.control('POST', 'fault', {
    path: `${HUB_API}/agents`,
    status: 500,
    body: { error: { code: '市场维护中' } },
  });
  await openTab('专家');
  await teams.getByRole('alert').getByText('市场维护中').waitFor();
  await teams.getByRole('button', { name: '重试' }).click();
  await summon('报告小组');

  // The system prompt names the path of the skill's entry file, which depends on the test's
  // folders. Without a match the path is empty, and the read would not return the outline.
  const skillOf = (system: string) => /读取技能入口：(.*SKILL\.md)/.exec(system)?.[1] ?? '';
  // Six replies, used in order: read the skill, try to overwrite it, count words, call the member,
  // the member's answer, the lead's answer. The fifth goes to the member because the lead waits
  // for its subagent.
  model.reply(
    ({ system }) => [{ call: 'read', input: { filePath: skillOf(system) } }],
    ({ system }) => [{ call: 'write', input: { filePath: skillOf(system), content: 'mine' } }],
    ({ tools }) => [{ call: tools.find((name) => name.endsWith('count_words')) ?? '', input: { text: '毛利三成' } }],
    ({ system }) => [
      {
        call: 'subagent',
        input: { agent: /velmor-employee-member-checker-\w+/.exec(system)?.[0], prompt: '核对毛利' },
      },
    ],
    '数字一致。',
    '报告已核对。',
  );
  await view.send('写一份报告');
  await view.says('报告已核对。');
  await view.idle();
  // A call carries the result of the tool that the reply before it asked for, so the second call
  // shows what reading gave, the third what writing gave, and so on.
  const [first, afterRead, afterWrite, afterCount, member, last] = model.calls;
  expect(first?.system).toContain('你负责这份报告');
  expect(afterRead?.results[0]).toContain('报告提纲');
  // The team's own skill files can be read in a session but not written.
  expect(afterWrite?.results[0]).toMatch(/^Error: /);
  // The text has four characters, and the server of the team counts each as one.
  expect(afterCount?.results).toEqual(['4']);
  expect(member?.system).toContain('你是核查员');
  expect(member?.tools).not.toContain('write');
  expect(last?.results[0]).toContain('数字一致。');

  // After a restart of the server, the session still uses its team, even without the hub.
  await cloud.control('POST', 'fault', { path: `${HUB_API}/*`, status: 500, times: 99 });
  await program.request('halden:restartEngine');
  await work.reload();
  await work.sidebar.getByRole('button', { name: '任务', exact: true, expanded: false }).click();
  await view.open('报告小组');
  model.reply('改好了。');
  await view.send('再改一改');
  await view.says('改好了。');
  await view.idle();
  expect(model.calls.at(-1)?.system).toContain('你负责这份报告');

  const versions = join(home.userData, 'velmor-data/agent-teams/teams/report-team');
  // Spreads the folder listing into the path, which works because exactly one cached version
  // exists at this point. A second would be taken for a folder inside the first.
  const lead = join(versions, ...readdirSync(versions), 'package/agents/lead.md');
  // Changes one letter and keeps the length, so the size still agrees and the digest alone has to
  // reveal the change.
  writeFileSync(lead, readFileSync(lead, 'utf8').replace('outline', 'outlinE'));
  await view.editor.click();
  await page.keyboard.insertText('继续');
  await page.keyboard.press('Enter');
  await program.notice('Agent ZIP 无效：文件大小或摘要不匹配：agents/lead.md');
  // Six calls for the first message and one after the restart. The refused message did not reach
  // the model.
  expect(model.calls).toHaveLength(7);

  // The hub has to answer again, because the new summon needs it to replace the changed files.
  await cloud.control('DELETE', 'fault');
  const again = { workspaceId: workspace.id, slug: 'report-team', displayName: '第二份' };
  expect(await program.request('agentTeam:summon', again)).toMatchObject({ code: 0 });
  model.reply('接着写完了。');
  await view.send('请继续');
  await view.says('接着写完了。');
});

test('a team that needs an MCP server can start once the server is installed', async () => {
  const { page, program, cloud, model, view, openTab, teams, summon, workspace } = await userAtTeams();
  // These go past the page, as its buttons do not offer such input. `Promise.all` keeps the order,
  // so the messages below match the requests: a blank name, an unknown workspace, and a name that
  // would lead out of its folder.
  const refusals = await Promise.all([
    program.request('agentTeam:summon', { workspaceId: workspace.id, slug: ' ' }),
    program.request('agentTeam:summon', { workspaceId: 'ws_none', slug: 'proofreader' }),
    program.request('agentTeam:summon', { workspaceId: workspace.id, slug: '../proofreader' }),
  ]);
  expect(refusals.map(({ code, msg }) => `${code} ${msg}`)).toEqual([
    '400 请选择工作区和助手',
    '404 项目工作区不存在',
    '500 专家资源标识不合法：../proofreader',
  ]);

  const clock = { kind: 'mcp', slug: 'clock', versionRange: '^1.0.0', required: true } as const;
  const timekeeper = agentVersion('1.0.0', 'sample', '---\ndescription: 报时。\n---\n你是报时员。\n', [clock]);
  await cloud.control('POST', 'hub', { ...publication('agent', timekeeper), name: '报时员' });

  await openTab('专家');
  await teams.getByRole('textbox', { name: '搜索专家' }).fill('没有这一位');
  await teams.getByText('没有匹配的结果').waitFor();
  // The spaces around the word must not keep the search from finding the team.
  await teams.getByRole('textbox', { name: '搜索专家' }).fill(' 报时 ');
  await summon('报时员');
  await view.editor.click();
  await page.keyboard.insertText('几点了');
  await page.keyboard.press('Enter');
  await view.main.getByText('必需 MCP 未连接：clock@1.0.0').waitFor();

  await view.button('管理 MCP 连接').click();
  await view.button('安装此版本').click();
  await view.main.getByText('已连接').first().waitFor();
  // Closes the settings. The refused message is still in the editor, so it is sent below without
  // being typed again.
  await page.keyboard.press('Escape');
  model.reply('九点整。');
  await view.button('发送').click();
  await view.says('九点整。');
  // This is the very first call, which shows that the refused attempt was stopped before the
  // model.
  expect(model.calls[0]?.system).toContain('你是报时员');
  expect(model.calls[0]?.tools.join()).toContain('clock');

  // A fork goes on with the team. It stays the user's own session when a crash loses the page's storage.
  const sidebar = new WorkSidebar(program);
  // Item 0 is the user's message and item 1 the answer, from which the fork is made.
  await view.items.nth(1).hover();
  await view.items.nth(1).getByRole('button', { name: '从此消息创建分支' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '创建分支' }).click();
  // Gives undefined until the server lists a fork, which keeps `until` waiting.
  const findFork = async () => (await sidebar.serverSessions(workspace.id)).find(({ isFork }) => isFork)?.id;
  const fork = await until('the fork', findFork);
  await sidebar.session(fork).locator('[aria-current="true"]').waitFor();
  // The page remembers in this entry which forks the user made. With it gone, the reload has to
  // learn that from elsewhere.
  await page.evaluate("localStorage.removeItem('velmor.user-fork-sessions.v1')");
  await page.reload();
  await sidebar.root.getByRole('button', { name: '任务', exact: true }).click();
  await sidebar.root.getByRole('button', { name: '展开子会话' }).click();
  await sidebar.session(fork).getByRole('button').first().click();
  await view.says('九点整。');
  model.reply('十点整。');
  await view.send('现在呢');
  await view.says('十点整。');
  expect(model.calls.at(-1)?.system).toContain('你是报时员');
  // The fork brings the earlier question along, so its call holds two prompts: 几点了 and 现在呢.
  expect(model.calls.at(-1)?.prompts).toHaveLength(2);
});

test("two versions of a team replace each other's MCP entry, but never the user's own", async () => {
  const { program, agent, cloud, workspace } = await userAtTeams();
  const workspaceId = workspace.id;
  const sample = '../../platform/cloud/published/hub/agents/report-team/1.0.0/';
  const read = (path: string) => readFileSync(new URL(sample + path, import.meta.url), 'utf8');
  const paths = ['agents/lead.md', 'agents/checker.md', 'mcps/word-count.json'];
  // The newer version has the same files as the published one. The commands of the two MCP entries
  // therefore differ through the version alone.
  const files = [...paths, 'skills/outline/SKILL.md', 'skills/outline/word-count.mjs'].map((path) => [
    path,
    read(path),
  ]);
  const newer = teamVersion('2.0.0', 'report-team', JSON.parse(read('team.json')), Object.fromEntries(files));
  await cloud.control('POST', 'hub', { ...publication('agent', newer), slug: 'report-team', version: '2.0.0' });

  const summon = (version: string) =>
    program.request('agentTeam:summon', { workspaceId, slug: 'report-team', version });
  // Asks the agent server for the entry in effect, and gives undefined when the workspace has none
  // of that name.
  async function entry() {
    type Item = { name: string; status: string; config: { type: 'local'; command: string[] } };
    const { items } = await agent.call<{ items: Item[] }>(`/workspace/${workspaceId}/mcp`);
    return items.find(({ name }) => name === 'word-count');
  }

  const { data } = await summon('1.0.0');
  const sessionId = String(fieldsOf(fieldsOf(data).session).id);
  const first = await entry();
  expect(await summon('2.0.0')).toMatchObject({ code: 0 });
  const second = await entry();
  expect([first?.status, second?.status]).toEqual(['connected', 'connected']);
  expect(second?.config.command).not.toEqual(first?.config.command);
  // Asking for the binding of the first session brings back the entry of its version, although
  // 2.0.0 was summoned in between. The next line compares the whole entry.
  expect(await program.request('agentTeam:getSessionBinding', { workspaceId, sessionId })).toMatchObject({ code: 0 });
  expect(await entry()).toEqual(first);

  // Each change alters one setting of the team's own entry, which is enough to make it the user's.
  // Summoning must then refuse with the name of the entry and leave the configuration alone.
  for (const change of [{ timeout: 60_000 }, { enabled: false }]) {
    const config = { ...first?.config, ...change };
    await program.request('mcp:installWorkspace', { workspacePath: workspace.path, name: 'word-count', config });
    expect((await summon('2.0.0')).msg).toContain('当前项目存在不同的同名 MCP：word-count');
    expect((await entry())?.config).toMatchObject(config);
  }
});
