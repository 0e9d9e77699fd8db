import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { runGit } from './run-git.ts';
import { ProgramFailure } from './run-program.ts';

/**
 * Runs "git worktree add" for a folder. Git also fails when only the project's own hook has failed, which it runs after a
 * complete checkout. Many such hooks need a program or a dependency that a new worktree lacks.
 * @param args What follows the command, with the folder.
 */
export async function addWorktree(
  repo: string,
  folder: string,
  args: string[],
  limits: Parameters<typeof runGit>[2],
): Promise<void> {
  try {
    // Without this setting, the user may have switched off the log that tells what was made in a worktree.
    await runGit(repo, ['-c', 'core.logAllRefUpdates=true', 'worktree', 'add', '--quiet', ...args], limits);
  } catch (error) {
    if (!(error instanceof ProgramFailure) || !isCompleteWorktree(folder)) throw error;
  }
}

/** False as well for what is left of a worktree that git could not delete completely, and no longer knows. */
export function isCompleteWorktree(folder: string): boolean {
  const index = indexOf(folder);
  return index !== undefined && existsSync(index);
}

/**
 * Keeps a folder with worktrees apart from the project around it. "npm publish" does not read the repository's own list of
 * ignored files, and a ".gitignore" here would also hide all files from tools that run inside a worktree. ESLint reads the
 * configurations of all folders above a file, and refuses plugins that it finds both in the project and in a worktree.
 */
export function separateFromProject(folder: string): void {
  writeFileSync(join(folder, '.npmignore'), '*\n');
  writeFileSync(join(folder, '.eslintrc.json'), '{"root": true}\n');
}

/** Whether a checkout was cut off. */
export function lacksIndex(worktree: string): boolean {
  const index = indexOf(worktree);
  return index !== undefined && !existsSync(index);
}

/** A missing folder counts as empty, as it does for git. */
export function isEmpty(folder: string): boolean {
  return !existsSync(folder) || readdirSync(folder).length === 0;
}

/**
 * The index of a worktree, which git writes last. Its place is read here, because a failure of git must never count as a
 * missing index.
 */
function indexOf(worktree: string): string | undefined {
  const link = readIfPresent(join(worktree, '.git'))?.toString() ?? '';
  const record = /^gitdir: (.*)$/m.exec(link)?.[1];
  return record && resolve(worktree, record, 'index');
}
