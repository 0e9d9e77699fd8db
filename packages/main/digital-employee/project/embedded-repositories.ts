import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runGit } from './run-git.ts';

const LIST_LIMIT_BYTES = 64 * 1024 * 1024;
const LINK = '160000 ';

/**
 * The folders of a worktree that are repositories of their own without being submodules, as after "git init" or "git clone"
 * there. A commit has only a link to them, and none of their files.
 */
export async function findEmbeddedRepositories(worktree: string): Promise<string[]> {
  const entries = await runGit(worktree, ['ls-files', '--stage', '-z'], { maxOutputBytes: LIST_LIMIT_BYTES });
  const links = entries.split('\0').filter((entry) => entry.startsWith(LINK));
  if (links.length === 0) return [];
  const paths = ['config', '--file', '.gitmodules', '-z', '--get-regexp', '^submodule\\..*\\.path$'];
  // It fails without such a file.
  const submodules = (await runGit(worktree, paths).catch(() => '')).split('\0');
  const isSubmodule = (path: string) => submodules.some((entry) => entry.endsWith(`\n${path}`));
  return (
    links
      .map((entry) => entry.slice(entry.indexOf('\t') + 1))
      // An empty folder stands for a link that the project has had before.
      .filter((path) => !isSubmodule(path) && existsSync(join(worktree, path, '.git')))
  );
}
