import { existsSync, lstatSync, readdirSync, readFileSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';
import { isEmpty } from './worktree-checkout.ts';

const LINK = '160000';
const FETCH_LIMIT_MS = 600_000;
/** A shallow clone knows only the last commit of one branch. The depth is git's own value for all commits. */
const FETCH_ALL = ['fetch', '--quiet', '--depth=2147483647', 'origin', '+refs/heads/*:refs/remotes/origin/*'];

/** The folders of all repositories that are checked out inside this one, whether they are submodules or not. */
export async function findInnerRepositories(repository: string): Promise<string[]> {
  const inner: string[] = [];
  for (const folder of await findLinkedFolders(repository)) {
    if (!emptyRepositoryOf(folder)) inner.push(folder, ...(await findInnerRepositories(folder)));
  }
  return inner;
}

/**
 * With git's setting "submodule.recurse", commands such as "git reset --hard" link a submodule that is not checked out in a
 * worktree to a repository without any content. Git then refuses to read the worktree, and to check out the submodule.
 * Removes such repositories with their links, and returns whether there were any.
 */
export async function removeEmptyRepositories(repository: string): Promise<boolean> {
  let isRemoved = false;
  for (const folder of await findLinkedFolders(repository)) {
    const empty = emptyRepositoryOf(folder);
    if (!empty) continue;
    rmSync(join(folder, '.git'));
    rmSync(empty, { recursive: true });
    // As long as their folder "modules" is there, git removes the worktree only by force.
    for (let parent = dirname(empty); isEmpty(parent); parent = dirname(parent)) rmdirSync(parent);
    isRemoved = true;
  }
  return isRemoved;
}

/** Those for which the index has a link to a commit of another repository, and that are linked to a repository now. */
async function findLinkedFolders(repository: string): Promise<string[]> {
  const entries = (await runGit(repository, ['ls-files', '--stage', '-z'], WHOLE_REPOSITORY)).split('\0');
  const links = entries.filter((entry) => entry.startsWith(LINK));
  const folders = links.map((entry) => join(repository, entry.slice(entry.indexOf('\t') + 1)));
  return folders.filter((folder) => existsSync(join(folder, '.git')));
}

/** The repository to which the folder's file ".git" leads, if it has only its settings. */
function emptyRepositoryOf(folder: string): string | undefined {
  const file = join(folder, '.git');
  const [, link] = (lstatSync(file).isFile() && /^gitdir: (.*)$/m.exec(readFileSync(file, 'utf8'))) || [];
  const repository = link && resolve(folder, link);
  const hasOnlySettings = repository && existsSync(repository) && readdirSync(repository).join() === 'config';
  return hasOnlySettings ? repository : undefined;
}

/** Whether a repository has commits that neither its remote nor a tag has. The user may have pushed them from another clone. */
export async function hasOwnCommits(repository: string): Promise<boolean> {
  const find = ['log', '--max-count=1', '--format=%H', '--all', '--not', '--remotes', '--tags'];
  const findsOne = async () => (await runGit(repository, find)) !== '';
  if (!(await findsOne())) return false;
  await runGit(repository, FETCH_ALL, { timeoutMs: FETCH_LIMIT_MS, isSilent: true }).catch(() => '');
  return findsOne();
}
