/*
 * Drives the task pages from the first prompt to deletion, through permissions, questions,
 * workspaces, failures and restarts. Each test queues the model's replies before the action that
 * makes the program ask for them, then follows the run through TaskPages. Files on disk show
 * whether a tool call really ran. Queued replies are used in order, so a reply must be added
 * before the click or key that leads to its request.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { gate, tabTo, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { kill } from '../testing/test-home.ts';

/**
 * The order of the options matters: the keyboard test reaches the second one with a single
 * ArrowDown.
 */
const QUESTION = { question: '要附录吗？', options: [{ label: '保留' }, { label: '删掉' }], custom: false };
const touching = (file: string) => [{ call: 'bash', input: { command: `touch ${file}` } }];

/** Drives the task pages in Chinese. */
class TaskPages {
  /**
   * Locators search again at each use, so these remain valid when the page changes its route or
   * reloads.
   */
  readonly main: Locator;
  readonly sidebar: Locator;
  readonly permission: Locator;

  constructor(readonly page: Page) {
    this.main = page.getByRole('main');
    this.sidebar = this.main.getByRole('complementary');
    this.permission = this.main.getByRole('region', { name: '权限请求' });
  }

  /**
   * Changes only the hash, so the page is not loaded again and keeps its state.
   */
  goTo(path: string): Promise<unknown> {
    return this.page.evaluate(`location.hash = '${path}'`);
  }

  /**
   * Exact, because a name given as a string otherwise matches parts of longer names too.
   */
  button(name: string): Locator {
    return this.main.getByRole('button', { name, exact: true });
  }

  /**
   * Matches part of the name, so titles within one test must not contain each other.
   */
  row(title: string): Locator {
    return this.sidebar.getByRole('button', { name: title });
  }

  /**
   * The same words can stand in several places, and the last one is taken.
   */
  says(text: string): Promise<void> {
    return this.main.getByText(text).last().waitFor();
  }

  is(status: string): Promise<void> {
    return this.main.locator('header').getByRole('status').filter({ hasText: status }).waitFor();
  }

  /** Works from any of the pages. */
  async start(prompt: string): Promise<void> {
    await this.goTo('/work/home');
    await this.main.getByPlaceholder('开始一个任务吧!').fill(prompt);
    await this.page.keyboard.press('Control+Enter');
    // The header shows the prompt as the title. Waiting for it keeps later checks from reading the
    // page of the previous task.
    await this.main.locator('header').getByRole('heading', { name: prompt }).waitFor();
  }
}

async function userWithTasks() {
  const user = await userWithScriptedModel();
  return { ...user, tasks: new TaskPages(user.page) };
}

it('a task can be created, used and deleted by keyboard, and others remain after a restart', async () => {
  const { home, page, program, model, tasks, start, workspace } = await userWithTasks();
  // Fails if the control cannot be reached with the Tab key, which a click would not notice.
  const press = async (control: Locator) => {
    await tabTo(page, control);
    await page.keyboard.press('Enter');
  };
  const followUp = async (text: string) => {
    // Nothing clicks the field, so it must have received the focus by itself.
    await tasks.main.getByPlaceholder('继续对话...').and(page.locator(':focus')).waitFor();
    await page.keyboard.insertText(text);
    await page.keyboard.press('Enter');
  };

  // Holds the answer in the middle, so that the running state lasts long enough to be checked.
  const half = gate();
  // Three model requests: the command, the question, and an answer built from the tool results.
  // The last repeats 删掉 only if the user's choice reached the model.
  model.reply(
    [{ reasoning: '先建文件。' }, ...touching('allowed')],
    [{ call: 'question', input: { questions: [QUESTION] } }],
    ({ results }) => [
      { text: `收到${results.join().includes('删掉') ? '删掉' : '别的'}，` },
      half,
      { text: '报告写好了。' },
    ],
  );
  await tasks.start('写三季度报告');
  await tasks.permission.getByText('touch allowed').waitFor();
  await tasks.is('等待中');
  // The command must not have run while the permission is still open.
  expect(existsSync(join(home.defaultWorkspace, 'allowed'))).toBe(false);
  await press(tasks.button('允许一次'));
  // The question takes the focus a moment after it appears. Until then the keys belong to the composer.
  await tasks.main.getByRole('region', { name: 'Agent 提问' }).and(page.locator(':focus')).waitFor();
  // ArrowDown moves from 保留 to 删掉, and Enter chooses it.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await tasks.says('收到删掉，');
  await tasks.is('运行中');
  half.open();
  await tasks.says('收到删掉，报告写好了。');
  await tasks.is('已完成');
  expect(existsSync(join(home.defaultWorkspace, 'allowed'))).toBe(true);

  // The silence keeps this run open, so only the stop button can end it.
  model.reply([{ text: '一直写下去' }, 'silence']);
  await followUp('再写一版');
  await tasks.says('一直写下去');
  await press(tasks.button('停止任务'));
  await tasks.is('已停止');

  model.reply('另一件事做完了。');
  await tasks.start('另一件事');
  await tasks.is('已完成');
  // Finds the earlier task by a part of its title and opens it without the mouse.
  await page.keyboard.press('Control+k');
  await page.keyboard.insertText('季度');
  await page.keyboard.press('Enter');
  await tasks.says('一直写下去');
  // The delete button is not inside the row's own button but beside it, so the search starts from
  // their parent.
  await press(tasks.row('写三季度报告').locator('..').getByRole('button', { name: '删除' }));
  await tasks.main.getByRole('heading', { name: '你想完成什么任务？' }).waitFor();
  await tasks.sidebar.getByText('写三季度报告').waitFor({ state: 'detached' });

  await program.stop();
  // Starts the program again with the same user's data. The old locators belong to the closed
  // page, so new ones are needed.
  const { program: next, agent } = await start();
  const again = new TaskPages(next.page);
  await again.goTo('/work');
  await again.row('另一件事').click();
  await again.says('另一件事做完了。');
  await again.is('已完成');
  // count does not wait. The check means something because the list has already shown the other
  // task.
  expect(await again.sidebar.getByText('写三季度报告').count()).toBe(0);

  // A task that is deleted in the work area disappears from the list, and its page closes.
  const taskId = new URL(next.page.url()).hash.split('/').at(-1);
  // The request goes straight to the agent server, so the page can learn of the deletion only from
  // there.
  const { baseUrl, token, hostToken } = await agent.ensureStarted();
  await fetch(`${baseUrl}/workspace/${workspace.id}/sessions/${taskId}`, {
    method: 'DELETE',
    headers: { Authorization: `Bearer ${token}`, 'X-Halden-Host-Token': hostToken },
  });
  await again.main.getByRole('heading', { name: '你想完成什么任务？' }).waitFor();
  await again.sidebar.getByText('另一件事').waitFor({ state: 'detached' });
});

it('shows each task its own requests, in workspaces that the user creates and removes', async () => {
  const { home, page, program, model, tasks } = await userWithTasks();
  const folder = home.makeFolder('Documents', 'Contracts');
  const dialog = page.getByRole('dialog');

  // This task stays at its permission request while the test works elsewhere, and is taken up
  // again later.
  model.reply(touching('first'));
  await tasks.start('第一个任务');
  await tasks.permission.getByText('touch first').waitFor();

  await tasks.goTo('/work/settings');
  await page.getByRole('tab', { name: '工作区' }).click();
  await tasks.button('新建工作区').click();
  // Typed without choosing a field, so the dialog must have put the focus on the name.
  await page.keyboard.insertText('合同');
  // The path is still empty, and the dialog must refuse and stay open.
  await dialog.getByRole('button', { name: '创建' }).click();
  await program.notice('请填写工作区名称和路径');
  await dialog.getByRole('button', { name: '选择' }).click();
  await program.choosePath(folder);
  await dialog.getByTitle(folder).waitFor();
  await dialog.getByLabel('描述（可选）').fill('今年的合同');
  await dialog.getByRole('button', { name: '创建' }).click();
  const card = tasks.main.getByRole('region', { name: '合同' });
  await card.getByText('今年的合同').waitFor();

  // New tasks run in the workspace that the filter selects.
  await tasks.sidebar.getByRole('button', { name: '默认工作区' }).click();
  await page.getByRole('menuitem', { name: '合同' }).click();
  // The first task exists but belongs to another workspace, so the filtered list is empty.
  await tasks.sidebar.getByText('暂无任务').waitFor();
  model.reply([{ call: 'write', input: { filePath: 'second', content: 'x' } }], '写好了。');
  await tasks.start('第二个任务');
  await tasks.says('写好了。');
  expect(existsSync(join(folder, 'second'))).toBe(true);

  // The first task still waits for its permission, which must not appear on the page of the
  // second.
  expect(await tasks.permission.isVisible()).toBe(false);
  // The filter button is named after the current selection, so its name changes with each choice.
  await tasks.sidebar.getByRole('button', { name: '合同' }).click();
  await page.getByRole('menuitem', { name: '全部任务' }).click();
  await tasks.row('第一个任务').click();
  await tasks.permission.getByText('touch first').waitFor();
  // A sub-agent asks in its own session, which has no task page.
  model.reply(
    [{ call: 'subagent', input: { agent: 'general', prompt: '问用户', description: '问', background: false } }],
    [{ call: 'question', input: { questions: [QUESTION] } }],
    '用户要保留。',
    '那就保留。',
  );
  // The refusal lets the run go on with the replies queued above: the main agent calls the
  // sub-agent, which asks, reports 用户要保留。 and hands back to the main agent for the last text.
  await tasks.button('拒绝').click();
  await tasks.main.getByRole('region', { name: 'Agent 提问' }).getByRole('button', { name: '保留' }).click();
  await tasks.says('那就保留。');

  await tasks.goTo('/work/settings');
  await page.getByRole('tab', { name: '工作区' }).click();
  // Selects the workspace that is about to be deleted, to see the filter fall back to all tasks.
  await tasks.sidebar.getByRole('button', { name: '全部任务' }).click();
  await page.getByRole('menuitem', { name: '合同' }).click();
  await card.getByRole('button', { name: '删除' }).click();
  await dialog.getByRole('button', { name: '删除' }).click();
  await card.waitFor({ state: 'detached' });
  await tasks.row('第二个任务').waitFor({ state: 'detached' });
  await tasks.sidebar.getByRole('button', { name: '全部任务' }).waitFor();
  // Removing a workspace leaves the user's folder and its files alone.
  expect(existsSync(join(folder, 'second'))).toBe(true);
});

it('explains failures and continues afterwards', async () => {
  const { home, page, program, model, tasks } = await userWithTasks();
  await tasks.goTo('/work/task/ses_unknown');
  await tasks.main.getByRole('alert').getByText('任务不存在').waitFor();
  await tasks.button('返回首页').click();

  // An error reply must show up in three places: the status, a notice and an alert on the task's
  // page.
  model.reply({ status: 400, body: { error: { message: 'The model is on holiday' } } });
  await tasks.start('失败的任务');
  await tasks.is('失败');
  await program.notice('任务执行出错: The model is on holiday');
  await tasks.main.getByRole('alert').getByText('The model is on holiday').waitFor();

  // The server dies during a run, and a new one replaces it.
  model.reply([{ text: '写到一半' }, 'silence']);
  await tasks.main.getByPlaceholder('继续对话...').fill('再试一次');
  await page.keyboard.press('Enter');
  await tasks.says('写到一半');
  const server = await until('the server', () => home.recordedServer());
  kill(server);
  // The killed server cannot report an end, yet the task must not remain shown as running.
  await tasks.is('已停止');
  model.reply('这次写完了。');
  await tasks.main.getByPlaceholder('继续对话...').fill('接着写');
  await page.keyboard.press('Enter');
  await tasks.says('这次写完了。');

  // Without a model nothing can be sent, and the typed text stays.
  for (const provider of ['openai-compatible', 'plexa-cn']) await program.request('work:deleteApiKey', { provider });
  // With the keys deleted above and the user's own endpoint switched off, no model is left.
  await program.request('work:setOpenAICompatibleConfig', { config: { enabled: false } });
  await tasks.main.getByPlaceholder('继续对话...').fill('还有一件事');
  await page.keyboard.press('Enter');
  await tasks.main.getByRole('alert').getByText('发送消息失败').waitFor();
  expect(await tasks.main.getByPlaceholder('继续对话...').inputValue()).toBe('还有一件事');

  // Without any key, every page leads to the settings where one is entered.
  await tasks.goTo('/work/home');
  // Changing the hash keeps the loaded page, so a reload makes it start without keys.
  await page.reload();
  await tasks.main.getByRole('heading', { name: 'API Keys 配置' }).waitFor();
});
