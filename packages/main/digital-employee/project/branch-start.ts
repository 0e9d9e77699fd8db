import type { Question } from './allowed-connections.ts';
import {
  fetchBranch,
  hasOrigin,
  hasRef,
  isCommitOnHead,
  LOCAL_BRANCHES,
  listGitBranches,
  ORIGIN_BRANCHES,
} from './branches.ts';
import { requireRepositoryRoot } from './repository-root.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

/** A start does not wait longer for a service that is out of reach. */
const FETCH_LIMIT_MS = 30_000;
const MAX_NAMED_COMMITS = 5;

export interface StartOptions {
  sourceBranch?: string | null;
  /**
   * Nothing of the work will be pushed: there is nothing to ask, and without a source branch, it starts from whatever the
   * user has checked out.
   */
  staysLocal?: boolean;
}

/** Where a new branch starts. */
export interface BranchStart {
  commit: string;
  /** About the commits that would be published with the branch, because no branch of origin has them. */
  question: Question | null;
}

/** Chooses the commit from which a branch will start. Null when the branch is there already. */
export async function chooseStart(
  repo: string,
  branch: string | null,
  options: StartOptions,
): Promise<BranchStart | null> {
  await requireRepositoryRoot(repo);
  const isThere = async () => (await hasRef(repo, LOCAL_BRANCHES + branch)) || hasRef(repo, ORIGIN_BRANCHES + branch);
  return branch && (await isThere()) ? null : findStart(repo, options);
}

/** The newest state of the source branch: that of origin, unless the local branch has commits of its own. */
export async function findStart(repo: string, { sourceBranch, staysLocal }: StartOptions): Promise<BranchStart> {
  const source = sourceBranch?.trim() || (await listGitBranches(repo)).defaultBranch;
  if (!source && staysLocal) return { commit: await runGit(repo, ['rev-parse', 'HEAD']), question: null };
  if (!source) throw new Error('无法确定检出源分支。请先切换到一个分支；项目有远程仓库时，请先将主分支推送到 origin');
  await runGit(repo, ['check-ref-format', '--branch', source]);
  // Full names, because a tag may have the branch's name too.
  const local = await commitOf(repo, LOCAL_BRANCHES + source);
  const hostedRef = ORIGIN_BRANCHES + source;
  // Without a connection, the work starts from what is here. The user's own branch is never moved.
  await fetchBranch(repo, source, hostedRef, { timeoutMs: FETCH_LIMIT_MS, isSilent: true }).catch(() => {});
  const hosted = await commitOf(repo, hostedRef);
  if (hosted && (!local || (await isCommitOnHead(repo, local, hosted)))) return { commit: hosted, question: null };
  if (local) return { commit: local, question: staysLocal ? null : await questionAboutUnpushed(repo, source, local) };
  const hasCommits = await commitOf(repo, 'HEAD');
  throw new Error(`检出源分支不存在：${source}${hasCommits ? '' : '。仓库还没有提交，请先创建一个提交'}`);
}

async function questionAboutUnpushed(repo: string, branch: string, commit: string): Promise<Question | null> {
  if (!(await hasOrigin(repo))) return null;
  const format = ['--no-show-signature', '--encoding=UTF-8', '--format=%h %s'];
  const args = ['log', ...format, commit, '--not', '--remotes=origin', '--'];
  const log = await runGit(repo, args, WHOLE_REPOSITORY);
  if (!log) return null;
  const found = log.split('\n');
  const commits = found.slice(0, MAX_NAMED_COMMITS).join('\n');
  return {
    text: `需要您先确认：任务将从本地分支 ${branch} 开始，其中 ${found.length} 个尚未推送的提交会在交付代码时随任务分支一起推送到 origin：\n${commits}`,
    reason: { key: 'unpushedCommits', values: { branch, total: String(found.length), commits } },
  };
}

/** Empty when there is no such ref. */
function commitOf(repo: string, ref: string): Promise<string> {
  return runGit(repo, ['rev-parse', '--verify', '--quiet', ref], WHOLE_REPOSITORY).catch(() => '');
}
