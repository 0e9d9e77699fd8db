import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runGit } from './run-git.ts';

const LIST_LIMITS = { maxOutputBytes: 64 * 1024 * 1024 };
const LINK = '160000';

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
 * The folders that became repositories since a commit without being submodules, as after "git init" or "git clone" there. A
 * commit has only a link to them, and none of their files.
 */
export async function findNewLinks(repository: string, baseCommit: string): Promise<string[]> {
  const changes = ['diff', '--raw', '-z', '--no-renames', '--diff-filter=AT', baseCommit, 'HEAD'];
  const fields = (await runGit(repository, changes, LIST_LIMITS)).split('\0');
  const links = fields.filter((_, index) => fields[index - 1]?.split(' ')[1] === LINK);
  if (links.length === 0) return [];
  const paths = ['config', '--file', '.gitmodules', '-z', '--get-regexp', '^submodule\\..*\\.path$'];
  // It fails without such a file.
  const submodules = (await runGit(repository, paths).catch(() => '')).split('\0');
  return links.filter((link) => !submodules.some((entry) => entry.endsWith(`\n${link}`)));
}
