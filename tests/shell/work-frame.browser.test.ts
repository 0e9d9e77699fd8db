/*
 * Tests that the work area keeps the user's text and focus through whatever covers or interrupts
 * it: full pages, dialogs, the chat mode, a narrow window, a server crash and notices. Events from
 * outside are imitated in the page by dispatch and push, while failed starts are provoked with
 * real files and a stopped server. Most checks type without clicking first, because lost focus
 * shows as missing words. The remaining tests follow the ways out of a failed start, a missing
 * workspace and code that cannot be loaded.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageMessages } from '@velmor/shared/actions/host-actions';
import type { Page } from 'playwright-core';
import { describe, expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { signedInUser } from '../testing/new-user.ts';
import { kill } from '../testing/test-home.ts';
import { userAtWork, WorkWindow } from '../testing/work-window.ts';

/** A restart may be over before the test looks, so the page records each status itself. */
const NOTE_STATUSES = `globalThis.statuses = [];
  new MutationObserver(([{ target }]) => {
    const isCovered = !target.firstElementChild.contains(document.elementFromPoint(innerWidth / 2, innerHeight / 2));
    statuses.push(target.dataset.serviceStatus + (isCovered ? ' covered' : ''));
  }).observe(document.querySelector('[data-service-status]'), { attributes: true });`;

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * The name is pasted into a script between single quotes, so it must not contain one itself.
 */
const dispatch = (page: Page, name: string) => page.evaluate(`dispatchEvent(new CustomEvent('${name}'))`);
/**
 * Emits on the page's own event hub, so a test can show a message without causing the event behind
 * it. The type ties each name to its own parameters.
 */
const push = <Name extends keyof PageMessages>(page: Page, name: Name, params: PageMessages[Name]) =>
  page.evaluate(`eventHub.emit('${name}', ${JSON.stringify(params)})`);

describe('the work area', () => {
  it('keeps editor, text, focus, workspace and expanded projects during full pages, chat mode and a server crash', async () => {
    const { home, agent, work, page } = await userAtWork();
    const { editor, main } = new ConversationView(page);
    // The host remembers the workspace that was added last. The user selects the other one.
    for (const name of ['chosen', 'remembered']) await agent.addWorkspace(home.makeFolder(name), 'allow');
    // After the reload the page starts with the remembered workspace, which the next two lines
    // exchange for the other one.
    await work.reload();
    await main.getByRole('button', { name: 'remembered' }).click();
    await page.getByRole('menuitemradio', { name: 'chosen' }).click();
    await editor.click();
    await page.keyboard.insertText('Half a');
    // A handle stays with this one DOM node, whereas the locator would also accept a new editor
    // with the same text.
    const element = await editor.elementHandle();

    await page.keyboard.press('Control+,');
    await page.getByRole('dialog').waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await dispatch(page, 'halden:openExtensions');
    await editor.waitFor({ state: 'hidden' });
    await page.keyboard.press('Escape');
    await editor.waitFor();
    await dispatch(page, 'halden:openAutomations');
    await page.getByText('暂无定时任务').waitFor();
    // A project counts as expanded if something inside its row says so. Finding it again after the
    // chat mode shows that the expansion was kept.
    const openProjects = work.sidebar.locator('[data-workspace-id]:has([aria-expanded="true"])');
    await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
    await openProjects.waitFor();
    await work.sidebar.getByText('对话模式', { exact: true }).click();
    await openProjects.waitFor({ state: 'hidden' });
    await work.sidebar.getByText('工作模式', { exact: true }).click();
    await openProjects.waitFor();
    await editor.click();

    // Installed right before the kill, so the list holds only what the crash causes.
    await page.evaluate(NOTE_STATUSES);
    for (const pid of home.servers()) kill(pid);
    // A writing user does not stop at once.
    await page.waitForFunction('statuses.length > 0');
    await page.keyboard.insertText(' second');
    // Nothing is clicked after the crash. The focus has to be in an editable element again by the
    // time the server is ready.
    await page.waitForFunction('statuses.at(-1) === "ready" && document.activeElement.isContentEditable');
    // The whole list is compared, so a failure shown in passing or a second restart would break
    // the test.
    expect(await page.evaluate('statuses')).toEqual(['loading covered', 'ready']);
    await page.keyboard.insertText(' thought');
    // ' second' was typed around the restart and ' thought' after it. All three pieces must be in
    // the very node that was there at the beginning.
    expect(await element?.evaluate((kept) => kept.isConnected && kept.textContent)).toBe('Half a second thought');
    await main.getByRole('button', { name: 'chosen' }).click();
    expect(await page.getByRole('menuitemradio').allTextContents()).toEqual(['任务', 'chosen', 'remembered']);
  });

  it('is covered by the sidebar of a narrow window only until the user chooses something there', async () => {
    const { work, page } = await userAtWork();
    const { editor } = new ConversationView(page);
    await page.setViewportSize({ width: 400, height: 600 });
    // Nothing here closes the sidebar. It has to hide by itself once something in it has been
    // chosen.
    const choose = async (name: string) => {
      await button(page, '展开侧边栏').click();
      await button(page, name).click();
      await work.sidebar.waitFor({ state: 'hidden' });
    };
    await choose('技能');
    // Either button will do. The click succeeds only if nothing covers the button, which shows
    // that the sidebar is out of the way.
    await button(page, '添加MCP').or(button(page, '添加技能')).click();
    await page.keyboard.press('Escape');
    await choose('新任务');
    await editor.fill('Typed');

    await button(page, '展开侧边栏').click();
    // Changing the mode is not such a choice: the sidebar stays open, and 新对话 is clicked without
    // opening it again.
    await work.sidebar.getByText('对话模式', { exact: true }).click();
    await button(page, '新对话').click();
    await work.sidebar.waitFor({ state: 'hidden' });
  });

  it('opens a new chat by its key for the words that are typed at once, from the chat mode and over open dialogs', async () => {
    const { work, page } = await userAtWork();
    const { editor } = new ConversationView(page);
    const dialog = page.getByRole('dialog').first();
    // A reload would lose what is typed meanwhile.
    await page.evaluate('globalThis.isFirstLoad = true');
    const openAccount = async () => {
      await dispatch(page, 'velmor:open-system-settings');
      await dialog.waitFor();
    };
    // Each entry leads to another starting place, from the plain editor to a question on top of
    // the account dialog. The same key and the same checks follow for all of them.
    for (const leave of [
      () => editor.click(),
      async () => {
        await work.sidebar.getByText('对话模式', { exact: true }).click();
        await editor.waitFor({ state: 'hidden' });
      },
      async () => {
        await page.keyboard.press('Control+,');
        await dialog.waitFor();
      },
      openAccount,
      async () => {
        await openAccount();
        await button(page, '退出登录').click();
        await page.getByRole('dialog', { name: '是否确认登出？' }).waitFor();
      },
    ]) {
      await leave();
      await page.keyboard.press('Control+n');
      await editor.waitFor();
      await dialog.waitFor({ state: 'detached' });
      // The words come as soon as the editor is visible, without a click. If it took the focus
      // late, the first letters would be missing.
      await page.keyboard.type('Sum up the report', { delay: 20 });
      await expect.poll(() => editor.innerText()).toBe('Sum up the report');
      expect(await page.evaluate('globalThis.isFirstLoad')).toBe(true);
      // The next round must start with an empty editor, or its text would be added to this one.
      await editor.fill('');
    }
  });

  it('shows a failed start, and starts at the retry', async () => {
    const { home, program, work, page } = await userAtWork();
    const file = join(home.defaultWorkspace, '.zarn', 'zarn.jsonc');
    const sound = readFileSync(file, 'utf8');
    // The server is stopped before its file is broken, so the start after the reload is the first
    // to read the bad value.
    await program.request('halden:stop');
    // Still valid JSON: only mcp has the wrong type, a string in place of a map.
    writeFileSync(file, JSON.stringify({ ...JSON.parse(sound), mcp: 'no map' }));
    await page.reload();
    // Giving up the repair is what leads to the alert about the failed start.
    await button(page, '取消（放弃启动）').click();
    await page.getByRole('alert').getByText('服务启动失败').waitFor();
    expect(await new ConversationView(page).editor.count()).toBe(0);

    // The file has to be whole again before the retry, which would otherwise fail in the same way.
    writeFileSync(file, sound);
    await button(page, '重试').click();
    await work.reaches('ready');
  });

  it('leads a user without a workspace to create the first one', async () => {
    const { home, program, agent, work, page } = await userAtWork();
    await program.request('halden:stop');
    // With its workspace forgotten, the reloaded page has none to open and offers to create one.
    await program.fetch('app://workspace/forget', { workspaceId: (await agent.defaultWorkspace()).id });
    await page.reload();
    await button(page, '创建工作区').click();
    const create = async (name: string) => {
      await page.getByRole('dialog').getByRole('textbox').fill(name);
      await page.keyboard.press('Enter');
    };
    // Forgetting the workspace did not free its name. The refusal leaves the dialog open, so the
    // next call fills the same field.
    await create('defaultTask');
    await page.getByRole('dialog').getByText('已存在').waitFor();
    await create('First');
    await work.reaches('ready');
    await new ConversationView(page).editor.waitFor();
    expect(existsSync(join(home.folder, 'velmor-workspaces', 'First'))).toBe(true);
  });

  it('asks how to repair a configuration until the user answers, and keeps a notice for the work mode', async () => {
    const { work, page } = await userAtWork();
    const dialog = page.getByRole('dialog');
    const file = { workspacePath: '/a', filePath: '/a/.zarn/zarn.jsonc' };
    // Each path is shown joined by dots and the paths by commas, which gives 'mcp.fetch, agent'.
    const fieldPaths = [['mcp', 'fetch'], ['agent']];
    const facts = { isGlobal: false, isSyntaxError: false, canSurgical: false, fieldPath: null, fieldPaths };
    await push(page, 'haldenConfigErrorAsk', {
      ...file,
      ...facts,
      requestId: 'r',
      attempt: 1,
      maxAttempts: 3,
      message: 'Bad',
    });
    await dialog.getByText('mcp.fetch, agent').waitFor();
    await page.keyboard.press('Escape');
    // Escape is no answer here, so the question and its three buttons must still be there.
    expect(await dialog.getByRole('button').count()).toBe(3);
    await button(page, '取消（放弃启动）').click();
    await dialog.waitFor({ state: 'detached' });

    await work.sidebar.getByText('对话模式', { exact: true }).click();
    const removedMcps = [{ name: 'mcp.fetch', path: 'mcp.fetch', message: '' }];
    // Arrives during the chat mode, and has to wait there until the user returns to the work mode.
    await push(page, 'haldenConfigAutoFixed', {
      ...file,
      removedMcps,
      removedAgents: [],
      removedOthers: [],
      keptIn: [],
      actions: [],
    });
    await work.sidebar.getByText('工作模式', { exact: true }).click();
    await dialog.getByText('检测到1条MCP配置').waitFor();
    // The list shows the bare name: 'mcp.fetch' becomes 'fetch'.
    expect(await dialog.getByRole('listitem').allTextContents()).toEqual(['fetch']);
    await button(page, '立即查看').click();
    await page.getByRole('dialog', { name: '设置' }).waitFor();
  });

  it('shows a notice when the user pauses in typing, and a typed blank does not close it', async () => {
    const { page } = await userAtWork();
    const { editor } = new ConversationView(page);
    await editor.click();
    await page.keyboard.type('Go ');
    await push(page, 'haldenConfigAutoFixed', {
      workspacePath: '/a',
      filePath: '/a/.zarn/zarn.jsonc',
      removedMcps: [{ name: 'mcp.fetch', path: 'mcp.fetch', message: '' }],
      removedAgents: [],
      removedOthers: [],
      keptIn: [],
      actions: [],
    });
    // Gaps of 50 ms count as continued typing. The notice may appear only after the last letter,
    // and the full text in the editor proves that it took none of them.
    await page.keyboard.type('on with this', { delay: 50 });
    const notice = page.getByRole('dialog').getByText('检测到1条MCP配置');
    await notice.waitFor();
    expect(await editor.innerText()).toBe('Go on with this');
    // None of these keys may close the notice or reach the editor, whose final text contains no
    // trace of them.
    for (const key of ['a', 'Space', 'Enter']) await page.keyboard.press(key);
    expect(await notice.count()).toBe(1);
    await page.keyboard.press('Escape');
    await notice.waitFor({ state: 'detached' });
    // The page takes keys for the composer again once it has drawn itself without the notice.
    await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))');
    await page.keyboard.type(' now');
    await expect.poll(() => editor.innerText()).toBe('Go on with this now');
  });

  it('reports that its code cannot be loaded, and loads it at the retry', async () => {
    const { home, program } = await signedInUser();
    const { page } = program;
    // Only the chunk with the work area's code is refused, so the rest of the page can still load
    // and offer the retry.
    await page.route('**/workbench-*.js', (route) => route.abort());
    await page.reload();
    await button(page, '重试').waitFor();
    await until('the reason in the log', () => home.log().includes('[Routes]'));
    // The block is lifted first. The retry then has to fetch the code without a reload of the
    // page.
    await page.unrouteAll();
    await button(page, '重试').click();
    await new WorkWindow(program).reaches('ready');
  });
});
