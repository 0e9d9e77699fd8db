/*
 * Lets an employee open and read a page of its own worktree through the browser tools while the
 * board is on the screen, and then finds that page beside the task's session. The model's replies
 * depend on the run: the first looks up the worktree, the second takes the page handle from the
 * first tool's result.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { repositoryWithOrigin } from '../../packages/main/digital-employee/merge-requests/testing/repository-with-origin.ts';
import { PanelView } from '../side-panels/testing/panel-view.ts';
import { employerOf } from './testing/employer.ts';

test('an employee browses in its own worktree while the user looks at something else, who finds the page later', async () => {
  const { folder, commit, git } = repositoryWithOrigin('gitlab.test');
  writeFileSync(join(folder, 'index.html'), '<title>Result</title><h1>The page of the project</h1>');
  commit('style.css');
  git('push', '--quiet');
  const { page, model, work, create, request, reaches, item } = await employerOf(folder);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '数字员工', exact: true }).click();

  const created = await create();
  model.reply(
    async () => {
      // The worktree does not exist until the item is started, so its path is looked up when the
      // model is called.
      const url = pathToFileURL(join((await item(created.id)).worktreePath ?? '', 'index.html')).href;
      return [{ call: 'velmor-browser_open', input: { url, presentation: 'panel' } }];
    },
    ({ results }) => [{ call: 'velmor-browser_snapshot', input: { pageHandle: /pg_\w+/.exec(String(results))?.[0] } }],
    '问题：a\n根因：b\n解决方案：c\n验证结果：d\n可复用能力：无',
  );
  expect((await request('digitalEmployee:startWorkItem', created)).msg).toBe('success');
  await reaches(created.id, 'COMPLETED');
  // The first call precedes any tool use. The second carries the result of opening the page, the
  // third the snapshot.
  expect(model.calls.slice(1).flatMap(({ results }) => results)).toEqual([
    expect.stringContaining('"agentControlled":true'),
    expect.stringContaining('heading "The page of the project"'),
  ]);

  await page.getByRole('button', { name: /BUG-001.*已完成/ }).click();
  await page.getByRole('button', { name: '查看任务会话', exact: true }).click();
  await new PanelView(page).shows('Result');
});
