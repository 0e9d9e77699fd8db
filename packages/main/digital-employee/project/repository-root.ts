import { execFileSync } from 'node:child_process';
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { runGit, withoutLineBreak } from './run-git.ts';

const REPOSITORY_KNOWN_MS = 60_000;

/** Folder → until when it counts as a repository without asking git again. */
const knownRepositories = new Map<string, number>();

/**
 * False as well for a folder inside a repository, and for anything that git cannot read. Git is asked once a minute,
 * because each question stops the event loop, and the engine and the pages ask for every open item again and again.
 */
export function isGitRepositoryRoot(folder: string | null | undefined): boolean {
  if (!folder?.trim() || !existsSync(join(folder, '.git'))) return false;
  if ((knownRepositories.get(folder) ?? 0) > Date.now()) return true;
  const isRoot = gitFindsRootAt(folder);
  if (isRoot) knownRepositories.set(folder, Date.now() + REPOSITORY_KNOWN_MS);
  return isRoot;
}

function gitFindsRootAt(folder: string): boolean {
  try {
    const path = realpathSync(folder);
    const args = ['-C', path, 'rev-parse', '--show-toplevel'];
    const output = execFileSync('git', args, {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    });
    return realpathSync(withoutLineBreak(output)) === path;
  } catch {
    return false;
  }
}

/**
 * Whether a run in this project gets a worktree of its own. Throws git's words when git refuses the repository, for example
 * because it belongs to another user: the run would otherwise overwrite files in the user's own checkout.
 */
export async function needsWorktree(project: string | null): Promise<boolean> {
  if (!project?.trim() || !existsSync(join(project, '.git'))) return false;
  return isRepositoryRoot(project);
}

export async function requireRepositoryRoot(repo: string): Promise<void> {
  if (!(await isRepositoryRoot(repo))) throw new Error('workspacePathSnapshot 必须是 Git 仓库根目录');
}

async function isRepositoryRoot(folder: string): Promise<boolean> {
  return realpathSync(await runGit(folder, ['rev-parse', '--show-toplevel'])) === realpathSync(folder);
}
