/*
 * One long test plays a working day in the real window, and its steps build on each other: the
 * report, the board, the plan, the skill, the MCP server and the fixed bug all come about before
 * the update and are looked for again after it. The model is scripted. `plan` ties words of a
 * coming prompt to the turns of the answer, so it is called before the prompt is sent. A turn can
 * be a function that reads the results of the tools, which lets the script depend on what really
 * happened.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { repositoryWithOrigin } from '../../packages/main/digital-employee/merge-requests/testing/repository-with-origin.ts';
import { localEntry } from '../../platform/agent-server/testing/mcp-fixtures.ts';
import type { ModelCall } from '../../platform/agent-server/testing/scripted-requests.ts';
import { until } from '../../shared/testing/until.ts';
import { BoardView } from '../boards/testing/board-view.ts';
import { ChatView } from '../classic-chat/testing/chat-user.ts';
import { NEWER } from '../core/testing/packed-versions.ts';
import { McpTab } from '../extensions/testing/mcp-tab.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { gate } from '../session/testing/gate.ts';
import { PhoneApp, SharingControls } from '../sharing/testing/phone-app.ts';
import { PanelView } from '../side-panels/testing/panel-view.ts';
import type { RunningProgram } from '../testing/running-program.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { userOfPackedVersion } from './testing/packed-user.ts';

/**
 * Twenty minutes, for the whole test and also for the wait until the update is ready.
 */
const LIMIT_MS = 1_200_000;
const BLUE = '#a5d8ff';
/**
 * The panel is recognised by this title, which differs from the project's name, 季度报表, in its last
 * character.
 */
const REPORT = '<title>季度报告</title><svg viewBox="0 0 40 30"><path d="M0 0h9v30H0zM12 9h9v21h-9z"/></svg>';
/**
 * The third line is what the test looks for, first in the employee's conversation and later in the
 * dialog of the bug.
 */
const FIXED = '问题：少算一行\n根因：切片\n解决方案：计入全部行\n验证结果：通过';

/** The parts of the window that the day uses. */
function partsOf(program: RunningProgram) {
  // These objects are bound to one running program, so the program started after the update needs
  // a second set.
  const { page } = program;
  const sidebar = new WorkSidebar(program);
  return {
    page,
    sidebar,
    work: new WorkWindow(program),
    view: new ConversationView(page),
    panel: new PanelView(page),
    board: new BoardView(page),
    chat: new ChatView(page),
    mcp: new McpTab(page),
    settings: new SettingsWindow(page),
    jobs: page.getByRole('region', { name: '定时任务' }),
    skill: page.getByRole('region', { name: '技能市场' }).getByRole('listitem').filter({ hasText: '周报' }),
    task: page.getByRole('dialog', { name: 'BUG-001' }),
    openProject: (name: string) => sidebar.root.getByTitle(name, { exact: true }).click(),
    go: (name: string) => sidebar.root.getByRole('button', { name, exact: true }).click(),
  };
}

it('a new user works a whole day with everything, updates, and finds it all again', { timeout: LIMIT_MS }, async () => {
  const shop = repositoryWithOrigin('gitlab.test');
  const user = await userOfPackedVersion();
  const { home, cloud, plan } = user;
  const folder = home.makeFolder('报表');
  const inProject = (name: string) => join(folder, name);
  writeFileSync(inProject('sales.csv'), '区域,营收\n华东,4286\n华南,3152\n');

  const program = await user.start();
  const { page, sidebar, work, view, panel, board, chat, mcp, settings, jobs, skill, task, openProject, go } =
    partsOf(program);
  await user.signIn(page);
  await work.reaches('ready');
  await view.button('vendor/model').waitFor();
  await sidebar.createProject('季度报表', folder);
  await sidebar.createProject('商店', shop.folder);
  await sidebar.expectProjects([
    { name: '季度报表', path: folder },
    { name: '商店', path: shop.folder },
  ]);

  // A table becomes a report, which opens beside the conversation.
  await openProject('季度报表');
  const read = { call: 'read', input: { filePath: inProject('sales.csv') } };
  const write = { call: 'write', input: { filePath: inProject('report.html'), content: REPORT } };
  // The report is written only if the file was really read: without 4286 in the result the answer
  // is 没有数据, and the wait for 写好了 below fails.
  plan(
    '做成报告',
    [read],
    ({ results }) => (results[0]?.includes('4286') ? [write] : '没有数据'),
    '写好了：`report.html`',
  );
  await view.start('把 sales.csv 做成报告');
  await view.says('写好了');
  await view.main.getByRole('link', { name: 'report.html' }).click();
  await panel.shows('季度报告');

  // A long task begins. Everything up to its end happens while it runs.
  const longTask = gate();
  plan('核对全年', [{ text: '先看一季度，' }, longTask, { text: '全年一致。' }]);
  await view.start('核对全年数据');
  await view.says('先看一季度');

  // The agent reads a web site in the built-in browser.
  let pageHandle = '';
  let clicked: string | undefined;
  // Reads `pageHandle` at the moment of the call. The opening call still sends the empty one; the
  // later calls are built inside functions, after the handle has been taken from the first result.
  const browse = (tool: string, input: object) => [{ call: `velmor-browser_${tool}`, input: { pageHandle, ...input } }];
  const clickPolicy = ({ results }: ModelCall) =>
    browse('click', { ref: /(?:Privacy Policy|隐私政策).*\[ref=(\w+)/.exec(results[0] ?? '')?.[1] });
  plan(
    '查隐私政策',
    browse('open', { url: `${cloud.origin}/`, presentation: 'panel' }),
    ({ results }) => {
      pageHandle = /pg_\w+/.exec(results[0] ?? '')?.[0] ?? '';
      return browse('snapshot', {});
    },
    clickPolicy,
    ({ results }) => {
      // Kept for the check after the answer, because this function is the place where the result
      // of the click is seen.
      clicked = results[0];
      return browse('wait_for', { urlContains: '/legal/privacy', timeoutMs: 30_000 });
    },
    '数据只留在本机。',
  );
  await view.start('查隐私政策');
  await view.says('数据只留在本机。');
  expect(clicked).toContain('"clicked"');
  // Polled, because the address field may follow the page a moment later.
  await expect.poll(() => panel.address.inputValue()).toMatch(/\/legal\/privacy$/);

  // A digital employee gets a bug.
  plan(
    '合计少算',
    [
      {
        call: 'bash',
        input: { command: 'echo fixed > total.txt && git add . && git commit -qm "Count the last row"' },
      },
    ],
    FIXED,
  );
  await go('数字员工');
  await page.getByRole('main').getByRole('button', { name: '新建任务' }).click();
  const form = page.getByRole('form', { name: '新建任务' });
  await settings.choose('执行工作区', '商店', form);
  await settings.choose('执行员工', '研发问题修复员工', form);
  // Contains the words 合计少算 of the plan above, which is how the employee's task gets its scripted
  // answer.
  await form.getByLabel('任务要求').fill('合计少算一行');
  await form.getByRole('button', { name: '交给员工执行' }).click();
  await view.says('计入全部行');

  // A question in the chat mode.
  plan('最长的河', '长江。');
  await chat.enter();
  await chat.ask('中国最长的河？');
  await chat.says('长江。');
  // Back to the work mode, whose sidebar holds the projects needed next.
  await page.getByText('工作模式', { exact: true }).click();

  // The long task has stayed open through the browsing, the bug and the chat. Its two halves must
  // now stand together as one text.
  longTask.open();
  await openProject('季度报表');
  await view.open('核对全年数据');
  await view.says('先看一季度，全年一致。');

  // The agent draws on a board, and the user too.
  const path = inProject('流程.vboard');
  const box = { type: 'add_shape', shape: 'rectangle', x: 0, y: 0, label: '收数据', backgroundColor: BLUE };
  // Creating and drawing are separate turns, because the board must exist before a shape can be
  // added to it.
  plan(
    '画流程',
    [{ call: 'velmor-board_create_board', input: { path, title: '流程' } }],
    [{ call: 'velmor-board_draw', input: { path, steps: [box] } }],
    '画好了：`流程.vboard`',
  );
  await view.start('画流程');
  await view.main.getByRole('link', { name: '流程.vboard' }).click();
  await board.shows(BLUE);
  await board.stroke();
  // Seeing the stroke is not enough. The file has to hold it, since the board is opened from there
  // again after the update.
  await until('the stroke in the file', () => readFileSync(path, 'utf8').includes('"freedraw"'));

  // A plan that the agent proposes is accepted, and runs.
  const schedule = { kind: 'weekly', daysOfWeek: [1], hour: 9 };
  plan(
    '每周一',
    [{ call: 'automation_propose', input: { name: '周一汇总', instructions: '汇总', schedule } }],
    '请确认。',
  );
  // Answers the run of the plan, whose instructions are 汇总, and not the prompt that proposes it.
  plan('汇总', '汇总好了。');
  await view.start('每周一提醒我');
  await view.button('创建计划').click();
  await view.main.getByRole('button', { name: '查看计划' }).click();
  // Started by hand, as the schedule would only run it at its weekly hour.
  await jobs.getByRole('button', { name: '立即运行' }).click();
  await jobs.getByText('成功').waitFor();

  // A skill of the hub and an MCP server serve the next task.
  await go('技能');
  await skill.getByRole('button', { name: '获取' }).click();
  await skill.getByText('已安装').waitFor();
  await mcp.open();
  const { command } = localEntry(join(home.folder, 'pids'));
  // Each word is put in quotes, so a path with a space in it stays one word of the command.
  await mcp.add('ledger', { command: command.map((word) => `"${word}"`).join(' ') });
  await mcp.shows('MCP 已添加');
  const useBoth = [{ call: 'skill', input: { name: 'weekly-report' } }, { call: 'ledger_look' }];
  // Counts the results that are not errors. Only when both the skill and the server answer does
  // the text end in 2; if one fails it ends in 1, and the wait below does not succeed.
  plan(
    '用新工具',
    useBoth,
    ({ results }) => `技能和工具：${results.filter((each) => !each.startsWith('Error')).length}`,
  );
  await go('新任务');
  await view.start('用新工具');
  await view.says('技能和工具：2');

  // A phone scans the code and sees the project's sessions.
  const { workspaces } = await sidebar.hostWorkspaces();
  // Sharing is switched by the workspace's id, which is found through its folder.
  const workspaceId = workspaces.find((each) => each.path === folder)?.id ?? '';
  const sharing = new SharingControls(page, workspaceId);
  await sharing.switch(true);
  await sharing.openConsole();
  const paired = await sharing.scan();
  const titles = (await new PhoneApp(paired.address, paired.token).sessions()).map(({ title }) => title);
  expect(titles).toContain('把 sales.csv 做成报告');
  await page.keyboard.press('Escape');

  // The employee's request is merged.
  const branch = shop.git('ls-remote', '--heads', 'origin', 'velmor/*').split('refs/heads/')[1] ?? '';
  // Merges by hand on both sides: main in the bare repository moves to the employee's commit, and
  // the cloud is told that the request is merged.
  shop.git('-C', shop.bare, 'update-ref', 'refs/heads/main', `refs/heads/${branch}`);
  await cloud.control('POST', 'merge-requests/1', { state: 'merged', pipeline: 'success' });
  await go('数字员工');
  await page.getByRole('button', { name: /BUG-001.*已合并/ }).click();
  await task.getByText('计入全部行').first().waitFor();
  await page.keyboard.press('Escape');

  // The newer version starts by itself. The test cannot drive that process, so it starts the program once more.
  await go('发现新版本');
  const restart = sidebar.root.getByRole('button', { name: '立即重启' });
  await restart.waitFor({ timeout: LIMIT_MS });
  // Sends the event directly, without the checks that `click` makes on the element first.
  await restart.dispatchEvent('click');
  expect(await program.host.ended).toBe(0);
  const running = (file: string) =>
    home.processes().find(({ command }) => command.includes(`/${NEWER}/packages/main/${file}`));
  // The newer program is stopped only after its agent server has come up, which shows that its
  // start got that far.
  await until('the newer version to start its agent server', () => running('resouces/halden-server'));
  process.kill((await until('the newer version', () => running('main.mjs'))).pid);
  // The next start uses the same home, so nothing of the previous one may still run there.
  await until('all its processes to end', () => home.processes().length === 0);

  // From here on nothing is created. Each step finds something that was made before the update.
  const next = partsOf(await user.start());
  await next.work.reaches('ready');
  await next.openProject('季度报表');
  await next.go('查看全部内容');
  await next.view.open('把 sales.csv 做成报告');
  await next.view.says('写好了');
  await next.board.open(path);
  await next.board.shows(BLUE);
  await next.go('计划');
  await next.jobs.getByText('周一汇总').waitFor();
  await next.go('技能');
  await next.skill.getByText('已安装').waitFor();
  await next.mcp.open();
  await next.mcp.row('ledger').waitFor();
  await next.go('数字员工');
  await next.page.getByRole('button', { name: /BUG-001.*已合并/ }).waitFor();
  await next.chat.enter();
  await next.chat.conversation('中国最长的河？').click();
  await next.chat.says('长江。');
  user.expectNoErrors();
});
