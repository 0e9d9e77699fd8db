import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, join } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { currentDefaultBranch, isCommitOnHead, listGitBranches } from './branches.ts';
import { createWorkItemWorktree, readWorktreeStatus } from './git-worktrees.ts';
import { isGitRepositoryRoot } from './repository-root.ts';
import { assertWorktreeBinding, expectedWorktreeBinding } from './worktree-binding.ts';

const IDENTITY = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com'];

function git(folder: string, ...args: string[]): string {
  return execFileSync('git', ['-C', folder, ...IDENTITY, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim();
}

function commit(repo: string, file: string): string {
  writeFileSync(join(repo, file), file);
  git(repo, 'add', file);
  git(repo, 'commit', '--quiet', '-m', file);
  return git(repo, 'rev-parse', 'HEAD');
}

function repository(): string {
  const repo = testFolder();
  git(repo, 'init', '--quiet', '-b', 'main');
  commit(repo, 'first');
  return repo;
}

/** A clone whose origin also has the branch "release", which is checked out nowhere. */
function cloned(): string {
  const origin = repository();
  git(origin, 'branch', 'release');
  const repo = join(testFolder(), 'clone');
  git(origin, 'clone', '--quiet', origin, repo);
  return repo;
}

test('a run leaves the checkout of the user as it was', async () => {
  const repo = repository();
  git(repo, 'switch', '--quiet', '-c', 'own');
  writeFileSync(join(repo, 'first'), 'edited');
  writeFileSync(join(repo, 'staged'), 'staged');
  git(repo, 'add', 'staged');
  mkdirSync(join(repo, '.velmor'));
  writeFileSync(join(repo, '.velmor/digital-employee.json'), '{}');
  const state = () => [git(repo, 'status', '--porcelain', '-uall'), git(repo, 'branch', '--show-current')];
  const before = state();

  const key = '$(touch pwned); "--help" `id`';
  const { path, branch } = await createWorkItemWorktree(repo, 'a1', key, { sourceBranch: 'main' });
  expect([path, branch]).toEqual([join(repo, '.velmor/worktrees/a1'), 'velmor/a1-touch-pwned---help-id']);
  const head = commit(path, 'by the agent');
  expect(state()).toEqual(before);
  expect(await readWorktreeStatus(path)).toEqual({ clean: true, branch, commit: head, topLevel: path });
  expect([await isCommitOnHead(path, head), await isCommitOnHead(repo, head)]).toEqual([true, false]);

  await createWorkItemWorktree(repo, 'a1', key, { sourceBranch: 'main' });
  await createWorkItemWorktree(repo, 'a1', '。。', { sourceBranch: 'main', executionNumber: 2 });
  expect((await readWorktreeStatus(join(repo, '.velmor/worktrees/a1-2'))).branch).toBe('velmor/a1-item-2');
  const excluded = readFileSync(join(repo, '.git/info/exclude'), 'utf8');
  expect(excluded.match(/velmor\/worktrees/g)).toHaveLength(1);
});

test('ESLint looks for no configuration above the worktrees, where the project has the same plugins', async () => {
  const repo = repository();
  const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect(JSON.parse(readFileSync(join(path, '../.eslintrc.json'), 'utf8'))).toEqual({ root: true });
  expect(git(repo, 'status', '--porcelain')).toBe('');
});

test('the npm package of a project does not contain the work of its employees', async () => {
  const repo = repository();
  writeFileSync(join(repo, 'package.json'), '{ "name": "project", "version": "1.0.0" }');
  await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const report = execFileSync('npm', ['pack', '--dry-run', '--json'], { cwd: repo, encoding: 'utf8', stdio: 'pipe' });
  expect(report.match(/"path": ".*"/g)).toEqual(['"path": "first"', '"path": "package.json"']);
});

test('a worktree that was deleted by hand comes back on its branch, and those of the user stay known', async () => {
  const repo = repository();
  const elsewhere = join(testFolder(), 'usb');
  git(repo, 'worktree', 'add', '--quiet', elsewhere);
  renameSync(elsewhere, `${elsewhere}-away`);
  const first = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const head = commit(first.path, 'work');

  rmSync(first.path, { recursive: true });
  expect(await createWorkItemWorktree(repo, 'a1', 'BUG-1', { sourceBranch: 'gone' })).toEqual({
    path: first.path,
    branch: first.branch,
    sourceBranch: 'gone',
  });
  expect(git(first.path, 'rev-parse', 'HEAD')).toBe(head);

  rmSync(first.path, { recursive: true });
  mkdirSync(first.path);
  const moved = await createWorkItemWorktree(repo, 'a1', 'BUG-1', { executionNumber: 2, branchName: first.branch });
  expect(moved).toMatchObject({ path: `${first.path}-2`, branch: first.branch });
  renameSync(`${elsewhere}-away`, elsewhere);
  expect((await readWorktreeStatus(elsewhere)).clean).toBe(true);
});

test('after the project was cloned anew, a pushed branch goes on where it was', async () => {
  const first = cloned();
  const { path, branch } = await createWorkItemWorktree(first, 'a1', 'A');
  const pushed = commit(path, 'by the agent');
  git(path, 'push', '--quiet', 'origin', branch);
  const second = join(testFolder(), 'clone');
  git(first, 'clone', '--quiet', git(first, 'remote', 'get-url', 'origin'), second);
  expect(await readWorktreeStatus((await createWorkItemWorktree(second, 'a1', 'A')).path)).toMatchObject({
    branch,
    commit: pushed,
  });
});

test('a worktree whose creation was cut off is created again', async () => {
  const repo = repository();
  const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const cutOff = () => {
    rmSync(join(path, 'first'));
    rmSync(join(repo, '.git/worktrees/a1/index'));
    // Git removes its lock when it is done. The reason is in the user's language.
    writeFileSync(join(repo, '.git/worktrees/a1/locked'), '初始化');
  };
  cutOff();
  await createWorkItemWorktree(repo, 'a2', 'BUG-2');
  expect(existsSync(join(path, 'first'))).toBe(false);
  await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect((await readWorktreeStatus(path)).clean).toBe(true);

  cutOff();
  rmSync(join(repo, '.git/worktrees/a1/commondir'));
  await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect((await readWorktreeStatus(path)).clean).toBe(true);

  cutOff();
  rmSync(path, { recursive: true });
  mkdirSync(path);
  await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect((await readWorktreeStatus(path)).clean).toBe(true);
});

test('a hook that fails stops no start, and a checkout that fails leaves nothing behind', async () => {
  const repo = repository();
  const hook = join(repo, '.git/hooks/post-checkout');
  writeFileSync(hook, '#!/bin/sh\nexit 1', { mode: 0o755 });
  const { path, branch } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect(await readWorktreeStatus(path)).toMatchObject({ clean: true, branch });
  rmSync(path, { recursive: true });
  await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  expect(await readWorktreeStatus(path)).toMatchObject({ clean: true, branch });

  git(repo, 'config', 'filter.lfs.clean', 'cat');
  git(repo, 'config', 'filter.lfs.smudge', 'missing-program');
  git(repo, 'config', 'filter.lfs.required', 'true');
  writeFileSync(join(repo, '.gitattributes'), '* filter=lfs');
  git(repo, 'add', '.gitattributes');
  git(repo, 'commit', '--quiet', '-m', 'Use a filter');
  await expect(createWorkItemWorktree(repo, 'a2', 'BUG-2')).rejects.toThrow('smudge filter lfs failed');
  git(repo, 'config', 'filter.lfs.smudge', 'cat');
  const head = commit(repo, 'second');
  const second = await createWorkItemWorktree(repo, 'a2', 'BUG-2');
  expect(await readWorktreeStatus(second.path)).toMatchObject({ clean: true, commit: head });
});

test('a start keeps the work of a task when git cannot say whether its branch is there', async () => {
  const repo = repository();
  const { path, branch } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const work = commit(path, 'by the agent');
  rmSync(path, { recursive: true });
  // As the system ends programs when it runs out of memory.
  const programs = testFolder();
  const killed = `#!/bin/sh\ncase "$*" in *show-ref*) kill -9 $$ ;; esac\nPATH='${process.env.PATH}' exec git "$@"`;
  writeFileSync(join(programs, 'git'), killed, { mode: 0o755 });
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  await expect(createWorkItemWorktree(repo, 'a1', 'BUG-1')).rejects.toThrow();
  expect(git(repo, 'rev-parse', branch)).toBe(work);
});

test('only what somebody has changed makes a worktree unclean', async () => {
  const repo = repository();
  writeFileSync(join(repo, 'old.cs'), 'a\r\nb\r\n');
  writeFileSync(join(repo, 'old.bin'), 'not in LFS');
  git(repo, 'add', 'old.cs', 'old.bin');
  writeFileSync(join(repo, '.gitattributes'), '*.cs text\n*.bin filter=pointer');
  commit(repo, 'second');
  git(repo, 'add', '.gitattributes');
  git(repo, 'commit', '--quiet', '-m', 'Add rules for files');
  git(repo, 'config', 'filter.pointer.clean', 'sha256sum');
  git(repo, 'config', 'filter.pointer.smudge', 'cat');

  const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const files = ['old.cs', 'old.bin', 'first'].map((name) => join(path, name));
  // Git looks into a file only when its time has changed.
  for (const file of files) utimesSync(file, 1, 1);
  expect(git(path, 'status', '--porcelain').split('\n')).toHaveLength(2);
  const isClean = async () => (await readWorktreeStatus(path)).clean;
  expect(await isClean()).toBe(true);
  for (const file of files) {
    const before = readFileSync(file);
    appendFileSync(file, 'more\r\n');
    expect(await isClean()).toBe(false);
    rmSync(file);
    expect(await isClean()).toBe(false);
    writeFileSync(file, before);
    expect(await isClean()).toBe(true);
  }
  git(path, 'add', 'old.cs');
  expect(await isClean()).toBe(false);
});

test('unfinished work in a submodule counts, although the project tells git to ignore it', async () => {
  const repo = repository();
  const library = repository();
  git(repo, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'library');
  git(repo, 'config', '--file', '.gitmodules', 'submodule.library.ignore', 'all');
  git(repo, 'config', 'diff.ignoreSubmodules', 'all');
  git(repo, 'add', '--all', '--force');
  git(repo, 'commit', '--quiet', '-m', 'Add the library');
  const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  git(path, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init');
  expect((await readWorktreeStatus(path)).clean).toBe(true);
  writeFileSync(join(path, 'library/first'), 'edited');
  expect((await readWorktreeStatus(path)).clean).toBe(false);
});

test('a submodule that git has linked to an empty repository does not stop the work', async () => {
  const repo = repository();
  const library = repository();
  const submodule = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet'];
  git(repo, ...submodule, 'add', library, 'libraries/first');
  git(repo, 'commit', '--quiet', '-m', 'Add the library');
  const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
  const reset = () => git(path, '-c', 'submodule.recurse=true', 'reset', '--hard');
  expect(reset).toThrow('not a git repository');
  expect((await readWorktreeStatus(path)).clean).toBe(true);
  git(path, ...submodule, 'update', '--init');
  expect(existsSync(join(path, 'libraries/first/first'))).toBe(true);
});

test('items that start at the same time do not disturb each other', async () => {
  const repo = repository();
  const start = () => Promise.all(['a1', 'a2', 'a3'].map((id) => createWorkItemWorktree(repo, id, 'BUG-1')));
  for (const { path } of await start()) rmSync(path, { recursive: true });
  for (const { path, branch } of await start()) {
    expect(await readWorktreeStatus(path)).toMatchObject({ clean: true, branch });
  }
});

describe('a source branch', () => {
  test('may exist only on the origin, which the new branch does not follow', async () => {
    const repo = cloned();
    const { path, sourceBranch } = await createWorkItemWorktree(repo, 'a1', 'BUG-1', { sourceBranch: ' release ' });
    expect(sourceBranch).toBe('release');
    expect(git(path, 'rev-parse', 'HEAD')).toBe(git(repo, 'rev-parse', 'origin/release'));
    expect(() => git(path, 'rev-parse', '@{upstream}')).toThrow('no upstream');
  });

  test('is not confused with a tag of its name, and is the default branch when none is given', async () => {
    const repo = cloned();
    git(repo, 'tag', 'main');
    const head = commit(repo, 'second');
    const { path, sourceBranch } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
    expect([sourceBranch, git(path, 'rev-parse', 'HEAD')]).toEqual(['main', head]);
  });

  test('is taken as origin has it now, unless the user has own commits on it', async () => {
    const repo = cloned();
    const origin = git(repo, 'remote', 'get-url', 'origin');
    git(repo, 'config', 'remote.origin.fetch', '+refs/heads/release:refs/remotes/origin/release');
    const local = git(repo, 'rev-parse', 'main');
    const start = async (id: string) => {
      const { path } = await createWorkItemWorktree(repo, id, 'BUG-1', { sourceBranch: 'main' });
      return git(path, 'rev-parse', 'HEAD');
    };
    const merged = commit(origin, 'merged');
    expect(await start('a1')).toBe(merged);
    renameSync(origin, `${origin}-away`);
    expect(await start('a2')).toBe(merged);
    expect(git(repo, 'rev-parse', 'main')).toBe(local);
    expect(existsSync(join(repo, '.git/FETCH_HEAD'))).toBe(false);
    const own = commit(repo, 'own');
    expect(await start('a3')).toBe(own);
    renameSync(`${origin}-away`, origin);
  });

  test('is taken without what the user commits while origin is being asked', async () => {
    const repo = cloned();
    const before = git(repo, 'rev-parse', 'main');
    const slow = join(testFolder(), 'upload-pack.sh');
    const commitNow = `git -C '${repo}' ${IDENTITY.join(' ')} commit --quiet --allow-empty -m private`;
    const script = `#!/bin/sh\n(unset $(git rev-parse --local-env-vars); ${commitNow})\nexec git-upload-pack "$@"\n`;
    writeFileSync(slow, script, { mode: 0o755 });
    git(repo, 'config', 'remote.origin.uploadpack', `'${slow}'`);
    const { path } = await createWorkItemWorktree(repo, 'a1', 'BUG-1', { sourceBranch: 'main' });
    expect(git(repo, 'rev-parse', 'main^')).toBe(before);
    expect(git(path, 'rev-parse', 'HEAD')).toBe(before);
  });

  test('is never the checked-out one by default when there is an origin', async () => {
    const repo = cloned();
    const origin = git(repo, 'remote', 'get-url', 'origin');
    git(repo, 'remote', 'set-head', 'origin', '--delete');
    git(repo, 'switch', '--quiet', '-c', 'private');
    const secret = commit(repo, 'secret');
    const defaultBranch = async () => (await listGitBranches(repo)).defaultBranch;
    git(origin, 'switch', '--quiet', 'release');
    expect(await defaultBranch()).toBe('release');
    git(repo, 'checkout', '--quiet', '--detach');
    expect(await defaultBranch()).toBe('release');
    const { path, sourceBranch } = await createWorkItemWorktree(repo, 'a1', 'BUG-1');
    expect([sourceBranch, await isCommitOnHead(path, secret)]).toEqual(['release', false]);

    git(repo, 'remote', 'set-url', 'origin', `${origin}-away`);
    expect(await defaultBranch()).toBe('main');
    git(repo, 'branch', '--delete', '--remotes', 'origin/main');
    expect(await defaultBranch()).toBe('');
    await expect(createWorkItemWorktree(repo, 'a2', 'BUG-1')).rejects.toThrow('请先将主分支推送到 origin');
  });

  test.each([
    ['none', '检出源分支不存在：none'],
    ['--force', 'not a valid branch name'],
    ['a..b', 'not a valid branch name'],
  ])('%j is refused, and leaves no branch behind', async (sourceBranch, message) => {
    const repo = repository();
    await expect(createWorkItemWorktree(repo, 'a1', 'BUG-1', { sourceBranch })).rejects.toThrow(message);
    await expect(createWorkItemWorktree(repo, 'a1', 'a..b')).rejects.toThrow('not a valid branch name');
    expect(git(repo, 'for-each-ref', '--format=%(refname)')).toBe('refs/heads/main');
  });
});

test('new work follows a default branch that was renamed on the service', async () => {
  const repo = cloned();
  const origin = git(repo, 'remote', 'get-url', 'origin');
  expect(await currentDefaultBranch(repo)).toBe('main');
  git(origin, 'branch', '--move', 'main', 'trunk');
  expect(await currentDefaultBranch(repo)).toBe('trunk');
  git(repo, 'remote', 'set-url', 'origin', `${origin}-away`);
  expect(await currentDefaultBranch(repo)).toBe('main');
});

test('lists the branches of the repository and of its origin by their plain names', async () => {
  const repo = cloned();
  git(repo, 'branch', 'topic/ä');
  git(repo, 'tag', 'topic/ä');
  expect(await listGitBranches(repo)).toEqual({ defaultBranch: 'main', branches: ['main', 'release', 'topic/ä'] });
  git(repo, 'remote', 'remove', 'origin');
  git(repo, 'switch', '--quiet', 'topic/ä');
  expect(await listGitBranches(repo)).toEqual({ defaultBranch: 'topic/ä', branches: ['main', 'topic/ä'] });
  const empty = testFolder();
  git(empty, 'init', '--quiet', '-b', 'new');
  expect(await listGitBranches(empty)).toEqual({ defaultBranch: 'new', branches: ['new'] });
  await expect(createWorkItemWorktree(empty, 'a1', 'BUG-1')).rejects.toThrow('仓库还没有提交');
});

test('only the top level of a repository counts as one', async () => {
  const repo = repository();
  const linked = join(testFolder(), 'link');
  symlinkSync(repo, linked);
  mkdirSync(join(repo, 'inner'));
  expect([repo, linked].map(isGitRepositoryRoot)).toEqual([true, true]);
  const others = [join(repo, 'inner'), join(repo, '.git'), join(repo, 'none'), testFolder(), '', ' ', null];
  expect(others.map(isGitRepositoryRoot)).toEqual(others.map(() => false));
  await expect(listGitBranches(join(repo, 'inner'))).rejects.toThrow('workspacePathSnapshot 必须是 Git 仓库根目录');
  await expect(createWorkItemWorktree(join(repo, 'inner'), 'a1', 'B')).rejects.toThrow('必须是 Git 仓库根目录');
});

test('git is not asked again and again whether a folder is a repository', () => {
  const repo = repository();
  expect(isGitRepositoryRoot(repo)).toBe(true);
  vi.stubEnv('PATH', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(isGitRepositoryRoot(repo)).toBe(true);
  rmSync(join(repo, '.git'), { recursive: true });
  expect(isGitRepositoryRoot(repo)).toBe(false);
});

describe('the binding of an item', () => {
  function boundItem(changes: Partial<WorkItem> = {}) {
    const folder = testFolder(['repo/.velmor/worktrees/a1-3/file']);
    symlinkSync(join(folder, 'repo'), join(folder, 'link'));
    const worktreePath = join(folder, 'link/.velmor/worktrees/a1-3');
    const item = {
      id: 'a1',
      sourceKey: 'BUG-1',
      executionNumber: 3,
      workspacePathSnapshot: join(folder, 'repo'),
      worktreePath,
      branchName: 'velmor/a1-BUG-1-3',
      detail: {},
      ...changes,
    };
    return { item: item as WorkItem, worktreePath };
  }

  test('follows links, and keeps the stored place of a reused branch', () => {
    const { item, worktreePath } = boundItem();
    expect(existsSync(worktreePath)).toBe(true);
    assertWorktreeBinding(item);
    assertWorktreeBinding(item, realpathSync(worktreePath), item.branchName);
    const reused = boundItem({ detail: { executionBranchMode: 'reuse' }, worktreePath: '/a', branchName: 'velmor/a1' });
    expect(expectedWorktreeBinding(reused.item)).toEqual({ worktreePath: '/a', branchName: 'velmor/a1' });
    assertWorktreeBinding(reused.item);
  });

  test.each<[Partial<WorkItem>, string | undefined, string | undefined, string]>([
    [{ worktreePath: null }, undefined, undefined, 'WorkItem Worktree 绑定异常: expected=.*a1-3, actual=\\(empty\\)'],
    [{ branchName: 'main' }, '/', 'main', 'WorkItem Branch 绑定异常: expected=velmor/a1-BUG-1-3, actual=main'],
    [{}, '/', 'main', 'Session 执行目录越界: expected=.*a1-3, actual=/$'],
    [{}, undefined, 'main', 'Session 执行分支越界: expected=velmor/a1-BUG-1-3, actual=main'],
    [{ workspacePathSnapshot: null }, undefined, undefined, 'WorkItem 缺少 workspacePathSnapshot'],
  ])('is refused with %j in %s on %s', (changes, folder, branch, message) => {
    expect(() => assertWorktreeBinding(boundItem(changes).item, folder, branch)).toThrow(new RegExp(message));
  });
});
