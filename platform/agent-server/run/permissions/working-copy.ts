import { existsSync, lstatSync } from 'node:fs';
import { join, sep } from 'node:path';
import { isFolder } from '@velmor/shared/away-folder';
import { EMPLOYEE_WORKTREES } from '@velmor/shared/digital-employee/worktrees';
import { realPathOf } from '@velmor/shared/real-path';
import type { WorkFolder } from '../../configuration/configuration-contract.ts';
import { unlessInFile } from '../../configuration/file-cache.ts';
import { wayInside } from '../../files/confinement.ts';

/** The copy of the project in which a run works. */
export interface WorkingCopy {
  /** Its top folder, with all links followed. */
  folder: string;
  /** The name of the worktree, when it belongs to an employee's task; the other copy is the user's checkout. */
  worktree?: string;
}

/** These contain permission rules, programs to start, jobs and git's hooks: a change there can give further rights. */
const CONFIGURATION_FOLDERS = ['.zarn', '.velmor', '.git'];

export function workingCopyOf({ workspace, run }: WorkFolder): WorkingCopy {
  const project = realPathOf(workspace);
  // Its own links are not followed: a cloned project could make its source folder look like the folder of worktrees.
  const worktrees = join(project, EMPLOYEE_WORKTREES);
  const [worktree = '.'] = wayInside(worktrees, realPathOf(run))?.split(sep) ?? [];
  return worktree === '.' ? { folder: project } : { folder: join(worktrees, worktree), worktree };
}

/** Whether a file lies in the working copy, but in none of its configuration folders and git repositories. */
export function isPlainFile(copy: WorkingCopy, real: string): boolean {
  const way = wayInside(copy.folder, real)?.split(sep);
  if (!way) return false;
  // Some file systems ignore the case of letters.
  const names = way.map((name) => name.toLowerCase());
  // A folder that has the other files of a repository becomes one with its "HEAD".
  if (names.at(-1) === 'head' || names.some((name) => CONFIGURATION_FOLDERS.includes(name))) return false;
  const folders = way.map((_, depth) => join(copy.folder, ...way.slice(0, depth)));
  // As git does: the nearest repository counts.
  const nearest = folders.findLast((folder) => isCheckout(folder) || hasHead(folder));
  return nearest === undefined || isCheckout(nearest);
}

/** Git passes over a ".git" folder without a "HEAD". In a worktree, ".git" is a file. */
function isCheckout(folder: string): boolean {
  const git = join(folder, '.git');
  return hasHead(git) || (existsSync(git) && !isFolder(git));
}

/**
 * To git, a folder of any name with a "HEAD" and a few other files is a repository. Git starts the programs that its
 * "config" and "hooks" name.
 */
function hasHead(folder: string): boolean {
  // In old repositories it is a link to a branch, which may not exist yet.
  const head = unlessInFile(() => lstatSync(join(folder, 'HEAD'), { throwIfNoEntry: false }));
  return head !== undefined && !head.isDirectory();
}
