import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { messageOf } from '../../core/base/error-message.ts';
import { fetchBranch, findDefaultBranch, isCommitOnHead, recordedDefaultBranch } from '../project/branches.ts';
import { runGit } from '../project/run-git.ts';
import { ProgramFailure, runProgram } from '../project/run-program.ts';
import { cnbHost } from '../store/cnb-host.ts';
import type { CodeHosting } from './code-hosting.ts';
import { gitCredentialPassword } from './git-credential.ts';
import { GitLogins, lacksLogin } from './git-logins.ts';
import { CnbHosting } from './merge-request-cnb.ts';
import { GithubHosting } from './merge-request-github.ts';
import { GitlabHosting } from './merge-request-gitlab.ts';
import {
  isRequestStatus,
  type MergeRequestInfo,
  type MergeRequestProvider,
  RefusedError,
  UndeliverableError,
} from './merge-request-provider.ts';
import { type OriginRemote, parseOriginRemote, remoteForDisplay } from './origin-remote.ts';

/** A push may carry much over a slow line, and runs the project's own hook first, which is often its whole test suite. */
const PUSH_LIMIT_MS = 600_000;
/**
 * Git's exit code when a hook of the project or the service has refused the commits, but also when the connection broke.
 * It is 128 when the service could not be reached.
 */
const REFUSED_PUSH = 1;
/** Git's exit code of "remote get-url". It is 128 when git cannot read the repository. */
const NO_SUCH_REMOTE = 2;
/** Unlike "github-work" or "github.com-work". */
const DOMAIN_NAME = /\.[a-z]+$/;
/** Pushes with git, and keeps the merge request on the service that the remote "origin" points to. */
export class GitMergeRequests implements MergeRequestProvider {
  private readonly logins = new GitLogins();

  constructor(private readonly env: NodeJS.ProcessEnv) {}

  async findByWorkItem(item: WorkItem): Promise<MergeRequestInfo | null> {
    const stored = storedRequest(item);
    const { worktreePath, branchName: branch } = item;
    if (!worktreePath || !branch) return stored;
    const address = await originOf(worktreePath).catch((error) => {
      const isMissing = error instanceof ProgramFailure && error.exitCode === NO_SUCH_REMOTE;
      const advice = isMissing ? '。请为项目添加 origin 远程仓库' : `：\n${messageOf(error)}`;
      throw new Error(`无法读取任务 Git remote，停止 MR 查询${advice}`);
    });
    const remote = await this.remoteAt(address);
    if (!remote) throw new Error('无法解析任务 Git remote，停止 MR 查询。请将 origin 设为 https:// 或 git@ 开头的地址');
    const target = item.targetBranch?.trim() || null;
    // A branch that was taken over may have ended requests of earlier runs. On any other, an ended request is this
    // run's own, even when the host was killed before it could store the address.
    const ended = item.mrUrl ? 'all' : item.detail.executionBranchMode === 'reuse' ? 'none' : 'recent';
    const query = { project: remote.project, branch, target, ended } as const;
    const hosting = this.hostingOf(remote, worktreePath);
    const found = await hosting.find(query);
    if (found || !stored || target === null) return found ?? stored;
    const retargeted = await hosting.find({ ...query, target: null });
    return retargeted?.id === stored.id || retargeted?.url === stored.url ? retargeted : stored;
  }

  sync(item: WorkItem): Promise<MergeRequestInfo | null> {
    return this.findByWorkItem(item);
  }

  async push(item: WorkItem): Promise<void> {
    const { branchName } = item;
    if (!branchName) throw new Error('WorkItem 缺少 Branch');
    const worktree = worktreeOf(item);
    // A short name would go where git's settings for the branch or the remote say, which may be the target branch.
    const ref = `refs/heads/${branchName}`;
    const push = async (...options: string[]) => {
      const args = [...options, '--set-upstream', 'origin', `${ref}:${ref}`];
      await this.logins.push(item, worktree, args, PUSH_LIMIT_MS).catch((error) => Promise.reject(refusalOf(error)));
    };
    try {
      await push();
    } catch (error) {
      if (error instanceof UndeliverableError || lacksLogin(error)) throw error;
      const missing = await findMissingCommit(worktree, branchName);
      if (!missing) throw error;
      if (!(await hadCommit(worktree, branchName, missing))) {
        throw new UndeliverableError(
          `远程分支 ${branchName} 有本地没有的提交，无法推送。请继续执行，由员工合并 origin/${branchName} 后自动交付`,
        );
      }
      // The employee has amended or rebased its own commits. Nobody else has pushed since then.
      await push(`--force-with-lease=${ref}:${missing}`);
    }
  }

  async create(item: WorkItem, title: string, description: string): Promise<MergeRequestInfo> {
    const { worktreePath, branchName: branch } = item;
    if (!worktreePath || !branch) throw new Error('WorkItem 缺少 Worktree 或 Branch');
    await this.push(item);
    const address = await originOf(worktreePath);
    const remote = await this.remoteAt(address);
    if (!remote) throw new Error(`无法解析 Git remote: ${remoteForDisplay(address)}`);
    const target = item.targetBranch?.trim() || (await this.defaultTargetBranch(worktreePath));
    return this.hostingOf(remote, worktreePath).create({ project: remote.project, branch, target, title, description });
  }

  private async remoteAt(address: string): Promise<OriginRemote | null> {
    const remote = parseOriginRemote(address);
    if (!remote || !address.trim().startsWith('git@')) return remote;
    const host = await sshHostOf(remote.host);
    const service = [cnbHost(this.env), this.githubHost()].find((known) => host === known || host === `ssh.${known}`);
    // Of a real name, ssh may know another address that answers no requests.
    return { ...remote, host: service ?? (DOMAIN_NAME.test(remote.host) ? remote.host : host) };
  }

  private githubHost(): string {
    return this.env.VELMOR_GITHUB_HOST || 'github.com';
  }

  private hostingOf({ host }: OriginRemote, worktree: string): CodeHosting {
    const { VELMOR_CNB_API_URL, VELMOR_GITLAB_API_URL } = this.env;
    if (host === cnbHost(this.env)) {
      const base = VELMOR_CNB_API_URL || `https://api.${host}`;
      return new CnbHosting(base.replace(/\/$/, ''), () => this.cnbToken(host));
    }
    const github = this.githubHost();
    if (host.replace(/^www\./, '') === github) return new GithubHosting(github, worktree);
    const base = VELMOR_GITLAB_API_URL || `https://${host}/api/v4`;
    return new GitlabHosting(base.replace(/\/$/, ''), () => this.gitlabToken(host));
  }

  /** An empty variable hides those after it, and leaves the token to git. */
  private async cnbToken(host: string): Promise<string | undefined> {
    const { VELMOR_CNB_TOKEN, CNB_TOKEN, VELMOR_GITLAB_TOKEN } = this.env;
    return (VELMOR_CNB_TOKEN ?? CNB_TOKEN ?? VELMOR_GITLAB_TOKEN) || gitCredentialPassword(host);
  }

  /** An empty variable means no token: only when none is set is git asked. */
  private async gitlabToken(host: string): Promise<string | undefined> {
    const { VELMOR_GITLAB_TOKEN, GITLAB_TOKEN, GITLAB_PRIVATE_TOKEN } = this.env;
    return VELMOR_GITLAB_TOKEN ?? GITLAB_TOKEN ?? GITLAB_PRIVATE_TOKEN ?? gitCredentialPassword(host);
  }

  private async defaultTargetBranch(worktree: string): Promise<string> {
    const known = (await recordedDefaultBranch(worktree)) || this.env.VELMOR_GITLAB_TARGET_BRANCH;
    return known || (await findDefaultBranch(worktree)) || 'main';
  }
}

function worktreeOf(item: WorkItem): string {
  if (!item.worktreePath) throw new Error('WorkItem 缺少 Worktree 路径');
  return item.worktreePath;
}

function refusalOf(error: unknown): unknown {
  if (lacksLogin(error) || !(error instanceof ProgramFailure) || error.exitCode !== REFUSED_PUSH) return error;
  // A hook says on its standard output which of the project's checks has failed.
  const reason = [error.output, error.message].filter(Boolean).join('\n');
  return new RefusedError(reason, '推送被拒绝。请继续执行，由员工处理后自动交付');
}

/** The last commit of the remote branch, if the local one lacks it. Git reports this only in the user's language. */
async function findMissingCommit(worktree: string, branch: string): Promise<string | null> {
  const remote = `refs/remotes/origin/${branch}`;
  try {
    // The employee can then merge it by this name.
    await fetchBranch(worktree, branch, remote, { timeoutMs: PUSH_LIMIT_MS, isSilent: true });
    if (await isCommitOnHead(worktree, remote, `refs/heads/${branch}`)) return null;
    return await runGit(worktree, ['rev-parse', remote]);
  } catch {
    return null;
  }
}

/** Whether the local branch has ended with this commit before. */
async function hadCommit(worktree: string, branch: string, commit: string): Promise<boolean> {
  const earlier = await runGit(worktree, ['log', '--walk-reflogs', '--format=%H', `refs/heads/${branch}`, '--']);
  return earlier.split('\n').includes(commit);
}

/** The host that a name stands for in the user's ssh configuration, such as "github-work" for a second account. */
async function sshHostOf(name: string): Promise<string> {
  const settings = await runProgram('ssh', ['-G', '--', name]).catch(() => '');
  return /^hostname (\S+)$/m.exec(settings)?.[1]?.toLowerCase() ?? name;
}

function originOf(worktree: string): Promise<string> {
  return runGit(worktree, ['remote', 'get-url', 'origin']);
}

/** The request as the item knows it. */
function storedRequest({ mrId, mrUrl, mrStatus, pipelineStatus, reviewStatus }: WorkItem): MergeRequestInfo | null {
  if (!mrUrl) return null;
  const url = withCurrentCnbPath(mrUrl);
  const status = isRequestStatus(mrStatus) ? mrStatus : 'open';
  return { id: mrId || url, url, status, pipelineStatus, reviewStatus };
}

/** Older items hold addresses that CNB no longer serves. */
function withCurrentCnbPath(url: string): string {
  if (!url.startsWith(`https://${cnbHost()}/`) || url.includes('/-/pulls/')) return url;
  return url.replace(/\/pulls\/(\d+\/?(?:[?#].*)?)$/, '/-/pulls/$1');
}
