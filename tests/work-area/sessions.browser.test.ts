/*
 * Tests the session rows of the sidebar and the search dialog against a running server: renaming,
 * pinning, forking, deleting, finding, and recovering after the server dies. `userWithProject`
 * prepares a selected project with sessions in a known order and hands out their ids, which the
 * tests prefer to titles because a fork has the title of its source. Pins are read from the host's
 * record, while the sessions come from the server, so the tests check the two separately. Replies
 * that are delayed by ten minutes keep a session running for the length of a test.
 */
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { tabTo } from '../session/testing/scripted-user.ts';
import { PageSession } from '../testing/page-agent.ts';
import { kill } from '../testing/test-home.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { userAtWork } from '../testing/work-window.ts';

/** A project whose sessions are listed in the order of `titles`. */
async function userWithProject(...titles: string[]) {
  const user = await userAtWork();
  const sidebar = new WorkSidebar(user.program);
  const project = await user.agent.addWorkspace(user.home.makeFolder('Project'), 'allow');
  const ids: string[] = [];
  // The newest session is listed first, so the titles are added from last to first. `unshift`
  // turns the ids round again: for 'Alpha', 'Beta', 'Gamma' the session 'Gamma' is created first,
  // yet `ids[0]` belongs to 'Alpha'.
  for (const title of titles.toReversed()) ids.unshift(await sidebar.addSession(project.id, title));
  await user.work.reload();
  await sidebar.workspaceRow(project.id).click();
  // Reads the titles from the host's record at each call, so it can be polled. A project without a
  // record or without pins gives an empty list.
  const pins = async () => {
    const record = (await sidebar.hostWorkspaces()).workspaces.find(({ id }) => id === project.id);
    return (record?.pinnedSessions ?? []).map(({ title }) => title);
  };
  return { ...user, sidebar, project, ids, pins };
}

it('renames, pins, forks and deletes sessions together with the server', async () => {
  const { page, work, sidebar, project, ids, pins } = await userWithProject('Alpha', 'Beta', 'Gamma');
  const [alpha = '', beta = '', gamma = ''] = ids;
  await sidebar.expectSessions(project.id, ['Alpha', 'Beta', 'Gamma']);

  await sidebar.session(gamma).click();
  await sidebar.session(gamma).getByRole('button', { name: '置顶' }).click();
  // A pinned session moves to the top, and the others keep their order.
  await sidebar.expectSessions(project.id, ['Gamma', 'Alpha', 'Beta']);
  await expect.poll(pins).toEqual(['Gamma']);

  // Use only the keyboard: to the menu of the row, and there to the third item.
  await tabTo(page, sidebar.session(gamma).locator('[aria-haspopup="menu"]'));
  for (const key of ['Enter', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  // The markup in the title must appear as plain text, both in the row and in the host's record of
  // the pin.
  await page.keyboard.type('季度 <b>报告</b>');
  await page.keyboard.press('Enter');
  await sidebar.expectSessions(project.id, ['季度 <b>报告</b>', 'Alpha', 'Beta']);
  await expect.poll(pins).toEqual(['季度 <b>报告</b>']);

  await sidebar.chooseForSession(beta, '从此会话分叉');
  await sidebar.dialog.getByRole('button', { name: '创建分支' }).click();
  await sidebar.expectSessions(project.id, ['季度 <b>报告</b>', 'Alpha', 'Beta', 'Beta']);
  // Both rows are called 'Beta' now; only `parentID` tells the fork from its source.
  const fork = (await sidebar.serverSessions(project.id)).find(({ parentID }) => parentID === beta)?.id ?? '';
  await sidebar.session(fork).locator('[aria-current="true"]').waitFor();

  // The source is deleted and its fork must survive. The ids prove which of the two rows went,
  // which the titles could not.
  await sidebar.chooseForSession(beta, '删除会话');
  await sidebar.dialog.getByRole('button', { name: '确认' }).click();
  await expect.poll(() => sidebar.sessionIds(project.id)).toEqual([gamma, fork, alpha]);
  await sidebar.expectSessions(project.id, ['季度 <b>报告</b>', 'Beta', 'Alpha']);

  await work.reload();
  await sidebar.workspaceRow(project.id).click();
  // Deleting a pinned session must also remove its pin from the host's record, or the last poll
  // would still find the title.
  await sidebar.chooseForSession(gamma, '删除会话');
  await sidebar.dialog.getByRole('button', { name: '确认' }).click();
  await sidebar.expectSessions(project.id, ['Beta', 'Alpha']);
  await expect.poll(pins).toEqual([]);
});

it('deletes the session that the question was about, even if a fork ends meanwhile', async () => {
  const { page, sidebar, project, ids } = await userWithProject('Keep', 'Doomed');
  const [keep = '', doomed = ''] = ids;
  let finishFork = () => {};
  // The executor of a promise runs at once, so `finishFork` is the real resolver from here on.
  // Until it is called, the route below holds back the request for the fork.
  const forkHeld = new Promise<void>((resolve) => (finishFork = resolve));
  await page.route('**/fork', (route) => forkHeld.then(() => route.fallback()));

  await sidebar.chooseForSession(keep, '从此会话分叉');
  await sidebar.dialog.getByRole('button', { name: '创建分支' }).click();
  // The question about 'Doomed' is opened while the fork of 'Keep' is still pending, so the fork
  // ends behind an open dialog.
  await sidebar.chooseForSession(doomed, '删除会话');
  finishFork();
  // Goes on only when the row of 'Doomed' is not the current one. The confirmation must then act
  // on the session that was asked about, not on the one that is current by now.
  await sidebar.session(doomed).locator('[aria-current="false"]').waitFor();
  await page.keyboard.press('Escape');
  await sidebar.dialog.getByRole('button', { name: '确认' }).click();

  // The two rows are 'Keep' and its fork. Had the wrong session been deleted, 'Doomed' would still
  // be listed.
  await sidebar.expectSessions(project.id, ['Keep', 'Keep']);
  expect(await sidebar.root.locator('[data-session-id] [aria-current="true"]').count()).toBe(1);
});

it('finds sessions of all workspaces by title, and remembers the query', async () => {
  const { page, agent, sidebar, project, ids } = await userWithProject('Weekly REPORT', '定时: report', 'Other');
  const conversation = await agent.defaultWorkspace();
  const wanted = await sidebar.addSession(conversation.id, 'Annual report');
  // This session matches the query but is created with 'cron', and the search must leave it out.
  // The one called '定时: report' has no such origin and must be found, so the title alone does not
  // decide.
  await sidebar.addSession(project.id, '定时: report of a job', 'cron');
  const search = sidebar.root.getByRole('button', { name: '搜索会话' });
  // Collects the group headings and the titles of the hits in the order of the page; `time`
  // elements have a title too and are excluded.
  const found = () => sidebar.dialog.locator('h3, button [title]:not(time)').allInnerTexts();

  await search.click();
  await page.keyboard.type('report');
  await expect.poll(found).toEqual(['任务', 'Annual report', 'Project', 'Weekly REPORT', '定时: report']);
  // Enter in the search field opens the first hit, 'Annual report', without any arrow key.
  await page.keyboard.press('Enter');
  await sidebar.session(wanted).locator('[aria-current="true"]').waitFor();
  await sidebar.dialog.waitFor({ state: 'detached' });
  await page.locator('[contenteditable]:focus').waitFor();

  await search.click();
  // The reopened dialog offers the earlier query, and the keys choose it. The five texts are two
  // headings and three hits.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(found).toHaveLength(5);
  // Two steps down lead past 'Annual report' to 'Weekly REPORT'. It belongs to another workspace,
  // so the host's selection has to follow.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await sidebar
    .session(ids[0] ?? '')
    .locator('[aria-current="true"]')
    .waitFor();
  await sidebar.dialog.waitFor({ state: 'detached' });
  await page.locator('[contenteditable]:focus').waitFor();
  await expect.poll(async () => (await sidebar.hostWorkspaces()).selectedId).toBe(project.id);

  await search.click();
  // In an SQL pattern, '%' would match any title. Here it has to be taken literally, and no title
  // contains it.
  await page.keyboard.type('%');
  await sidebar.dialog.getByText('未找到匹配的会话标题').waitFor();
  await page.keyboard.press('Escape');
  await search.click();
  // The latest query comes first, even though it found nothing, and 'report' is listed once
  // although it was used twice.
  expect(await sidebar.dialog.locator('button[data-search-entry]').allInnerTexts()).toEqual(['%', 'report']);

  // There are more hits than are rendered at first, and the keys reach the last one.
  for (let number = 1; number <= 40; number++) await sidebar.addSession(project.id, `Note ${number}`);
  await page.keyboard.type('note');
  await sidebar.dialog.getByText('Note 40').waitFor();
  // The hits run from 'Note 40' down to 'Note 1', so the key is repeated until the focus is on the
  // oldest, wherever more rows have to be rendered on the way.
  await until('the oldest hit', async () => {
    await page.keyboard.press('ArrowDown');
    return (await sidebar.dialog.locator(':focus [title="Note 1"]').count()) === 1;
  });
});

it('shows after a reload that an agent works in a collapsed project', async () => {
  const { cloud, program, agent, work, sidebar, project, ids } = await userWithProject('Running');
  await cloud.control('POST', 'replies', [{ text: 'Done', delayMs: 600_000 }]);
  await new PageSession(program, project.id, ids[0] ?? '').prompt('Work for ever');
  await sidebar.workspaceRow((await agent.defaultWorkspace()).id).click();
  // The reload restores the selection from the host, so the host must have stored the change
  // first. Otherwise the project could come back selected and expanded.
  await expect.poll(async () => (await sidebar.hostWorkspaces()).selectedId).not.toBe(project.id);
  await work.reload();
  await sidebar.workspaceRow(project.id).and(program.page.locator('[aria-expanded="false"]')).waitFor();
  await sidebar.workspaceRow(project.id).getByRole('img', { name: '运行中' }).waitFor();
});

it("shows the server's state again after the server was killed during a refresh", async () => {
  const { home, cloud, program, agent, sidebar, project, ids, pins } = await userWithProject('Running', 'Pinned');
  const [running = '', pinned = ''] = ids;
  await sidebar.session(pinned).click();
  await sidebar.session(pinned).getByRole('button', { name: '置顶' }).click();
  await sidebar.expectSessions(project.id, ['Pinned', 'Running']);

  await cloud.control('POST', 'replies', [{ text: 'Done', delayMs: 600_000 }]);
  await new PageSession(program, project.id, running).prompt('Work for ever');
  const light = sidebar.session(running).getByRole('img', { name: '运行中' });
  await light.waitFor();
  const conversation = await agent.defaultWorkspace();
  await sidebar.addSession(conversation.id, 'Chat');
  await sidebar.workspaceRow(conversation.id).click();
  await sidebar.expectSessions(conversation.id, ['Chat']);

  // A suspended server does not answer, so the refresh is certainly running when the server dies.
  const [server = 0] = await until('the server', () => (home.servers().length === 1 ? home.servers() : undefined));
  process.kill(server, 'SIGSTOP');
  await sidebar.workspaceRow(project.id).click();
  // The spinner shows that the refresh has begun and is waiting for the suspended server.
  await sidebar.workspace(project.id).locator('.animate-spin').waitFor();
  kill(server);

  await until('a new server', () => home.servers().some((pid) => pid !== server));
  // The work of the killed server is lost, so the light of the running session must go out and not
  // stay as a leftover.
  await light.waitFor({ state: 'detached' });
  await sidebar.expectProjects([{ name: 'Project', path: project.path }]);
  await sidebar.expectSessions(project.id, ['Pinned', 'Running']);
  await sidebar.expectSessions(conversation.id, ['Chat']);
  expect(await pins()).toEqual(['Pinned']);

  // Unpinning after the recovery restores the order from before the pin, which shows that the row
  // still acts on the new server.
  await sidebar.chooseForSession(pinned, '取消置顶');
  await sidebar.expectSessions(project.id, ['Running', 'Pinned']);
});
