import { join } from 'node:path';
import type { PermissionRequest } from '@velmor/shared/agent-server/permission';
import { EMPLOYEE_WORKTREES } from '@velmor/shared/digital-employee/worktrees';
import { realPathOf } from '@velmor/shared/real-path';
import { wayInside } from '../../files/confinement.ts';
import type { RunScope } from '../run-scope.ts';
import type { Place } from './places.ts';
import { withFolderReplaced } from './request-subjects.ts';
import { isPlainFile, workingCopyOf } from './working-copy.ts';

/** What an answer "always" covers, when that is more than the request itself. */
export type Reach = Pick<PermissionRequest, 'patterns' | 'checkoutPattern'>;

/** Stands for the folder of any employee's task. */
const ANY_WORKTREE = `${EMPLOYEE_WORKTREES}/*`;

/** The edits of all files in the user's checkout, or in the worktrees of all tasks. */
export function reachOfEdit({ folder, workspace, folders }: RunScope, { real }: Place): Reach | undefined {
  const copy = workingCopyOf(folder);
  // The user's home folder as a project also contains this program's own files.
  const isOwnFile = [folders.configuration, folders.server].some((own) => wayInside(realPathOf(own), real));
  if (isOwnFile || !isPlainFile(copy, real)) return undefined;
  if (!copy.worktree) return { patterns: [workspace.directory] };
  return { patterns: [join(workspace.directory, EMPLOYEE_WORKTREES)], checkoutPattern: workspace.directory };
}

/**
 * The same command or search in the worktrees of all tasks.
 * @param subjectIn Writes the request for a folder; undefined is the top of the project.
 */
export function reachInWorktrees(
  { folder, workspace }: RunScope,
  { real }: Place,
  text: string,
  subjectIn: (folder: string | undefined, text: string) => string,
): Reach | undefined {
  const copy = workingCopyOf(folder);
  const way = wayInside(copy.folder, real);
  // A text that contains the placeholder itself would be taken for another one.
  if (!copy.worktree || way === undefined || text.includes(ANY_WORKTREE)) return undefined;
  const { directory } = workspace;
  const asKnown = join(directory, EMPLOYEE_WORKTREES, copy.worktree);
  // Models often write the whole path of their folder.
  const naming = (top: string) => withFolderReplaced(withFolderReplaced(text, copy.folder, top), asKnown, top);
  return {
    patterns: [subjectIn(join(ANY_WORKTREE, way), naming(join(directory, ANY_WORKTREE)))],
    checkoutPattern: subjectIn(way === '.' ? undefined : way, naming(directory)),
  };
}
