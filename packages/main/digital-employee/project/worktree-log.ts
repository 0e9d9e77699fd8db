// Git logs each move of HEAD in a worktree. That tells what was made there from what somebody has only looked at.
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

// An entry begins with what git has done. The subject of a commit may follow, and can say anything.
const MAKES =
  /^(?:commit|cherry-pick: (?!fast-forward$)|revert: |am: |filter-branch: |(?:merge|pull)\b.*: Merge made |rebase[^:]* \((?:reword|squash)\): )/;
const AMENDS = 'commit (amend): ';
const COPIES = /^(?:rebase|pull)\b/;
const SWITCHES = /^(?:checkout: moving|rebase.*: (?:checkout|returning)|Branch: renamed) /;

interface WorktreeLog {
  /** The commits that were made in the worktree. The value is false for one that has amended a commit of somebody else. */
  made: Map<string, boolean>;
  /** If HEAD is on another branch and this is false, the log was emptied, and git has shown that of the branch instead. */
  hasSwitched: boolean;
}

export async function readWorktreeLog(worktree: string): Promise<WorktreeLog> {
  const format = '--format=%H%x09%gs%x09%at %s';
  const args = ['log', '--no-show-signature', '--walk-reflogs', format, 'HEAD', '--'];
  const entries = (await runGit(worktree, args, WHOLE_REPOSITORY)).split('\n').reverse();
  const log: WorktreeLog = { made: new Map(), hasSwitched: false };
  /** By what a copy keeps: the time of the author, and the subject. */
  const originals = new Map<string, boolean>();
  let previous = '';
  for (const entry of entries) {
    const [commit = '', action = '', ...rest] = entry.split('\t');
    const original = rest.join('\t');
    let isOwn = COPIES.test(action) ? originals.get(original) : undefined;
    if (MAKES.test(action)) isOwn = !action.startsWith(AMENDS) || log.made.get(previous) === true;
    if (isOwn !== undefined) {
      log.made.set(commit, isOwn);
      originals.set(original, isOwn);
    }
    log.hasSwitched ||= SWITCHES.test(action);
    previous = commit;
  }
  return log;
}
