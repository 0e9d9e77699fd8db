/*
 * Takes work items through their whole life with a scripted model, in a repository with hosted
 * merge requests and in a plain folder. Replies are queued first, then a request starts, continues
 * or reopens the item, and `reaches` waits for the status that results. The first test also
 * compares the user's own checkout before and after, which must not change.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';
import { repositoryWithOrigin } from '../../packages/main/digital-employee/merge-requests/testing/repository-with-origin.ts';
import { hostedRequests } from '../../packages/main/digital-employee/testing/hosted-requests.ts';
import type { Script } from '../../platform/agent-server/testing/scripted-provider.ts';
import { employerOf } from './testing/employer.ts';

/**
 * The labelled lines are read into the item's detail: the text after 解决方案 is expected there as
 * `solution`.
 */
const SUMMARY = '问题：慢\n根因：无缓存\n解决方案：加缓存\n验证结果：通过\n可复用能力：[技能] 先量再改';
/**
 * One turn of the model, which writes a file and commits it with a real shell command. The summary
 * is queued after it as the closing answer.
 */
const commit = (file: string): Script => [
  {
    call: 'bash',
    input: { command: `echo fixed > ${file} && git add ${file} && git commit --quiet -m "Fix ${file}"` },
  },
];

test('a work item goes through commit, merge request, merge and regression, and can be reopened', async () => {
  const repository = repositoryWithOrigin('gitlab.test');
  const { folder, git } = repository;
  const requests = await hostedRequests(repository.bare);
  // The user has uncommitted changes in the checkout.
  git('switch', '--quiet', '--create', 'own-work');
  writeFileSync(join(folder, 'README.md'), 'edited');
  writeFileSync(join(folder, 'staged.txt'), 'staged');
  git('add', 'staged.txt');
  // Covers changed and staged files, their contents and the branch. Untracked files are left out
  // of the status, so `fix.txt` is looked for separately at the end.
  const checkout = () => [
    git('status', '--porcelain', '--untracked-files=no'),
    git('diff'),
    git('diff', '--cached'),
    git('branch', '--show-current'),
  ];
  const before = checkout();

  const { model, create, request, reaches, item } = await employerOf(folder, { environment: requests.env });
  // Passes when the work has reached the place where the command runs: the shell strips the
  // newline that `echo` wrote, so the contents equal "fixed".
  const created = await create({ detail: { regressionCommand: 'test "$(cat fix.txt)" = fixed' } });
  expect((await item(created.id)).status).toBe('NEW');

  model.reply(commit('fix.txt'), SUMMARY);
  expect((await request('digitalEmployee:startWorkItem', created)).msg).toBe('success');
  const inReview = await reaches(created.id, 'REVIEW_REQUIRED');
  expect(inReview).toMatchObject({ mrStatus: 'open', targetBranch: 'main', detail: { solution: '加缓存' } });
  // Read from the hosted side, which shows that the commit has been pushed.
  expect(requests.git('show', `${inReview.latestCommitSha}:fix.txt`)).toBe('fixed');

  // The merge is the only step taken here. The item must notice it, run the regression command and
  // complete on its own.
  for (const open of await requests.open()) await requests.merge(open);
  expect(await reaches(created.id, 'COMPLETED')).toMatchObject({
    error: null,
    detail: { regressionResult: { status: 'passed' }, delivery: { status: 'COMPLETED' } },
  });
  const events = (await request('digitalEmployee:listEvents', { workItemId: created.id })).data?.items ?? [];
  // Keeps the target of each status change and drops other events, since `flatMap` removes empty
  // arrays. The order is compared as well, and NEW is absent because no change leads to it.
  expect(events.flatMap(({ eventType, toStatus }) => (eventType === 'status.changed' ? toStatus : []))).toEqual([
    'RUNNING',
    'SETTLING',
    'MR_PENDING',
    'REVIEW_REQUIRED',
    'VERIFYING',
    'COMPLETED',
  ]);

  // A different file, because `fix.txt` is already merged with the same text. On a branch that has
  // it, git would find nothing to commit and the command would fail.
  model.reply(commit('second.txt'), SUMMARY);
  const branches = { sourceBranch: 'main', targetBranch: 'main', branchMode: 'new' } as const;
  const reopened = await request('digitalEmployee:reopenWorkItem', { ...created, reason: '还是慢', ...branches });
  expect(reopened.msg).toBe('success');
  const second = await reaches(created.id, 'REVIEW_REQUIRED');
  expect(second).toMatchObject({ executionNumber: 2, reopenReason: '还是慢' });
  expect([second.mrUrl, second.rootSessionId]).not.toEqual([inReview.mrUrl, inReview.rootSessionId]);
  expect(model.calls.at(-1)?.prompts.at(-1)).toContain('重新开启原因：还是慢。');

  // Two executions have committed by now, and the user's branch, edits and index are still as they
  // were.
  expect(checkout()).toEqual(before);
  expect(existsSync(join(folder, 'fix.txt'))).toBe(false);
});

test('outside git, a failed work item is continued in its session and ends with a report', async () => {
  const folder = testFolder();
  const { model, create, request, reaches } = await employerOf(folder);
  const created = await create();
  // The provider refuses the first request, and its message must come through as the reason for
  // which the item is blocked.
  model.reply({ status: 400, body: { error: { message: 'No such luck' } } });
  expect((await request('digitalEmployee:startWorkItem', created)).msg).toBe('success');
  const blocked = await reaches(created.id, 'BLOCKED');
  expect(blocked.error).toContain('No such luck');

  model.reply([{ call: 'bash', input: { command: 'echo notes > notes.md' } }], SUMMARY);
  // `reaches` throws on a blocked item, so the wait below relies on the item having left BLOCKED
  // when this request is answered.
  expect((await request('digitalEmployee:continueWorkItem', created)).msg).toBe('success');
  expect(await reaches(created.id, 'COMPLETED')).toMatchObject({
    rootSessionId: blocked.rootSessionId,
    executionWorkspaceId: folder,
    worktreePath: null,
    detail: { resultType: 'report', executionMode: 'workspace' },
  });
  // Without git there is no worktree, so the file lands in the user's folder itself.
  expect(readFileSync(join(folder, 'notes.md'), 'utf8')).toBe('notes\n');
});
