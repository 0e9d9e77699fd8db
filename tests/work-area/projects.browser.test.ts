/*
 * Drives the sidebar's project list through a browser page and checks the outcome where it counts:
 * in the rendered rows, in the lists that the server and the host keep, and in the folders on
 * disk. Each test starts a user of its own with `userAtWork` and wraps the program in a
 * `WorkSidebar`, so no state passes from one test to the next. Within a test the steps build on
 * each other, and a later expectation lists the projects that earlier steps left. Between two
 * dialogs the tests often wait for the first to detach, because keys go to whatever has the focus.
 */
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isInView } from '../testing/in-view.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { userAtWork } from '../testing/work-window.ts';

/** A folder to which nobody can write, not even root, which ignores file modes. */
const READ_ONLY_FOLDER = '/sys/kernel';

it('creates, renames and removes projects, and never changes their files', async () => {
  const { home, program, page, work } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  // The expected path has no outer spaces, although the name is typed with them below: ' 年度 报告 '
  // must become the folder '年度 报告', with the inner space kept.
  const made = join(home.folder, 'velmor-workspaces', '年度 报告');
  const existing = home.makeFolder('Documents', 'Contracts');
  writeFileSync(join(existing, 'signed.txt'), 'keep me');

  await sidebar.createProject(' 年度 报告 ');
  await sidebar.expectProjects([{ name: '年度 报告', path: made }]);
  expect(readdirSync(join(made, '.zarn'))).toContain('zarn.jsonc');
  await sidebar.dialog.waitFor({ state: 'detached' });

  // Without a typed name, the project takes the name of the chosen folder, here 'Contracts'.
  await sidebar.createProject(null, existing);
  await sidebar.expectProjects([
    { name: '年度 报告', path: made },
    { name: 'Contracts', path: existing },
  ]);
  await sidebar.dialog.waitFor({ state: 'detached' });
  // The server lists the default workspace first, which `expectProjects` leaves out, and then the
  // projects in the order in which they were created.
  const [defaultId = '', madeId = '', existingId = ''] = (await sidebar.serverWorkspaces()).map(({ id }) => id);
  expect(await sidebar.workspaceRow(existingId).getAttribute('aria-current')).toBe('true');

  // A display name is no path: it may contain any character, and the folder keeps its name.
  await sidebar.chooseForWorkspace(existingId, '编辑');
  await page.keyboard.type('../合同/2025');
  await page.keyboard.press('Enter');
  await sidebar.dialog.waitFor({ state: 'detached' });
  // Three ways to end the inline editor: Escape discards the text, Enter on a blank text keeps the
  // old name, and only 'Report' is stored. Each round looks for the old name, so a wrongly
  // accepted text would fail the next double-click. 'Report' must therefore come last.
  for (const [text, key] of [
    ['Given up', 'Escape'],
    ['  ', 'Enter'],
    ['Report', 'Enter'],
  ] as const) {
    await sidebar.workspace(madeId).getByText('年度 报告').dblclick();
    await page.keyboard.type(text);
    await page.keyboard.press(key);
    // The next double-click needs the row's label back, which the text field replaces while it is
    // open.
    await sidebar.workspace(madeId).getByRole('textbox').waitFor({ state: 'detached' });
  }
  // Only the display name changes; the path still ends in the name from the creation.
  const report = { name: 'Report', path: made };
  await sidebar.expectProjects([report, { name: '../合同/2025', path: existing }]);

  // The project is removed while it is selected and its session is open. The session also serves
  // to show, further down, that the history comes back with the folder.
  const sessionId = await sidebar.addSession(existingId, 'Review');
  await sidebar.workspaceRow(existingId).click();
  await sidebar.session(sessionId).click();
  // The listing is taken after the project was added, so it includes what the program itself has
  // put there. The removal must leave that in place too.
  const filesBefore = readdirSync(existing, { recursive: true });
  await sidebar.chooseForWorkspace(existingId, '移除项目');
  await sidebar.expectProjects([report]);
  expect(readdirSync(existing, { recursive: true })).toEqual(filesBefore);
  expect(readFileSync(join(existing, 'signed.txt'), 'utf8')).toBe('keep me');
  // The selection falls back to the default workspace. The host learns of it a little later than
  // the page, hence the polling.
  await expect.poll(async () => (await sidebar.hostWorkspaces()).selectedId).toBe(defaultId);
  await expect
    .poll(async () => (await sidebar.hostWorkspaces()).workspaces.map(({ id }) => id))
    .not.toContain(existingId);
  // The expression is a string because `noticesShown` is a global of the page, unknown to
  // TypeScript here. An empty result means that the removal raised no notice.
  expect(await page.evaluate('[...noticesShown].join()')).toBe('');

  await work.reload();
  // Adding the same folder again brings back the same workspace id: `existingId` from before the
  // removal still finds the row and its session 'Review'.
  await sidebar.createProject('Again', existing);
  await sidebar.expectProjects([report, { name: 'Again', path: existing }]);
  await sidebar.expectSessions(existingId, ['Review']);

  // The folder is a project already: it is opened under the name that it has.
  await sidebar.workspaceRow(madeId).click();
  await sidebar.createProject('Twice', existing);
  await sidebar.dialog.waitFor({ state: 'detached' });
  // The click on the other project above makes this wait meaningful, since the row was not the
  // current one before the dialog was used.
  await sidebar.workspaceRow(existingId).and(page.locator('[aria-current="true"]')).waitFor();
  await sidebar.expectProjects([report, { name: 'Again', path: existing }]);
});

it('types into the composer after a project was created or chosen', async () => {
  const { program, page, work, agent, home } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  const other = await agent.addWorkspace(home.makeFolder('Other'), 'allow');
  await work.reload();
  // A locator is resolved anew at each use, so `typed.waitFor()` waits until an editable element
  // has the focus at that moment.
  const typed = page.locator('[contenteditable]:focus');
  const picker = page.getByRole('main').locator('[aria-haspopup="menu"]');

  await sidebar.root.getByRole('button', { name: '新建任务区' }).click();
  await page.keyboard.type('Report');
  await page.keyboard.press('Enter');
  await sidebar.dialog.waitFor({ state: 'detached' });
  await typed.waitFor();
  // On a button, the first space would press it.
  await page.keyboard.type('Write a report');
  await expect.poll(() => typed.innerText()).toBe('Write a report');

  await sidebar.workspaceRow(other.id).click();
  await typed.waitFor();
  // A new task runs in the selected project.
  await picker.filter({ hasText: 'Other' }).waitFor();
  // The draft survives the change of project.
  await expect.poll(() => typed.innerText()).toBe('Write a report');

  // A project that is created for a task only is not the selected one, neither here nor after a restart.
  await picker.filter({ hasText: 'Other' }).click();
  // The last entry of the picker's menu opens the dialog for a new project, so the name can be
  // typed at once.
  await page.getByRole('menuitem').last().click();
  await page.keyboard.type('Side task');
  await page.keyboard.press('Enter');
  await picker.filter({ hasText: 'Side task' }).waitFor();
  // The picker now shows 'Side task' while the sidebar and the host both stay with 'Other'.
  await sidebar.workspaceRow(other.id).and(page.locator('[aria-current="true"]')).waitFor();
  await expect.poll(async () => (await sidebar.hostWorkspaces()).selectedId).toBe(other.id);
  await typed.waitFor();

  const session = sidebar
    .session(await sidebar.addSession(other.id, 'Plan'))
    .getByRole('button')
    .first();
  // The first click opens the session and the second finds it open already. Both must put the
  // focus into the composer; the strings only label the rounds.
  for (const _ of ['opens it', 'is already open']) {
    await session.click();
    await typed.waitFor();
  }
  for (const mode of ['对话模式', '工作模式']) await sidebar.root.getByText(mode, { exact: true }).click();
  await typed.waitFor();

  // The next dialog opens before the composer has got the focus.
  await sidebar.root.getByRole('button', { name: '新建任务区' }).click();
  await page.keyboard.type('First');
  // The observer must be in place before Enter closes the first dialog. It watches the direct
  // children of the body and clicks the opener as soon as no dialog is left, which is sooner than
  // a test could do from outside the page.
  await page.evaluate(`
    const opener = document.querySelector('[aria-label="新建任务区"], [title="新建任务区"]');
    new MutationObserver((changes, observer) => {
      if (document.querySelector('[role=dialog]')) return;
      observer.disconnect();
      opener.click();
    }).observe(document.body, { childList: true });
  `);
  await page.keyboard.press('Enter');
  const name = sidebar.dialog.getByRole('textbox');
  // An empty field proves that this is the second dialog, because the first one held 'First'. Had
  // the composer taken the focus late, part of 'Second' would be missing below.
  await expect.poll(() => name.inputValue()).toBe('');
  await page.keyboard.type('Second');
  expect(await name.inputValue()).toBe('Second');
});

it('explains in the dialog why a project is refused, and leaves nothing behind', async () => {
  const { home, program, page } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  const { dialog } = sidebar;
  const projects = join(home.folder, 'velmor-workspaces');
  const name = dialog.getByRole('textbox');
  // Submits the open dialog and expects exactly one alert. Comparing the whole list also shows
  // that the message of the previous refusal is gone.
  const expectRefusal = async (text: string) => {
    await name.press('Enter');
    await expect.poll(() => dialog.getByRole('alert').allInnerTexts()).toEqual([text]);
  };

  await sidebar.createProject('   ');
  expect(await dialog.getByRole('button', { name: '创建项目' }).isDisabled()).toBe(true);
  // If '../outside' were joined to the projects folder unchecked, it would create `outside` in the
  // home folder; the end of the test looks for it there.
  for (const bad of ['a/b', '..', '../outside']) {
    await name.fill(bad);
    await expectRefusal('项目名称包含不可用于文件夹的字符');
  }
  await name.fill('defaultTask');
  await expectRefusal('同名项目目录已存在，请更换名称或添加已有文件夹');

  await name.fill('Refused');
  // The folder exists while it is picked and vanishes before the submission, so the refusal has to
  // come from a check made on submitting.
  const gone = home.makeFolder('gone');
  await sidebar.pickFolder(gone);
  rmSync(gone, { recursive: true });
  await expectRefusal('文件夹不存在，请重新选择');
  await dialog.getByRole('button', { name: '移除' }).click();
  await sidebar.pickFolder(READ_ONLY_FOLDER);
  await expectRefusal('无法写入该文件夹，请检查权限或选择其他文件夹');
  const withFile = home.makeFolder('with-file');
  // A plain file takes the name that the project's configuration folder needs. It must be
  // reported, not replaced.
  writeFileSync(join(withFile, '.zarn'), 'not ours');
  await dialog.getByRole('button', { name: '移除' }).click();
  await sidebar.pickFolder(withFile);
  await expectRefusal('该文件夹中有名为 .zarn 的文件，无法保存项目配置。请重命名该文件或选择其他文件夹');
  await page.keyboard.press('Escape');

  await sidebar.expectProjects([]);
  // Only the folder of the default workspace is left, so none of the refused attempts created one
  // of its own.
  expect(readdirSync(projects)).toEqual(['defaultTask']);
  expect([gone, join(home.folder, 'outside')].filter(existsSync)).toEqual([]);

  // The field accepts 80 characters, and even 80 Chinese ones fit into a folder's name.
  await sidebar.createProject('长'.repeat(100));
  const long = { name: '长'.repeat(80), path: join(projects, '长'.repeat(80)) };
  await sidebar.expectProjects([long]);
  await dialog.waitFor({ state: 'detached' });
  // A long name must be shortened in its row and not make the sidebar scroll sideways; a few
  // pixels are tolerated.
  expect(await sidebar.root.evaluate((root) => root.scrollWidth - root.clientWidth)).toBeLessThan(5);

  const [linked, elsewhere] = [home.makeFolder('cloned'), home.makeFolder('elsewhere')];
  writeFileSync(join(elsewhere, 'zarn.jsonc'), 'not ours');
  // The configuration folder is a link that leads out of the project. The project is still added,
  // but nothing may be written through the link, so `elsewhere` keeps its one file unchanged.
  symlinkSync(elsewhere, join(linked, '.zarn'));
  await sidebar.createProject(null, linked);
  await sidebar.expectProjects([long, { name: 'cloned', path: linked }]);
  expect(readdirSync(elsewhere)).toEqual(['zarn.jsonc']);
  expect(readFileSync(join(elsewhere, 'zarn.jsonc'), 'utf8')).toBe('not ours');
  await expect.poll(() => home.log()).toContain('the agent folder is a symbolic link');
});

it('scrolls to a new project, also in a folded group', async () => {
  const { home, program, agent, work } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  // Twelve projects in a window only 500 pixels high make the list longer than the sidebar, so a
  // new row is not in view by itself.
  for (let count = 1; count <= 12; count += 1) {
    await agent.addWorkspace(home.makeFolder('Documents', `Project ${count}`), 'smart');
  }
  await work.resize(1200, 500);
  await work.reload();
  const created = (name: string) => sidebar.root.getByRole('button', { name, exact: true }).first();

  await sidebar.createProject('First');
  await created('First').waitFor();
  await expect.poll(() => isInView(created('First'))).toBe(true);
  await sidebar.dialog.waitFor({ state: 'detached' });

  await sidebar.root.getByRole('button', { name: /^项目 \(/ }).click();
  // Once the row has left the page the group is certainly folded, and the next creation has to
  // unfold it.
  await created('First').waitFor({ state: 'detached' });
  await sidebar.createProject('Second');
  await created('Second').waitFor();
  await expect.poll(() => isInView(created('Second'))).toBe(true);
});
