import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { employeeWorktreesFolder } from '../../agent-config/workspaces/employee-worktrees.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import type { Question } from './allowed-connections.ts';
import {
  fetchBranch,
  findDefaultBranch,
  hasOrigin,
  hasRef,
  isCommitOnHead,
  isGoneFromOrigin,
  LOCAL_BRANCHES,
  listBranchNames,
  ORIGIN_BRANCHES,
  recordedDefaultBranch,
} from './branches.ts';
import { recordUserBranches } from './employee-branch.ts';
import { runGit, WHOLE_REPOSITORY, withoutLineBreak } from './run-git.ts';
import { hasUncommittedWork } from './uncommitted-work.ts';
import { addWorktree, isEmpty, lacksIndex, separateFromProject } from './worktree-checkout.ts';

const MAX_SLUG_LENGTH = 64;
/** A checkout of a large project, with the project's own hooks, may take long. This is the longest that a timer can wait. */
const NO_LIMIT_MS = 2 ** 31 - 1;
/** A start does not wait longer for a service that is out of reach. */
const FETCH_LIMIT_MS = 30_000;
const LIMITS = { ...WHOLE_REPOSITORY, timeoutMs: NO_LIMIT_MS };
const REPOSITORY_KNOWN_MS = 60_000;
const MAX_NAMED_COMMITS = 5;
const HIDDEN_FOLDERS = '/.velmor/worktrees/\n/.velmor/verification/\n';

export interface BranchList {
  /** Empty when there is none, or when origin has one that cannot be found out. */
  defaultBranch: string;
  branches: string[];
}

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

export interface WorktreeOptions {
  executionNumber?: number | null;
  sourceBranch?: string | null;
  /** Where the branch starts, if it is not there yet. Without it, the source branch is read now. */
  start?: BranchStart | null;
  /** These two are given to go on with the worktree of an earlier execution. */
  branchName?: string | null;
  worktreePath?: string | null;
}

export interface WorkItemWorktree {
  path: string;
  branch: string;
  sourceBranch: string;
  /** The commit from which the branch has just started. Undefined for a branch that was there before. */
  startCommit?: string;
}

export interface WorktreeStatus {
  /** Nobody has left uncommitted changes there. */
  clean: boolean;
  /** Empty on a detached HEAD. */
  branch: string;
  commit: string;
  topLevel: string;
}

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

export async function listGitBranches(repo: string): Promise<BranchList> {
  await requireRepositoryRoot(repo);
  const defaultBranch = await defaultBranchOf(repo);
  const branches = (await listBranchNames(repo)).sort((a, b) => a.localeCompare(b));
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

/** Creates the worktree of an execution, or goes on with the one that is there, which the caller then has to check. */
export async function createWorkItemWorktree(
  repo: string,
  id: string,
  sourceKey: string,
  options: WorktreeOptions = {},
): Promise<WorkItemWorktree> {
  await requireRepositoryRoot(repo);
  const executionNumber = options.executionNumber ?? 1;
  const branch = options.branchName?.trim() || workItemBranchName(id, sourceKey, executionNumber);
  await git(repo, 'check-ref-format', '--branch', branch);
  const path = options.worktreePath?.trim() || workItemWorktreePath(repo, id, executionNumber);
  mkdirSync(dirname(path), { recursive: true });
  separateFromProject(dirname(path));
  await hideWorktrees(repo);
  await clearBrokenWorktrees(repo, path, branch);

  let startCommit: string | undefined;
  if (isEmpty(path)) {
    if (await hasRef(repo, LOCAL_BRANCHES + branch)) {
      await addWorktree(repo, path, [path, branch], LIMITS);
    } else {
      // A project that was cloned anew has the work of its employees only on their pushed branches.
      const pushed = ORIGIN_BRANCHES + branch;
      const isPushed = await hasRef(repo, pushed);
      if (!isPushed) startCommit = (options.start ?? (await findStart(repo, options))).commit;
      try {
        // Tracking the source, a plain "git push" of the agent could go straight to it.
        await addWorktree(repo, path, ['--no-track', '-b', branch, path, startCommit ?? pushed], LIMITS);
      } catch (error) {
        // Git keeps the new branch, and the next start would take it for one with work.
        await git(repo, 'branch', '--delete', '--force', branch).catch(() => {});
        throw error;
      }
    }
    await recordUserBranches(path);
  }
  if (!existsSync(path)) throw new Error(`Git Worktree 创建失败: ${path}`);
  const sourceBranch = options.sourceBranch?.trim() || (await listGitBranches(repo)).defaultBranch;
  return { path, branch, sourceBranch, startCommit };
}

/** Chooses the commit from which a branch will start. Null when the branch is there already. */
export async function chooseStart(
  repo: string,
  branch: string | null | undefined,
  options: StartOptions,
): Promise<BranchStart | null> {
  await requireRepositoryRoot(repo);
  const isThere = async () => (await hasRef(repo, LOCAL_BRANCHES + branch)) || hasRef(repo, ORIGIN_BRANCHES + branch);
  return branch && (await isThere()) ? null : findStart(repo, options);
}

/** The newest state of the source branch: that of origin, unless the local branch has commits of its own. */
async function findStart(repo: string, { sourceBranch, staysLocal }: StartOptions): Promise<BranchStart> {
  const source = sourceBranch?.trim() || (await listGitBranches(repo)).defaultBranch;
  if (!source && staysLocal) return { commit: await git(repo, 'rev-parse', 'HEAD'), question: null };
  if (!source) throw new Error('无法确定检出源分支。请先切换到一个分支；项目有远程仓库时，请先将主分支推送到 origin');
  await git(repo, 'check-ref-format', '--branch', source);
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
  const log = await git(repo, 'log', ...format, commit, '--not', '--remotes=origin', '--');
  if (!log) return null;
  const found = log.split('\n');
  const commits = found.slice(0, MAX_NAMED_COMMITS).join('\n');
  return {
    text: `需要您先确认：任务将从本地分支 ${branch} 开始，其中 ${found.length} 个尚未推送的提交会在交付代码时随任务分支一起推送到 origin：\n${commits}`,
    reason: { key: 'unpushedCommits', values: { branch, total: String(found.length), commits } },
  };
}

export async function readWorktreeStatus(folder: string): Promise<WorktreeStatus> {
  return {
    clean: !(await hasUncommittedWork(folder)),
    branch: await git(folder, 'branch', '--show-current'),
    commit: await git(folder, 'rev-parse', 'HEAD'),
    topLevel: resolve(await git(folder, 'rev-parse', '--show-toplevel')),
  };
}

/** @public */
export function workItemBranchName(id: string, sourceKey: string, executionNumber: number): string {
  return `velmor/${workItemSlug(id)}-${workItemSlug(sourceKey)}${suffix(executionNumber)}`;
}

/** @public */
export function workItemWorktreePath(repo: string, id: string, executionNumber: number): string {
  return join(employeeWorktreesFolder(repo), workItemSlug(id) + suffix(executionNumber));
}

/** Where an item has to run, whatever its record and its session say. */
export function expectedWorktreeBinding(item: WorkItem): { worktreePath: string; branchName: string } {
  const { workspacePathSnapshot, id, sourceKey, executionNumber, detail } = item;
  if (!workspacePathSnapshot) throw new Error('WorkItem 缺少 workspacePathSnapshot');
  const reused = detail.executionBranchMode === 'reuse' ? item : undefined;
  return {
    worktreePath: reused?.worktreePath || workItemWorktreePath(workspacePathSnapshot, id, executionNumber ?? 1),
    branchName: reused?.branchName || workItemBranchName(id, sourceKey, executionNumber ?? 1),
  };
}

/** Throws when an item, or the session that works on it, has left the item's own worktree or branch. */
export function assertWorktreeBinding(
  item: WorkItem,
  sessionFolder?: string | null,
  sessionBranch?: string | null,
): void {
  const { worktreePath, branchName } = expectedWorktreeBinding(item);
  const isExpectedFolder = (folder: string) => canonicalPath(folder) === canonicalPath(worktreePath);
  const refuse = (what: string, expected: string, actual: string | null): never => {
    throw new Error(`${what}: expected=${expected}, actual=${actual || '(empty)'}`);
  };
  if (!item.worktreePath || !isExpectedFolder(item.worktreePath)) {
    refuse('WorkItem Worktree 绑定异常', worktreePath, item.worktreePath);
  }
  if (item.branchName !== branchName) refuse('WorkItem Branch 绑定异常', branchName, item.branchName);
  if (sessionFolder && !isExpectedFolder(sessionFolder)) refuse('Session 执行目录越界', worktreePath, sessionFolder);
  if (sessionBranch && sessionBranch !== branchName) refuse('Session 执行分支越界', branchName, sessionBranch);
}

/** Absolute, with links resolved when the path exists. */
export function canonicalPath(path: string): string {
  return existsSync(path) ? realpathSync(path) : resolve(path);
}

/** The folder that a session says it runs in. */
export function requireSessionDirectory(folder: unknown): string {
  const directory = typeof folder === 'string' ? folder.trim() : '';
  if (!directory) throw new Error('Session 未返回实际执行目录，拒绝继续结算');
  return directory;
}

function workItemSlug(text: string): string {
  const slug = text.replace(/[^\w.-]+/g, '-').replace(/^-+|-+$/g, '');
  return slug.slice(0, MAX_SLUG_LENGTH) || 'item';
}

function suffix(executionNumber: number): string {
  return executionNumber > 1 ? `-${executionNumber}` : '';
}

async function requireRepositoryRoot(repo: string): Promise<void> {
  if (!(await isRepositoryRoot(repo))) throw new Error('workspacePathSnapshot 必须是 Git 仓库根目录');
}

async function isRepositoryRoot(folder: string): Promise<boolean> {
  return realpathSync(await git(folder, 'rev-parse', '--show-toplevel')) === realpathSync(folder);
}

/**
 * The checked-out branch counts only without an origin: it may have commits that the user has not published, and they
 * would be pushed with the work that starts from it.
 */
async function defaultBranchOf(repo: string): Promise<string> {
  const recorded = await recordedDefaultBranch(repo);
  if (recorded) return recorded;
  return (await hasOrigin(repo)) ? findDefaultBranch(repo) : git(repo, 'branch', '--show-current');
}

/**
 * Keeps worktrees out of the user's `git status`, from which "git add ." would commit them as repositories of their own.
 * The list is the repository's, but no file of the project.
 */
async function hideWorktrees(repo: string): Promise<void> {
  const file = resolve(repo, await git(repo, 'rev-parse', '--git-path', 'info/exclude'));
  if (readIfPresent(file)?.includes(HIDDEN_FOLDERS)) return;
  mkdirSync(dirname(file), { recursive: true });
  appendFileSync(file, `\n# Velmor: folders in which digital employees work\n${HIDDEN_FOLDERS}`);
}

/**
 * Removes what stands in the way of a checkout: git takes the branch of a worktree that was deleted by hand to be in use,
 * and a worktree whose creation was cut off stays half filled. Others are left alone, because other items may start at the
 * same time, and `git worktree prune` would also end those of the user that lie on a drive which is not connected.
 */
async function clearBrokenWorktrees(repo: string, wanted: string, branch: string): Promise<void> {
  const ours = canonicalPath(join(repo, '.velmor'));
  const folder = join(realpathSync(dirname(wanted)), basename(wanted));
  const list = await git(repo, 'worktree', 'list', '--porcelain');
  for (const entry of list.split('\n\n')) {
    const path = resolve(/^worktree (.*)$/m.exec(entry)?.[1] ?? repo);
    const isInTheWay = path === folder || entry.split('\n').includes(`branch ${LOCAL_BRANCHES}${branch}`);
    if (!isInTheWay || !pathInside(ours, path)) continue;
    // Git locks a worktree while it creates it.
    const isBroken = isEmpty(path) || (/^locked/m.test(entry) && lacksIndex(path));
    if (!isBroken) continue;
    rmSync(path, { recursive: true, force: true });
    await git(repo, 'worktree', 'remove', '--force', '--force', path);
  }
}

/** Empty when there is no such ref. */
function commitOf(repo: string, ref: string): Promise<string> {
  return git(repo, 'rev-parse', '--verify', '--quiet', ref).catch(() => '');
}

function git(folder: string, ...args: string[]): Promise<string> {
  return runGit(folder, args, LIMITS);
}
