import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { repositoryWithOrigin } from '../../packages/main/digital-employee/delivery/testing/repository-with-origin.ts';
import { employerOf } from './testing/employer.ts';

test('an employee browses in its own worktree while the user looks at something else', async () => {
  const { folder, commit, git } = repositoryWithOrigin('gitlab.test');
  writeFileSync(join(folder, 'index.html'), '<h1>The page of the project</h1>');
  commit('style.css');
  git('push', '--quiet');
  const { model, work, create, request, reaches, item } = await employerOf(folder);
  await work.sidebar.getByRole('button', { name: '数字员工', exact: true }).click();

  const created = await create();
  model.reply(
    async () => {
      const url = pathToFileURL(join((await item(created.id)).worktreePath ?? '', 'index.html')).href;
      return [{ call: 'velmor-browser_open', input: { url, presentation: 'automation' } }];
    },
    ({ results }) => [{ call: 'velmor-browser_snapshot', input: { pageHandle: /pg_\w+/.exec(String(results))?.[0] } }],
    '问题：a\n根因：b\n解决方案：c\n验证结果：d\n可复用能力：无',
  );
  expect((await request('digitalEmployee:startWorkItem', created)).msg).toBe('success');
  await reaches(created.id, 'COMPLETED');
  expect(model.calls.slice(1).flatMap(({ results }) => results)).toEqual([
    expect.stringContaining('"agentControlled":true'),
    expect.stringContaining('heading "The page of the project"'),
  ]);
});
