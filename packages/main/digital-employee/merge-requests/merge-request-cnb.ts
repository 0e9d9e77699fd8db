/*
 * Finds and opens pull requests through CNB's web API. A search pages through the project's list,
 * picks the branch's request here and converts the record to a `MergeRequestInfo`; a creation
 * posts one body and converts the answer the same way. A refused, malformed or overlong list makes
 * the search throw instead of returning null, because a caller may take null as leave to open a
 * request.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText } from '../../core/base/json-texts.ts';
import { cnbHost } from '../store/cnb-host.ts';
import {
  type BranchQuery,
  type CodeHosting,
  creationFailure,
  missingToken,
  type RequestProposal,
  searchFailure,
} from './code-hosting.ts';
import { askHosting } from './hosting-request.ts';
import type { MergeRequestInfo } from './merge-request-provider.ts';
import { normalizePipelineStatus } from './pipeline-status.ts';

const PAGE_SIZE = 100;
/**
 * With 100 requests a page, a search covers at most 5,000 of them.
 */
const MAX_PAGES = 50;
const TOKEN_VARIABLE = 'VELMOR_CNB_TOKEN';
const ACCEPT = 'application/vnd.cnb.api+json';
/**
 * Compared with lower-cased text, so entries must be in lower case.
 */
const CONFLICTS = ['conflict', 'conflicted', 'cannot_be_merged', 'dirty'];

/** Merge requests of the service CNB. */
export class CnbHosting implements CodeHosting {
  /**
   * The token is a function, called anew by each `find` and `create`. `apiBase` must not end with
   * a slash, because `pullsOf` adds one.
   */
  constructor(
    private readonly apiBase: string,
    private readonly token: () => Promise<string | undefined>,
  ) {}

  async find(query: BranchQuery): Promise<MergeRequestInfo | null> {
    const token = await this.token();
    if (!token) throw missingToken(TOKEN_VARIABLE);
    const { project, ended } = query;
    for (let page = 1; page <= MAX_PAGES; page++) {
      const pulls = await this.listPage(project, ended === 'all' ? 'all' : 'open', page, token);
      const match = matchingRequest(pulls, query);
      if (match) return match;
      // A page that is not full is the last one. With 230 open requests, the pages hold 100, 100
      // and 30, and the third ends the search.
      if (pulls.length < PAGE_SIZE) {
        // The service cannot search by branch, and a large project has thousands of ended requests.
        return ended === 'recent' ? matchingRequest(await this.listPage(project, 'all', 1, token), query) : null;
      }
    }
    // Reached only after 50 full pages without a match, when later pages may still hold the
    // request.
    throw new Error('CNB MR 查询超过分页上限，停止创建以避免重复');
  }

  async create({ project, branch, target, title, description }: RequestProposal): Promise<MergeRequestInfo> {
    const token = await this.token();
    if (!token) throw new Error('未配置 CNB Pull Request Token（Git credential 或 VELMOR_GITLAB_TOKEN）');
    const { ok, status, data, excerpt } = await askHosting(this.pullsOf(project), {
      headers: headersFor(token),
      body: { head: branch, base: target, title, body: description, head_repo: project },
      token,
    });
    // Statuses 400, 403, 404 and 422 become a `RefusedError`; others, such as 500, stay a plain
    // error.
    if (!ok) throw creationFailure(`创建 CNB Pull Request 失败 (HTTP ${status}): ${excerpt}`, status);
    return required(cnbPullRequestInfo(project, data), 'CNB Pull Request 响应缺少 number');
  }

  /** Sorted by the last change, newest first. */
  private async listPage(project: string, state: 'all' | 'open', page: number, token: string): Promise<unknown[]> {
    const url = this.pullsOf(project);
    const query = { page: String(page), page_size: String(PAGE_SIZE), state, order_by: '-updated_at' };
    url.search = String(new URLSearchParams(query));
    const { ok, status, data } = await askHosting(url, { headers: headersFor(token), token });
    if (!ok) throw searchFailure(status, TOKEN_VARIABLE);
    // A successful answer that is no JSON list must not pass for an empty one, which would mean
    // that no request exists.
    if (!Array.isArray(data)) throw new Error('CNB MR 查询结果不合法');
    return data;
  }

  private pullsOf(project: string): URL {
    // Encoding turns "group/app" into "group%2Fapp", which keeps the project in a single path
    // segment.
    return new URL(`${this.apiBase}/${encodeURIComponent(project)}/-/pulls`);
  }
}

/** Null for a record without a number. */
function cnbPullRequestInfo(project: string, pull: unknown): MergeRequestInfo | null {
  const fields = fieldsOf(pull);
  const { number, state, mergeable, conflicts, has_conflicts, mergeable_state, merge_status } = fields;
  if (typeof number !== 'number' && !firstText(number)) return null;
  const conflict =
    mergeable === false ||
    conflicts === true ||
    has_conflicts === true ||
    CONFLICTS.includes(firstText(mergeable_state, merge_status).toLowerCase());
  // Merged wins over closed, and both win over a conflict, so an ended request keeps its ended
  // status even if its record still reports a conflict.
  const merged = fields.is_merged === true || state === 'merged';
  return {
    id: String(number),
    url: `https://${cnbHost()}/${project}/-/pulls/${number}`,
    status: merged ? 'merged' : state === 'closed' ? 'closed' : conflict ? 'conflict' : 'open',
    pipelineStatus: normalizePipelineStatus(fields.pipeline_status ?? fields.head_pipeline ?? fields.checks),
    reviewStatus: conflict ? 'conflict' : null,
    targetBranch: firstText(fieldsOf(fields.base).ref).replace(/^refs\/heads\//, '') || undefined,
  };
}

/** Throws when a request does not name its target: ignoring it could open a second request. */
function matchingRequest(pulls: unknown[], { project, branch, target }: BranchQuery): MergeRequestInfo | null {
  const candidates = pulls.filter((pull) => isBranch(fieldsOf(fieldsOf(pull).head).ref, branch));
  const targetOf = (pull: unknown) => fieldsOf(fieldsOf(pull).base).ref;
  // Only requests of this branch are checked. One without a target elsewhere in the list does no
  // harm.
  if (target !== null && !candidates.every(targetOf)) throw new Error('CNB MR 缺少目标分支信息，停止创建');
  // A branch that is used again has earlier requests, and a new comment moves one of them to the front.
  const numberOf = (pull: unknown) => Number(fieldsOf(pull).number ?? Number.POSITIVE_INFINITY);
  // The highest number wins: of 12 and 40, it is 40. A record without a number counts as infinite
  // and comes first, so that `required` throws instead of an older request being returned.
  const [match] = candidates
    .filter((pull) => target === null || isBranch(targetOf(pull), target))
    .toSorted((a, b) => numberOf(b) - numberOf(a));
  return match === undefined ? null : required(cnbPullRequestInfo(project, match), 'CNB MR 查询结果缺少编号');
}

/**
 * Accepts the short and the full form of a ref. "main" matches "refs/heads/main" but not
 * "feature/main".
 */
function isBranch(ref: unknown, branch: string): boolean {
  return ref === branch || ref === `refs/heads/${branch}`;
}

function headersFor(token: string): Record<string, string> {
  return { Authorization: `Bearer ${token}`, Accept: ACCEPT };
}

function required(info: MergeRequestInfo | null, failure: string): MergeRequestInfo {
  if (!info) throw new Error(failure);
  return info;
}
