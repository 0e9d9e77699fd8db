import { fieldsOf } from '@velmor/shared/is-record';
import { firstText } from '../../core/base/json-texts.ts';
import {
  type BranchQuery,
  type CodeHosting,
  creationFailure,
  isWebAddress,
  missingToken,
  type RequestProposal,
  searchFailure,
} from './code-hosting.ts';
import { askHosting } from './hosting-request.ts';
import type { MergeRequestInfo } from './merge-request-provider.ts';
import { normalizePipelineStatus } from './pipeline-status.ts';

const TOKEN_VARIABLE = 'VELMOR_GITLAB_TOKEN';
/** "unchecked" is none of them: so GitLab calls every request after a push, until it has tested the merge. */
const CONFLICTS = ['cannot_be_merged', 'conflict'];

/** Merge requests of a server that speaks version 4 of the GitLab API. */
export class GitlabHosting implements CodeHosting {
  constructor(
    private readonly apiBase: string,
    private readonly token: () => Promise<string | undefined>,
  ) {}

  async find({ project, branch, target, ended }: BranchQuery): Promise<MergeRequestInfo | null> {
    const token = await this.token();
    if (!token) throw missingToken(TOKEN_VARIABLE);
    const url = this.requestsOf(project);
    url.search = String(
      new URLSearchParams({
        state: ended === 'none' ? 'opened' : 'all',
        source_branch: branch,
        ...(target !== null && { target_branch: target }),
        per_page: '1',
        // A list alone makes GitLab test no merge, and a conflict would stay unknown until somebody opens the page.
        with_merge_status_recheck: 'true',
      }),
    );
    const { ok, status, data } = await askHosting(url, {
      headers: { 'PRIVATE-TOKEN': token, Accept: 'application/json' },
      token,
    });
    if (!ok) throw searchFailure(status, TOKEN_VARIABLE);
    if (!Array.isArray(data)) throw new Error('GitLab MR 列表不合法');
    return data.length > 0 ? requestInfo(data[0]) : null;
  }

  async create({ project, branch, target, title, description }: RequestProposal): Promise<MergeRequestInfo> {
    const token = await this.token();
    if (!token) throw new Error('未配置 GitLab MR Token（VELMOR_GITLAB_TOKEN）');
    const { ok, status, data, excerpt } = await askHosting(this.requestsOf(project), {
      headers: { 'PRIVATE-TOKEN': token },
      body: { source_branch: branch, target_branch: target, title, description },
      token,
    });
    if (!ok) throw creationFailure(`创建 GitLab MR 失败 (HTTP ${status}): ${excerpt}`, status);
    const { web_url: url, iid, state } = fieldsOf(data);
    if (!isWebAddress(url)) throw new Error('GitLab MR 响应缺少 web_url');
    return {
      id: idOf(iid, url),
      url,
      status: state === 'merged' ? 'merged' : 'open',
      pipelineStatus: null,
      reviewStatus: null,
      targetBranch: target,
    };
  }

  private requestsOf(project: string): URL {
    return new URL(`${this.apiBase}/projects/${encodeURIComponent(project)}/merge_requests`);
  }
}

function requestInfo(request: unknown): MergeRequestInfo {
  const { web_url: url, iid, state, sha, target_branch, merged_at, ...fields } = fieldsOf(request);
  const { detailed_merge_status, merge_status, head_pipeline } = fields;
  if (!isWebAddress(url)) throw new Error('GitLab MR 查询结果缺少 URL');
  const conflict = CONFLICTS.includes(firstText(detailed_merge_status, merge_status).toLowerCase());
  const merged = Boolean(merged_at) || state === 'merged';
  return {
    id: idOf(iid, url),
    url,
    status: merged ? 'merged' : state === 'closed' ? 'closed' : conflict ? 'conflict' : 'open',
    pipelineStatus: normalizePipelineStatus(head_pipeline),
    reviewStatus: conflict ? 'conflict' : null,
    headCommit: firstText(sha) || undefined,
    targetBranch: firstText(target_branch) || undefined,
  };
}

function idOf(iid: unknown, url: string): string {
  return typeof iid === 'number' ? String(iid) : firstText(iid, url);
}
