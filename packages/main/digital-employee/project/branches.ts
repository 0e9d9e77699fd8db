import { requireRepositoryRoot } from './repository-root.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';
import { ProgramFailure } from './run-program.ts';

export const LOCAL_BRANCHES = 'refs/heads/';
export const ORIGIN_BRANCHES = 'refs/remotes/origin/';
const USUAL_NAMES = ['main', 'master'];
/** The user waits for the answer. */
const QUESTION_LIMIT_MS = 10_000;
/** Git's exit code of "ls-remote --exit-code". It is 128 when the service cannot be reached. */
const NO_SUCH_BRANCH = 2;

export interface BranchList {
  /** Empty when there is none, or when origin has one that cannot be found out. */
  defaultBranch: string;
  branches: string[];
}

export async function listGitBranches(repo: string): Promise<BranchList> {
  await requireRepositoryRoot(repo);
  const defaultBranch = await defaultBranchOf(repo);
  const branches = [...(await listBranches(repo)).keys()].sort((a, b) => a.localeCompare(b));
  if (defaultBranch && !branches.includes(defaultBranch)) branches.unshift(defaultBranch);
  return { defaultBranch, branches };
}

/**
 * The branch from which new work starts, and into which it goes. A clone keeps the name of a default branch that was renamed
 * on the service, where no merge request can be opened for it any more.
 */
export async function currentDefaultBranch(repo: string): Promise<string> {
  const { defaultBranch } = await listGitBranches(repo);
  const isGone = defaultBranch !== '' && (await isGoneFromOrigin(repo, defaultBranch));
  return (isGone && (await findDefaultBranch(repo))) || defaultBranch;
}

/** All branches by name, each with the commits at which it stands here and on origin. */
export async function listBranches(repo: string): Promise<Map<string, string[]>> {
  // Full names: the short one of "origin/HEAD" is "origin", and that of a branch depends on the tags.
  const refs = await runGit(
    repo,
    ['for-each-ref', '--format=%(refname) %(objectname)', LOCAL_BRANCHES, ORIGIN_BRANCHES],
    WHOLE_REPOSITORY,
  );
  const branches = new Map<string, string[]>();
  for (const line of refs.split('\n')) {
    const [name = '', commit = ''] = line.replace(/^refs\/(?:heads|remotes\/origin)\//, '').split(' ');
    if (name && name !== 'HEAD') branches.set(name, [...(branches.get(name) ?? []), commit]);
  }
  return branches;
}

export function hasRef(repo: string, ref: string): Promise<boolean> {
  return succeeds(runGit(repo, ['show-ref', '--verify', '--quiet', ref]));
}

export function hasOrigin(repo: string): Promise<boolean> {
  return succeeds(runGit(repo, ['remote', 'get-url', 'origin']));
}

/** Whether a commit is the folder's HEAD, or the other ref that is named, or one of its ancestors. */
export function isCommitOnHead(folder: string, commit: string, head = 'HEAD'): Promise<boolean> {
  return succeeds(runGit(folder, ['merge-base', '--is-ancestor', commit, head], WHOLE_REPOSITORY));
}

/** The default branch of origin as the clone has recorded it. Empty in a repository that was not cloned. */
export async function recordedDefaultBranch(repo: string): Promise<string> {
  const ref = await runGit(repo, ['symbolic-ref', `${ORIGIN_BRANCHES}HEAD`]).catch(() => '');
  return ref.replace(ORIGIN_BRANCHES, '');
}

/** Whether origin has answered that it has no such branch. */
function isGoneFromOrigin(repo: string, branch: string): Promise<boolean> {
  const question = ['ls-remote', '--exit-code', '--heads', 'origin', `refs/heads/${branch}`];
  return runGit(repo, question, { timeoutMs: QUESTION_LIMIT_MS, isSilent: true }).then(
    () => false,
    (error) => error instanceof ProgramFailure && error.exitCode === NO_SUCH_BRANCH,
  );
}

/** Asks the service for its default branch, and takes a usual name that origin has when there is no answer. */
export async function findDefaultBranch(repo: string): Promise<string> {
  const question = ['ls-remote', '--symref', 'origin', 'HEAD'];
  const answer = await runGit(repo, question, { timeoutMs: QUESTION_LIMIT_MS, isSilent: true }).catch(() => '');
  const named = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(answer)?.[1];
  if (named) return named;
  const refs = USUAL_NAMES.map((name) => ORIGIN_BRANCHES + name);
  const [found = ''] = (await runGit(repo, ['for-each-ref', '--format=%(refname:lstrip=3)', ...refs])).split('\n');
  return found;
}

/**
 * Fetches one branch of origin into a ref, also in a clone that follows other branches, and writes nothing else. Several
 * fetches can run side by side.
 */
export async function fetchBranch(
  repo: string,
  branch: string,
  ref: string,
  options: Parameters<typeof runGit>[2],
): Promise<void> {
  const alone = ['--no-tags', '--refmap=', '--no-write-fetch-head', '--no-recurse-submodules'];
  await runGit(repo, ['fetch', ...alone, 'origin', `+refs/heads/${branch}:${ref}`], options);
}

/**
 * The checked-out branch counts only without an origin: it may have commits that the user has not published, and they
 * would be pushed with the work that starts from it.
 */
async function defaultBranchOf(repo: string): Promise<string> {
  const recorded = await recordedDefaultBranch(repo);
  if (recorded) return recorded;
  return (await hasOrigin(repo)) ? findDefaultBranch(repo) : runGit(repo, ['branch', '--show-current']);
}

/** Throws when git was stopped before it could answer: a branch that counts as missing would be created anew. */
function succeeds(question: Promise<unknown>): Promise<boolean> {
  return question.then(
    () => true,
    (error) => {
      if (error instanceof ProgramFailure && error.exitCode !== null) return false;
      throw error;
    },
  );
}
