// Git logs each move of HEAD in a worktree. That tells what was made there from what somebody has only looked at.
import { resolve } from 'node:path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

// An entry begins with what git has done. The subject of a commit may follow, and can say anything.
const MAKES =
  /^(?:commit|cherry-pick: (?!fast-forward$)|revert: |am: |filter-branch: |(?:merge|pull)\b.*: Merge made )/;
/** These change the commit that HEAD was on. */
const CHANGES = /^(?:commit \(amend\)|rebase[^:]* \((?:reword|squash)\)): /;
const COPIES = /^(?:rebase|pull)\b/;

interface WorktreeLog {
  /** The commits that were made in the worktree. The value is false for one that has changed a commit of somebody else. */
  made: Map<string, boolean>;
  /** The log was emptied. Git then shows that of the current branch instead. */
  isEmptied: boolean;
}

export async function readWorktreeLog(worktree: string): Promise<WorktreeLog> {
  const file = resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'logs/HEAD']));
  const format = '--format=%H%x09%gs%x09%at %s';
  const args = ['log', '--no-show-signature', '--walk-reflogs', format, 'HEAD', '--'];
  const entries = (await runGit(worktree, args, WHOLE_REPOSITORY)).split('\n').reverse();
  const made = new Map<string, boolean>();
  /** By what a copy keeps: the time of the author, and the subject. */
  const originals = new Map<string, boolean>();
  let previous = '';
  for (const entry of entries) {
    const [commit = '', action = '', ...rest] = entry.split('\t');
    const original = rest.join('\t');
    let isOwn = COPIES.test(action) ? originals.get(original) : undefined;
    if (CHANGES.test(action)) isOwn ??= made.get(previous) === true;
    else if (MAKES.test(action)) isOwn = true;
    if (isOwn !== undefined) {
      made.set(commit, isOwn);
      originals.set(original, isOwn);
    }
    previous = commit;
  }
  return { made, isEmptied: !readIfPresent(file)?.length };
}
