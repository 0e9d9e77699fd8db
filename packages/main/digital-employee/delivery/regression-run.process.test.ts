/*
 * Runs regressions with real git repositories, shells and processes, and checks both their results
 * and what they leave behind. The first tests go through the whole local run: fetching the target
 * branch, adding a worktree, checking out submodules, running the command and cleaning up. The
 * later ones call the command runner and the folder check directly. Commands write process ids to
 * files, by which the tests see whether a process is still alive.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { until } from '@velmor/shared/testing/until';
import { build } from 'rolldown';
import { expect, onTestFinished, test, vi } from 'vitest';
import { listProcesses } from '../../agent-server/process/process-queries.ts';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import type { RegressionConfig } from '../context/regression-config.ts';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { resolveRegressionDirectory, runLocalRegression, runRegressionCommand } from './regression-run.ts';

const NOBODY = 65534;

test('a regression runs on the target branch as it is hosted, and leaves nothing behind', async () => {
  const { folder, git, commit } = repositoryWithOrigin('gitlab.test');
  const merged = commit('merged.txt');
  git('push', '--quiet');
  // The checkout goes back behind the pushed commit and loses its remote-tracking branch, so
  // merged.txt can only come from a fresh fetch.
  git('reset', '--quiet', '--hard', 'HEAD~1');
  git('branch', '--delete', '--remotes', 'origin/main');
  const item = { id: 'item', workspacePathSnapshot: folder, targetBranch: 'main' } as WorkItem;

  const log = { warn: vi.fn() };
  const run = (config: RegressionConfig) => runLocalRegression(item, config, log);
  const passing = { command: 'cat merged.txt; echo $CI', cwd: '.' };
  expect(await run(passing)).toMatchObject({
    status: 'passed',
    output: expect.stringMatching(/^merged.txt/),
    exitCode: 0,
    verifiedCommit: merged,
  });
  // What a command writes to stderr is part of the output, and its exit code is passed on.
  expect(await run({ command: 'echo no >&2; exit 3', cwd: '.' })).toMatchObject({
    status: 'failed',
    output: 'no\n',
    exitCode: 3,
  });
  // The folder is looked for in the worktree. Its absence rejects the run instead of giving a
  // failed result.
  await expect(run({ ...passing, cwd: 'missing' })).rejects.toThrow('目标分支缺少回归目录：missing');

  // What a host leaves that was killed while git added the worktree.
  const folders = () => readdirSync(join(folder, '.velmor/verification')).filter((name) => !name.startsWith('.'));
  expect(folders()).toEqual([]);
  // This hook makes each checkout report a failure, yet the regression must pass. It stays in
  // place for the rest of the test.
  const hook = join(folder, '.git/hooks/post-checkout');
  writeFileSync(hook, '#!/bin/sh\nexit 1', { mode: 0o755 });
  expect(await run(passing)).toMatchObject({ status: 'passed' });
  expect(folders()).toEqual([]);
  // The folder's name is derived from the item and its execution, so this run shows which folder
  // the next one will want.
  const interrupted = run({ command: 'pwd; sleep 1', cwd: '.' });
  const worktree = join(folder, '.velmor/verification', await until('the worktree', () => folders()[0]));
  await interrupted;
  mkdirSync(worktree);
  // Git's own record of the worktree: gitdir ties it to the folder, and the file "locked" makes
  // git refuse to remove it with a single "--force".
  const entry = join(folder, '.git/worktrees/interrupted');
  mkdirSync(entry, { recursive: true });
  writeFileSync(join(entry, 'gitdir'), `${worktree}/.git\n`);
  writeFileSync(join(entry, 'locked'), 'initializing');
  writeFileSync(join(entry, 'HEAD'), `${merged}\n`);
  writeFileSync(join(entry, 'commondir'), '../..\n');
  expect(await run(passing)).toMatchObject({ status: 'passed' });
  expect(folders()).toEqual([]);
  // The temporary ref is gone too, and the user's checkout is still on its branch.
  expect(git('for-each-ref', 'refs/velmor')).toBe('');
  expect(git('branch', '--show-current')).toBe('main');
  expect(log.warn).not.toHaveBeenCalled();
});

test('a regression has the submodules that the project uses', async () => {
  const library = repositoryWithOrigin('library.test');
  const { folder, git } = repositoryWithOrigin('gitlab.test');
  // Git refuses to clone submodules from local paths by default; this list of protocols allows it.
  vi.stubEnv('GIT_ALLOW_PROTOCOL', 'file:ssh');
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const name of ['used', 'unused']) git('submodule', '--quiet', 'add', library.bare, name);
  git('commit', '--quiet', '--message', 'Use the library');
  git('push', '--quiet');
  // Takes the submodule out of the repository's settings. An update without "--init" then skips
  // it, so its folder is listed as empty.
  git('submodule', '--quiet', 'deinit', 'unused');
  const item = { id: 'item', workspacePathSnapshot: folder, targetBranch: 'main' } as WorkItem;
  const run = (command: string) => runLocalRegression(item, { command, cwd: '.' }, { warn: vi.fn() });
  expect(await run('ls used unused')).toMatchObject({ status: 'passed', output: 'unused:\n\nused:\nREADME.md\n' });

  // The submodule can no longer be cloned. That alone does not fail a command; the reason is only
  // put before the output of one that fails.
  renameSync(library.bare, `${library.bare}-away`);
  expect(await run('true')).toMatchObject({ status: 'passed' });
  // The flag "s" lets the dot match line breaks, since the command's own error is on a later line.
  expect(await run('cat used/README.md')).toMatchObject({
    output: expect.stringMatching(/^子模块检出失败：.*README/s),
  });
  expect(git('worktree', 'list').split('\n')).toHaveLength(1);
});

test('an npm package that is made during a regression does not contain its worktree', async () => {
  const { folder, commit, git } = repositoryWithOrigin('gitlab.test');
  commit('code.js');
  git('push', '--quiet');
  writeFileSync(join(folder, 'package.json'), '{ "name": "project", "version": "1.0.0" }');
  const item = { id: 'item', workspacePathSnapshot: folder, targetBranch: 'main' } as WorkItem;
  // The worktree lies in .velmor/verification/<hash>, so three levels up is the project, which is
  // packed while the worktree exists.
  const config = { command: 'cd ../../.. && npm pack --dry-run --json', cwd: '.' };
  const { output } = await runLocalRegression(item, config, { warn: vi.fn() });
  expect(output).toContain('"path": "code.js"');
  expect(output).not.toContain('.velmor');
});

test('a regression keeps its result when its folder cannot be deleted, and the next one takes another', async () => {
  const { folder, git } = repositoryWithOrigin('gitlab.test');
  const root = dirname(folder);
  const program = join(root, 'program.mjs');
  const input = fileURLToPath(new URL('./testing/two-regressions.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: program, codeSplitting: false } });
  // Root could delete everything.
  const isRoot = process.getuid?.() === 0;
  // Root ignores permission bits, so the files are given to another user, under whose id the
  // program then runs.
  if (isRoot) execFileSync('chown', ['--recursive', String(NOBODY), root]);
  const user = isRoot ? { uid: NOBODY, env: { ...process.env, HOME: root } } : {};
  // Without write permission on "out", its file cannot be deleted, and so the worktree cannot be
  // removed either.
  const command = 'mkdir out; touch out/file; chmod 500 out; echo passed';
  const output = execFileSync(process.execPath, [program, folder, command], { encoding: 'utf8', ...user });
  const result = { status: 'passed', output: 'passed\n' };
  expect(JSON.parse(output)).toMatchObject([result, result, 2]);
  execFileSync('chmod', ['--recursive', 'u+w', join(folder, '.velmor')]);
  // As root, git would refuse a repository that now belongs to another user, unless it is named as
  // safe.
  expect(git('-c', `safe.directory=${folder}`, 'for-each-ref', 'refs/velmor')).toBe('');
});

function isAlive(pidFile: string): boolean {
  // The file must have been written already; a missing one throws.
  const pid = Number(readFileSync(pidFile, 'utf8'));
  return listProcesses(hostLogger).some((each) => each.pid === pid);
}

test('a server that a command has left running is ended with it', async () => {
  const folder = testFolder();
  // "$!" is the process id of the sleep in the background, which outlives the shell unless it is
  // ended with it.
  const result = await runRegressionCommand('sleep 600 & echo $! > server; echo passed', folder);
  expect(result).toMatchObject({ status: 'passed', output: 'passed\n' });
  await until('the end of the server', () => !isAlive(join(folder, 'server')));
});

test('a command that takes too long is ended with all that it has started', async () => {
  const folder = testFolder();
  // Only these two are faked, so the time limit passes when the test says so, while processes and
  // setImmediate go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // An ignored signal stays ignored after exec, and the process id stays the same. The sleep
  // therefore survives SIGTERM under the id in the file.
  const stubborn = `sh -c 'trap "" TERM; echo $$ > stubborn; exec sleep 600'`;
  const result = runRegressionCommand(`echo $$ > shell; echo started; ${stubborn} & wait`, folder, 500);
  await until('the command', () => existsSync(join(folder, 'stubborn')));
  // What the command has printed is in the pipe by now. The first turn may have begun before the pipe was listened to.
  for (const nextTurn of [setImmediate, setImmediate]) await new Promise(nextTurn);
  // Reaches the limit of 500 ms: SIGTERM ends the shell, but not the process that ignores it.
  vi.advanceTimersByTime(500);
  await until('the end of the shell', () => !isAlive(join(folder, 'shell')));
  expect(isAlive(join(folder, 'stubborn'))).toBe(true);
  // The delay between SIGTERM and the kill, after which the stubborn process must end as well.
  vi.advanceTimersByTime(1000);
  expect(await result).toMatchObject({ status: 'failed', output: '回归执行超时（500 ms）\nstarted\n' });
  await until('the end of all', () => !isAlive(join(folder, 'stubborn')));
  // Colour codes are removed from the output, which leaves "no".
  const coloured = await runRegressionCommand('printf "\\033[31mno\\033[39m"; exit 1', folder);
  expect(coloured).toEqual({ status: 'failed', output: 'no', exitCode: 1 });
  expect(await runRegressionCommand('true', join(folder, 'missing'))).toMatchObject({
    status: 'failed',
    exitCode: null,
  });
});

test('a regression folder lies in the project', () => {
  const project = testFolder();
  const outside = testFolder();
  symlinkSync(outside, join(project, 'link'));
  // The target of this link does not exist. It must be refused all the same, as a folder made
  // there later would lie outside.
  symlinkSync(join(outside, 'later'), join(project, 'later'));
  expect(resolveRegressionDirectory(project)).toBe(project);
  // A folder that does not exist yet is accepted; whether it exists is for the caller to check.
  expect(resolveRegressionDirectory(project, 'not/there/yet')).toBe(join(project, 'not/there/yet'));
  // Covers a step upwards, an absolute path, a link, a new folder behind a link and a link without
  // a target.
  for (const folder of ['..', outside, 'link', 'link/new', 'later']) {
    expect(() => resolveRegressionDirectory(project, folder)).toThrow('回归测试工作目录不能超出工作区');
  }
});
