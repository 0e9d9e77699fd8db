/*
 * Sends task and workspace requests to the host over the page bridge and gives callers plain
 * values instead of reply envelopes. Every method hands its request to one of two helpers:
 * accepted reduces the reply to a boolean, dataOf to its data or null. Nothing is cached here, so
 * a caller must keep what it receives.
 */
import type { ActionResult } from '@velmor/shared/action-message';
import type { WorkTaskAnswer } from '@velmor/shared/actions/work-task';
import { callHost } from '../../shell/host/page-bridge.ts';

interface TaskListQuery {
  page?: number;
  pageSize?: number;
  workspaceId?: string;
}

/**
 * The host's tasks and their workspaces. A refusal shows a toast, and the call returns null, false or an empty list.
 */
export const workTaskApi = {
  startTask: (prompt: string, workingDir?: string, workspaceId?: string) =>
    dataOf(callHost('work:startTask', { prompt, workingDir, workspaceId })),
  cancelTask: (taskId: string) => accepted(callHost('work:cancelTask', { taskId })),
  sendMessage: (taskId: string, message: string) => accepted(callHost('work:sendMessage', { taskId, message })),
  getTaskList: ({ page = 1, pageSize = 20, workspaceId }: TaskListQuery = {}) =>
    dataOf(callHost('work:getTaskList', { page, pageSize, workspaceId })),
  // Unwraps the task from its envelope, so a refusal and a reply without a task both end as null.
  getTask: async (taskId: string) => (await dataOf(callHost('work:getTask', { taskId })))?.task ?? null,
  deleteTask: (taskId: string) => accepted(callHost('work:deleteTask', { taskId })),

  respondPermission: (requestId: string, granted: boolean, remember: boolean) =>
    accepted(callHost('work:respondPermission', { requestId, granted, remember })),
  respondQuestion: (requestId: string, answer: WorkTaskAnswer) =>
    accepted(callHost('work:respondQuestion', { requestId, ...answer })),

  createWorkspace: (name: string, path: string, description?: string) =>
    dataOf(callHost('work:createWorkspace', { name, path, description })),
  getWorkspaces: async () => (await dataOf(callHost('work:getWorkspaces'))) ?? [],
  updateWorkspace: (id: string, updates: { name: string; description?: string }) =>
    dataOf(callHost('work:updateWorkspace', { id, updates })),
  deleteWorkspace: (id: string) => accepted(callHost('work:deleteWorkspace', { id })),
};

async function accepted(request: Promise<{ code: number }>): Promise<boolean> {
  return (await request).code === 0;
}

/**
 * Null alone does not prove a refusal, because a reply with code 0 but no data gives null too. A
 * rejected request is not caught and rejects for the caller.
 */
async function dataOf<Data>(request: Promise<ActionResult<Data> | ActionResult<null>>): Promise<Data | null> {
  const { code, data } = await request;
  return code === 0 ? (data ?? null) : null;
}
