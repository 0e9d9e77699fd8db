import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runGit } from './run-git.ts';

const LIST_LIMITS = { maxOutputBytes: 64 * 1024 * 1024 };
const LINK = '160000';
const FETCH_LIMIT_MS = 600_000;
/** A shallow clone knows only the last commit of one branch. The depth is git's own value for all commits. */
const FETCH_ALL = ['fetch', '--quiet', '--depth=2147483647', 'origin', '+refs/heads/*:refs/remotes/origin/*'];

/** The folders of all repositories that are checked out inside this one, whether they are submodules or not. */
export async function findInnerRepositories(repository: string): Promise<string[]> {
  const entries = (await runGit(repository, ['ls-files', '--stage', '-z'], LIST_LIMITS)).split('\0');
  const inner: string[] = [];
  for (const entry of entries) {
    if (!entry.startsWith(LINK)) continue;
    const folder = join(repository, entry.slice(entry.indexOf('\t') + 1));
    if (existsSync(join(folder, '.git'))) inner.push(folder, ...(await findInnerRepositories(folder)));
  }
  return inner;
}

/**
 * Whether a repository has commits that neither its remote nor a tag has. The user may have pushed them from another clone.
 * @param revision A commit, or "--all" for those of all branches
 */
export async function hasOwnCommits(repository: string, revision: string): Promise<boolean> {
  const find = ['log', '--max-count=1', '--format=%H', revision, '--not', '--remotes', '--tags'];
  const findsOne = async () => (await runGit(repository, find)) !== '';
  if (!(await findsOne())) return false;
  await runGit(repository, FETCH_ALL, { timeoutMs: FETCH_LIMIT_MS, isSilent: true }).catch(() => '');
  return findsOne();
}

/** A folder of which a commit has only a link to a commit of another repository, and none of the files. */
export interface RepositoryLink {
  path: string;
  commit: string;
  isNew: boolean;
  /** Otherwise nobody else can get its files, as after "git init" or "git clone" there. */
  isSubmodule: boolean;
}

/** The links that were added or changed since a commit. */
export async function findChangedLinks(repository: string, baseCommit: string): Promise<RepositoryLink[]> {
  const options = ['--raw', '-z', '--no-abbrev', '--no-renames', '--ignore-submodules=none', '--diff-filter=AMT'];
  const fields = (await runGit(repository, ['diff', ...options, baseCommit, 'HEAD'], LIST_LIMITS)).split('\0');
  const links = fields.flatMap((path, index) => {
    const [oldMode, mode, , commit = ''] = fields[index - 1]?.split(' ') ?? [];
    return mode === LINK ? { path, commit, isNew: oldMode !== `:${LINK}` } : [];
  });
  if (links.length === 0) return [];
  const paths = ['config', '--file', '.gitmodules', '-z', '--get-regexp', '^submodule\\..*\\.path$'];
  // It fails without such a file.
  const submodules = (await runGit(repository, paths).catch(() => '')).split('\0');
  return links.map((link) => ({ ...link, isSubmodule: submodules.some((entry) => entry.endsWith(`\n${link.path}`)) }));
}
