// Agents often begin with a branch of their own, such as "fix/login". Such work is delivered under the item's branch, but
// a branch of the user's never is, because its unpushed commits would be published with it. The user works in the same
// repository at the same time, so only the log of the worktree's HEAD tells what the employee has made.
import { rmSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { hasOrigin, isCommitOnHead } from '../project/git-worktrees.ts';
import { runGit } from '../project/run-git.ts';

const LIMITS = { timeoutMs: 120_000, maxOutputBytes: 64 * 1024 * 1024 };
const LOCAL = 'refs/heads/';
const CHECKOUT = 'checkout: ';

/** One move of a HEAD or a branch, as git has logged it. */
interface Move {
  commit: string;
  /** When the commit was made, and when this move was. Both in seconds. */
  committed: string;
  time: string;
  reason: string;
}

/** The commits of the branches that were there when the run began, by their full names. */
type KnownBranches = Map<string, string>;

/** Records the branches that a run finds. Called before each run. */
export async function recordBranches(worktree: string): Promise<void> {
  const former = await knownBranches(worktree);
  const current = await runGit(worktree, ['branch', '--show-current']);
  const refs = await runGit(
    worktree,
    ['for-each-ref', '--format=%(refname) %(objectname)', LOCAL, 'refs/remotes/'],
    LIMITS,
  );
  // A run that broke off may have left the employee on a branch of its own.
  const isOwn = former && current !== '' && !hasBranch(former, current);
  const others = refs.split('\n').filter((line) => !isOwn || branchOf(line.split(' ')[0] ?? '') !== current);
  writeFileSync(await recordOf(worktree), others.join('\n'));
}

/**
 * Renames the checked-out branch to that of the item if the employee has made it in this run, on top of the item's own.
 * Returns whether it did.
 */
export async function takeOverBranch(worktree: string, branch: string, item: WorkItem): Promise<boolean> {
  const known = await knownBranches(worktree);
  if (!known || !branch || !item.branchName || hasBranch(known, branch)) return false;
  const own = `${LOCAL}${item.branchName}`;
  // The employee may have renamed the item's branch.
  const isRenamed = await runGit(worktree, ['show-ref', '--verify', '--quiet', own]).then(
    () => false,
    () => true,
  );
  const start = isRenamed ? item.detail.baseCommitSha : own;
  if (!start || !(await isCommitOnHead(worktree, start))) return false;
  const moves = await readMoves(worktree, 'HEAD');
  const isMade = await hasMadeBranch(worktree, moves, branch, item.branchName);
  if (!isMade || (await hasForeignCommits(worktree, moves, item, [start, known.get(own) ?? start]))) return false;
  // Its settings would be added to those of the item's branch, and git then does not know where to push.
  await runGit(worktree, ['config', '--remove-section', `branch.${branch}`]).catch(() => {});
  await runGit(worktree, ['branch', '--move', '--force', branch, item.branchName]);
  return true;
}

/**
 * Checks out the item's branch if it has all that was committed in the worktree: the employee has only looked at other
 * commits, as "git bisect" does. Returns whether it did.
 */
export async function returnToBranch(worktree: string, { branchName }: WorkItem): Promise<boolean> {
  const own = `${LOCAL}${branchName}`;
  const last = (await readMoves(worktree, 'HEAD')).find(isCommitting)?.commit;
  const missing = last && (await runGit(worktree, ['rev-list', '--max-count=1', last, '--not', own]).catch(() => last));
  if (!branchName || missing) return false;
  await runGit(worktree, ['checkout', '--quiet', branchName, '--'], LIMITS);
  // Only now, because it would return to where the search began.
  await runGit(worktree, ['bisect', 'reset', 'HEAD']);
  return true;
}

/**
 * An unpushed commit of the user's that would be published with the item's branch, and the user's branch that has it, or had
 * it before the user amended or rebased it. Commits from which the item's branch has started don't count, because the start
 * has asked the user about them.
 */
export async function findPrivateCommit(
  worktree: string,
  item: WorkItem,
): Promise<{ commit: string; branch: string } | undefined> {
  const { branchName, detail } = item;
  const { baseCommitSha } = detail;
  if (!branchName || !baseCommitSha) return undefined;
  // The log of HEAD is lost with a deleted worktree, that of the branch is not.
  const moves = [...(await readMoves(worktree, 'HEAD')), ...(await readMoves(worktree, LOCAL + branchName))];
  const foreign = await listForeignCommits(worktree, moves, [baseCommitSha], '--not', '--remotes');
  if (foreign.length === 0) return findCopiedCommit(worktree, item, moves);
  // One that no other branch has ever had may come from a reviewer, whose branch was deleted on origin after a squash.
  const others = [`--exclude=${branchName}`, '--branches'];
  const branches = new Map([
    ...(await listWithBranches(worktree, '--walk-reflogs', '--format=%H %gD', ...others)),
    ...(await listWithBranches(worktree, '--source', '--format=%H %S', ...others, '--not', '--remotes')),
  ]);
  for (const commit of foreign) {
    const branch = branches.get(commit);
    if (branch) return { commit, branch };
  }
  return findCopiedCommit(worktree, item, moves);
}

/**
 * The same for a commit that the employee has copied, for example to a newer state of the target branch. A copy keeps its
 * author and the time at which it was written.
 */
async function findCopiedCommit(
  worktree: string,
  { branchName, detail: { baseCommitSha } }: WorkItem,
  moves: Move[],
): Promise<{ commit: string; branch: string } | undefined> {
  const list = (format: string, ...range: string[]) =>
    listWithBranches(worktree, `--format=%at:%ae ${format}`, ...range, '--not', '--remotes');
  const written = new Set(moves.filter(({ reason }) => reason.startsWith('commit')).map(({ time }) => time));
  const copies = (await list('%H', `${baseCommitSha}..HEAD`)).filter(
    ([origin]) => !written.has(origin.replace(/:.*/, '')),
  );
  if (copies.length === 0) return undefined;
  const known = new Map(await list('%H', String(baseCommitSha)));
  const others = [`--exclude=${branchName}`, '--exclude=velmor/*', '--branches'];
  const branches = new Map(await list('%S', '--source', ...others));
  for (const [origin, commit] of copies) {
    const branch = branches.get(origin);
    if (branch && !known.has(origin)) return { commit, branch };
  }
  return undefined;
}

/**
 * A commit from which the item has started and that the project's origin lacks, although there was none at the start. So the
 * user has not been asked whether it may be published.
 */
export async function findUnaskedCommit(worktree: string, { detail }: WorkItem): Promise<string | undefined> {
  const { baseCommitSha, startedWithoutOrigin } = detail;
  if (!startedWithoutOrigin || !baseCommitSha || !(await hasOrigin(worktree))) return undefined;
  // The employee may have moved its work to a branch of origin.
  const start = await runGit(worktree, ['merge-base', 'HEAD', baseCommitSha]).catch(() => '');
  if (!start) return undefined;
  return (await runGit(worktree, ['rev-list', '--max-count=1', start, '--not', '--remotes=origin'])) || undefined;
}

/**
 * A branch with the last commit of this run, if the checked-out one lacks it: the employee has gone back to the item's branch
 * without its work. Commits from before the last one may be attempts that it has given up.
 */
export async function findLeftBranch(worktree: string): Promise<string | undefined> {
  const known = await knownBranches(worktree);
  const last = known && (await readMoves(worktree, 'HEAD')).find(isCommitting)?.commit;
  if (!last || (await isCommitOnHead(worktree, last))) return undefined;
  const refs = await runGit(worktree, ['for-each-ref', '--format=%(refname)', `--contains=${last}`, LOCAL], LIMITS);
  for (const ref of refs.split('\n').filter(Boolean)) {
    const former = known.get(ref);
    if (!former || !(await isCommitOnHead(worktree, last, former))) return branchOf(ref);
  }
  return undefined;
}

/** After the end of a run, whatever branch is checked out next is not the employee's. */
export async function forgetBranches(worktree: string): Promise<void> {
  rmSync(await recordOf(worktree), { force: true });
}

/** Whether the worktree has made the checked-out branch, or renamed the item's own to it. */
async function hasMadeBranch(worktree: string, moves: Move[], branch: string, own: string): Promise<boolean> {
  const created = (await readMoves(worktree, LOCAL + branch)).at(-1)?.time;
  // "git checkout -b" logs both at the same time.
  return moves.some(
    ({ time, reason }) =>
      (time === created && reason.startsWith(CHECKOUT)) ||
      reason === `Branch: renamed ${LOCAL}${own} to ${LOCAL}${branch}`,
  );
}

/**
 * Whether HEAD has commits that were not made in this worktree. Those of the branches from which the item starts and into
 * which it goes do not count, because the employee may have updated its work with them.
 */
async function hasForeignCommits(
  worktree: string,
  moves: Move[],
  { sourceBranch, targetBranch }: WorkItem,
  earlier: string[],
): Promise<boolean> {
  const hosted = [sourceBranch, targetBranch].filter(Boolean).map((name) => `refs/remotes/origin/${name}`);
  return (await listForeignCommits(worktree, moves, [...earlier, ...hosted])).length > 0;
}

/** The commits of HEAD that were not made in this worktree, without those that the excluded refs have. */
async function listForeignCommits(
  worktree: string,
  moves: Move[],
  excluded: string[],
  ...options: string[]
): Promise<string[]> {
  const input = excluded.map((ref) => `^${ref}`).join('\n');
  const args = ['rev-list', '--ignore-missing', '--stdin', 'HEAD', ...options];
  const commits = (await runGit(worktree, args, { ...LIMITS, input })).split('\n').filter(Boolean);
  const own = new Set(moves.filter(isCommitting).map(({ commit }) => commit));
  return commits.filter((commit) => !own.has(commit));
}

/** Commits with their branches, or other pairs of words that the format in the options prints. */
async function listWithBranches(worktree: string, ...options: string[]): Promise<[string, string][]> {
  const log = await runGit(worktree, ['log', '--no-show-signature', ...options], LIMITS);
  return log.split('\n').flatMap((line) => {
    // The log of a branch numbers its entries, as in "main@{1}".
    const [commit, branch] = line.split(/ |@\{/);
    return commit && branch ? [[commit, branch]] : [];
  });
}

/** Whether the move has made its commit. One that HEAD has only moved to is older than the move. */
function isCommitting({ committed, time, reason }: Move): boolean {
  return committed === time && !reason.startsWith(CHECKOUT);
}

/** Newest first. Empty when git keeps no log. */
async function readMoves(worktree: string, ref: string): Promise<Move[]> {
  const format = ['--no-show-signature', '--date=unix', '--format=%H %ct %gd %gs'];
  const log = await runGit(worktree, ['log', '--walk-reflogs', ...format, ref, '--'], LIMITS);
  return log.split('\n').flatMap((line) => {
    const [, commit, committed, time, reason] = /^(\w+) (\d+) .*@\{(\d+)\} ?(.*)$/.exec(line) ?? [];
    return commit && committed && time ? [{ commit, committed, time, reason: reason ?? '' }] : [];
  });
}

async function knownBranches(worktree: string): Promise<KnownBranches | null> {
  const record = readIfPresent(await recordOf(worktree))?.toString();
  if (record === undefined) return null;
  return new Map(record.split('\n').map((line) => line.split(' ') as [string, string]));
}

function hasBranch(known: KnownBranches, branch: string): boolean {
  return [...known.keys()].some((name) => branchOf(name) === branch);
}

/** The name under which the user knows a local branch or one of a remote. */
function branchOf(ref: string): string {
  return ref.replace(/^refs\/(?:heads|remotes\/[^/]+)\//, '');
}

/** In git's folder of this worktree, which is deleted with it. */
async function recordOf(worktree: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'velmor-branches']));
}
