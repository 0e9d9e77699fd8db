import type { MergeRequestBinding } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { isRecord } from '@velmor/shared/is-record';
import { callMcpTool } from '../project/mcp-tool-call.ts';
import { isRequestStatus, type MergeRequestInfo, type MergeRequestProvider } from './merge-request-provider.ts';
import { normalizePipelineStatus } from './pipeline-status.ts';

const MAX_ID_CHARACTERS = 200;
const MAX_URL_CHARACTERS = 2000;
const PIPELINE_STATES: unknown[] = [null, 'passed', 'failed', 'running', 'skipped', 'unknown'];
const REVIEW_STATES: unknown[] = [null, 'approved', 'changes_requested', 'conflict', 'pending'];

/** Merge requests through tools of an MCP server that the project names. Git still pushes. */
export class McpMergeRequests implements MergeRequestProvider {
  constructor(
    private readonly binding: MergeRequestBinding,
    private readonly git: Pick<MergeRequestProvider, 'push'>,
  ) {}

  async findByWorkItem(item: WorkItem): Promise<MergeRequestInfo | null> {
    const found = validateMcpMergeRequest(await this.call(this.binding.findTool, item), item);
    // On a branch that was taken over, it belongs to an earlier run.
    const isEarlier = found?.status === 'closed' && !item.mrUrl && item.detail.executionBranchMode === 'reuse';
    return isEarlier ? null : found;
  }

  push(item: WorkItem): Promise<void> {
    return this.git.push(item);
  }

  async create(item: WorkItem, title: string, description: string): Promise<MergeRequestInfo> {
    await this.push(item);
    // The server recognises a repeated request by this key. A request that follows a merged one gets another key.
    const former = item.mrId ? `:${item.mrId}` : '';
    const idempotencyKey = `mr:${item.id}:${item.currentExecutionId ?? 'legacy'}${former}`;
    const answer = await this.call(this.binding.createTool, item, { title, description, idempotencyKey });
    const request = validateMcpMergeRequest(answer, item);
    if (!request) throw new Error('创建 MR 未返回实际结果');
    return request;
  }

  async sync(item: WorkItem): Promise<MergeRequestInfo | null> {
    const { syncTool, findTool } = this.binding;
    const request = validateMcpMergeRequest(await this.call(syncTool ?? findTool, item), item);
    if (!request && item.mrUrl) throw new Error('MR MCP 未找到当前已绑定 MR，保留原记录等待恢复');
    return request;
  }

  async readContext(item: WorkItem): Promise<unknown> {
    const { connection, contextTool: tool } = this.binding;
    if (!tool || !item.mrUrl || !item.worktreePath) return undefined;
    const options = { cwd: item.worktreePath, readOnly: true };
    return callMcpTool({ connection, tool }, mergeRequestToolArguments(item), options);
  }

  private async call(tool: string, item: WorkItem, more: object = {}): Promise<unknown> {
    if (!item.worktreePath || !item.branchName) throw new Error('MR MCP 缺少任务 Worktree 或分支');
    const { connection } = this.binding;
    const input = { ...mergeRequestToolArguments(item), ...more };
    return callMcpTool({ connection, tool }, input, { cwd: item.worktreePath });
  }
}

function mergeRequestToolArguments(item: WorkItem): Record<string, unknown> {
  return {
    workItemId: item.id,
    executionId: item.currentExecutionId ?? item.id,
    sourceKey: item.sourceKey,
    sourceBranch: item.branchName,
    targetBranch: item.targetBranch,
    commit: item.latestCommitSha,
    mergeRequestId: item.mrId,
    mergeRequestUrl: item.mrUrl,
  };
}

/** Reads a tool's answer, which is null when there is no request. */
export function validateMcpMergeRequest(result: unknown, item: WorkItem): MergeRequestInfo | null {
  if (result === null) return null;
  if (!isRecord(result)) throw new Error('MCP MR 结果必须为对象或 null');
  const { id: given, url: address, status, reviewStatus = null } = result;
  const id = typeof given === 'string' || typeof given === 'number' ? String(given) : '';
  if (!id.trim() || id.length > MAX_ID_CHARACTERS || typeof address !== 'string') {
    throw new Error('MCP MR 缺少有效 id 或 url');
  }
  const url = checkedAddress(address);
  const { sourceBranch, targetBranch } = result;
  const isExpected = !item.targetBranch || targetBranch === item.targetBranch;
  // A reviewer may have changed the target of the item's own request.
  const isRetargeted = !isExpected && id === item.mrId && typeof targetBranch === 'string' && targetBranch !== '';
  if (sourceBranch !== item.branchName || !(isExpected || isRetargeted)) {
    throw new Error('MCP MR 分支与当前任务不一致');
  }
  if (!isRequestStatus(status)) throw new Error('MCP MR 状态不合法');
  const pipelineStatus = normalizePipelineStatus(result.pipelineStatus);
  if (!PIPELINE_STATES.includes(pipelineStatus)) throw new Error('MCP CI 状态不合法');
  if (!REVIEW_STATES.includes(reviewStatus)) throw new Error('MCP 审核状态不合法');
  const info = { id, url, status, pipelineStatus, reviewStatus, ...(isRetargeted && { targetBranch }) };
  return info as MergeRequestInfo;
}

function checkedAddress(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : null;
  const valid =
    url &&
    ['http:', 'https:'].includes(url.protocol) &&
    !url.username &&
    !url.password &&
    url.href.length <= MAX_URL_CHARACTERS;
  if (!valid) throw new Error('MCP MR URL 不合法');
  return url.href;
}
