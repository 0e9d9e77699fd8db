import { type MergeRequestInfo, RefusedError } from './merge-request-provider.ts';

/** Answers that stay the same until somebody changes the request, the project or the user's rights. */
const LASTING_REFUSALS = [400, 403, 404, 422];

/** Asks for the merge requests between a task branch and its target. */
export interface BranchQuery {
  project: string;
  branch: string;
  /** Null for any. */
  target: string | null;
  /** Which merged and closed requests count too. "recent" may leave out old ones. */
  ended: 'none' | 'recent' | 'all';
}

export interface RequestProposal {
  project: string;
  branch: string;
  target: string;
  title: string;
  description: string;
}

/** A service that holds merge requests. */
export interface CodeHosting {
  find(query: BranchQuery): Promise<MergeRequestInfo | null>;
  create(proposal: RequestProposal): Promise<MergeRequestInfo>;
}

/**
 * The error for a search that the service has refused. Git may have stored the password of an account, with which it can
 * push, but which the API does not take.
 * @param tokenVariable The environment variable that can hold a token for the service.
 */
export function searchFailure(status: number, tokenVariable: string): Error {
  const advice =
    status === 401 || status === 403
      ? `。访问令牌无效或没有 API 权限，${tokenAdvice(tokenVariable)}`
      : status === 404
        ? '。请确认访问令牌有权访问该项目，且 origin 的代码托管服务受支持（GitHub、GitLab 或 CNB）'
        : '';
  return new Error(`查询 MR 失败（HTTP ${status}）${advice}`);
}

export function missingToken(tokenVariable: string): Error {
  return new Error(`缺少代码托管查询授权。${tokenAdvice(tokenVariable)}`);
}

function tokenAdvice(variable: string): string {
  return `请设置环境变量 ${variable}，或让 git 保存该服务的访问令牌`;
}

/** The error for a merge request that the service did not open. */
export function creationFailure(reason: string, status: number): Error {
  return LASTING_REFUSALS.includes(status) ? creationRefusal(reason) : new Error(reason);
}

export function creationRefusal(reason: string): RefusedError {
  return new RefusedError(reason, '代码托管服务拒绝创建 MR。请处理以下原因后继续执行');
}

/** Whether a service's answer gives an address that a window may open. */
export function isWebAddress(value: unknown): value is string {
  return typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value);
}
