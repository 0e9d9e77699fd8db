/* Prompts into a session that belongs to a digital employee's work item. */
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import { digitalEmployeeClient } from '../../../../digital-employee/model/digital-employee-client.ts';
import { pause } from '../pause.ts';
import type { SessionWorkItem } from '../runtime-state.ts';
import type { SessionStore } from '../session-store.ts';

const WORK_ITEM_POLL_MS = 5000;

interface FollowUp {
  item: SessionWorkItem;
  /** "" when the host has no agent ready for the employee. */
  agent: string;
  learningContext: string;
}

/** Keeps `digitalEmployeeWorkItem` current until the session turns out to have none, or is closed. */
export async function pollWorkItem(store: SessionStore): Promise<void> {
  while (!store.closed.aborted) {
    const item = await findWorkItem(store);
    const { digitalEmployeeWorkItem: known, workItemRead } = store.state;
    if (!workItemRead || JSON.stringify(item) !== JSON.stringify(known)) {
      store.update({ digitalEmployeeWorkItem: item, workItemRead: true });
    }
    if (!item) return;
    await pause(WORK_ITEM_POLL_MS, store.closed);
  }
}

/** Has the host reopen the session's work item for a further prompt. Null if it has none any more. */
export async function prepareFollowUp(store: SessionStore): Promise<FollowUp | null> {
  const { code, msg, data } = await digitalEmployeeClient.prepareSessionFollowUp(store.workspaceId, store.sessionId);
  if (code !== 0) throw new Error(msg || '无法恢复数字员工任务上下文');
  return data?.item ? { item: data.item, agent: data.agent ?? '', learningContext: data.learningContext } : null;
}

export function employeeFollowUpBody(
  item: SessionWorkItem,
  { tools: _dropped, ...body }: PromptBody,
  agent: string,
  learningContext: string,
): PromptBody {
  const system = [buildEmployeeTaskSystemText(item, body.system), learningContext].filter(Boolean).join('\n\n');
  return { ...body, agent, system };
}

function buildEmployeeTaskSystemText(item: SessionWorkItem, system = ''): string {
  const { sourceKey, branchName, worktreePath, deliveryMode } = item;
  const managed = `[SYSTEM] 这是Velmor数字员工托管任务 ${sourceKey}。`;
  const inWorktree = [
    managed,
    `继续在当前 Worktree 和分支 ${branchName ?? ''} 上工作。`,
    '需要修改代码时，请完成测试并创建本地提交。',
    '不要执行 git push，不要创建或更新 MR；会话结束后由Velmor推送当前分支并更新已有 MR。',
    '最终请输出：问题定位、解决方案、验证结果、提交 SHA（如有）。',
  ];
  const research = [
    managed,
    '这是仅调研任务：请只分析并输出结论，不要修改文件、提交代码、推送分支或创建 MR。',
    '用户需要修改代码时，请说明应新建“代码交付”任务。',
    '最终请输出：问题、解决方案。',
  ];
  // Without a worktree, a commit would go to the user's own branch, with whatever the user has staged.
  const inWorkspace = [
    managed,
    '继续在用户的项目目录中工作。',
    '需要修改文件时，请完成测试，修改保留在文件中即可。',
    '不要暂存或提交，不要切换分支，不要执行 git push，不要创建 MR。技能中与此不同的要求不适用。',
    '最终请输出：问题定位、解决方案、验证结果。',
  ];
  const delivered = deliveryMode === 'RESEARCH' ? research : inWorktree;
  const task = (worktreePath ? delivered : inWorkspace).join('\n');
  return system.trim() ? `${system.trim()}\n\n${task}` : task;
}

/** A failure counts as no work item. */
export async function findWorkItem({ workspaceId, sessionId }: SessionStore): Promise<SessionWorkItem | null> {
  const answer = await digitalEmployeeClient.getWorkItemBySession(workspaceId, sessionId).catch(() => null);
  return (answer?.code === 0 && answer.data?.item) || null;
}
