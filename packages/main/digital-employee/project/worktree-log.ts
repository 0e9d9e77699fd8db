// Git logs each move of HEAD in a worktree. That tells what was made there from what somebody has only looked at.
import { resolve } from 'node:path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

// An entry begins with what git has done. The subject of a commit may follow, and can say anything.
const MAKES =
  /^(?:commit|cherry-pick: (?!fast-forward$)|revert: |am: |filter-branch: |(?:merge|pull)\b.*: Merge made )/;
const AMENDS = 'commit (amend): ';
/**
 * The steps of a rebase that make a commit. After "pull", git logs its arguments, perhaps with an address and its colon. Before
 * version 2.39, it logs "(skip)" or "(continue)" in front of the step, and no steps at all with the option "--apply".
 */
const COPIES =
  /^(?:(?:rebase|pull\b.*?)(?: \(\w+\))? \((?!start|finish|abort)\w+\): |rebase: (?!checkout |updating HEAD$))/;

interface WorktreeLog {
  /**
   * The commits that were made in the worktree. The value is false for a changed or copied one of somebody else, and for a copy
   * whose original is not known.
   */
  made: Map<string, boolean>;
  /** Those with the value false, each with what it keeps of its original: the time of the author, and the subject. */
  copies: Map<string, string>;
  /** The log was emptied. Git then shows that of the current branch instead. */
  isEmptied: boolean;
}

export async function readWorktreeLog(worktree: string): Promise<WorktreeLog> {
  const file = resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'logs/HEAD']));
  const format = '--format=%H%x09%gs%x09%at %s';
  const args = ['log', '--no-show-signature', '--walk-reflogs', format, 'HEAD', '--'];
  const entries = (await runGit(worktree, args, WHOLE_REPOSITORY)).split('\n').reverse();
  const made = new Map<string, boolean>();
  const copies = new Map<string, string>();
  /** By what a copy keeps: the time of the author, and the subject. */
  const originals = new Map<string, boolean>();
  let [previous, previousTime] = ['', ''];
  for (const entry of entries) {
    const [commit = '', action = '', ...rest] = entry.split('\t');
    const original = rest.join('\t');
    const [time = ''] = original.split(' ', 1);
    const isChanged = () => made.get(previous) === true;
    let isOwn: boolean | undefined;
    if (action.startsWith(AMENDS)) isOwn = isChanged();
    // A copy with another subject follows the one that it changes.
    else if (COPIES.test(action)) isOwn = originals.get(original) ?? (time === previousTime && isChanged());
    else if (MAKES.test(action)) isOwn = true;
    if (isOwn !== undefined) {
      made.set(commit, isOwn);
      originals.set(original, isOwn);
      if (!isOwn) copies.set(commit, original);
    }
    [previous, previousTime] = [commit, time];
  }
  return { made, copies, isEmptied: !readIfPresent(file)?.length };
}
