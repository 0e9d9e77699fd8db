/*
 * Connects the actions of the task pages to `WorkTasks` and `TaskWorkspaces`. The handlers check
 * and convert the parameters before they call either one: a missing mandatory text ends in a
 * `Refusal`, while optional texts and page numbers are passed on in a usable form.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { textsOf, trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { serving } from '../../core/channel/request-handlers.ts';
import type { TaskWorkspaces } from './task-workspaces.ts';
import type { WorkTasks } from './work-tasks.ts';

export interface TaskActionNeeds {
  tasks: WorkTasks;
  workspaces: TaskWorkspaces;
  log: Logger;
}

/** The actions of the task pages. */
export function registerTaskActions(actions: ActionDispatcher, { tasks, workspaces, log }: TaskActionNeeds): void {
  const serve = serving(actions, 'WorkTasks', log);

  serve('work:startTask', '启动任务失败', ({ prompt, workspaceId, workingDir }) => {
    return tasks.start(required(prompt, '任务内容不能为空'), trimmedText(workspaceId), trimmedText(workingDir));
  });
  serve('work:sendMessage', '发送消息失败', (params) =>
    tasks.send(taskIdOf(params), required(params.message, '消息内容不能为空')),
  );
  serve('work:cancelTask', '停止任务失败', (params) => tasks.cancel(taskIdOf(params)));
  serve('work:deleteTask', '删除任务失败', (params) => tasks.delete(taskIdOf(params)));
  // Without usable numbers the list starts at page 1 with 20 tasks.
  serve('work:getTaskList', '获取任务列表失败', async ({ workspaceId, page, pageSize }) => ({
    tasks: await tasks.list(trimmedText(workspaceId), countOr(page, 1), countOr(pageSize, 20)),
  }));
  serve('work:getTask', '获取任务失败', async (params) => ({ task: await tasks.open(taskIdOf(params)) }));
  // Just a literal true grants or remembers; a missing value, 1 or 'true' counts as false.
  serve('work:respondPermission', '回复权限请求失败', (params) =>
    tasks.respondPermission(requestIdOf(params), params.granted === true, params.remember === true),
  );
  serve('work:respondQuestion', '回复问题失败', (params) => {
    const { answers } = params;
    // Anything but an array rejects the question, while an empty array still counts as an answer.
    const answer = Array.isArray(answers) ? { answers: answers.map(textsOf) } : { rejected: true as const };
    return tasks.respondQuestion(requestIdOf(params), answer);
  });

  serve('work:getWorkspaces', '获取工作区列表失败', () => workspaces.list());
  serve('work:createWorkspace', '创建工作区失败', ({ path, name, description }) => {
    // Both checks share this text, so the user reads the same message whichever field is missing.
    const texts = '请填写工作区名称和路径';
    return workspaces.create(required(path, texts), required(name, texts), trimmedText(description));
  });
  serve('work:updateWorkspace', '更新工作区失败', ({ id, updates }) => {
    // The name is mandatory even if just the description is to change.
    const { name, description } = fieldsOf(updates);
    return workspaces.update(
      required(id, '工作区不存在'),
      required(name, '工作区名称不能为空'),
      trimmedText(description),
    );
  });
  serve('work:deleteWorkspace', '删除工作区失败', ({ id }) => workspaces.delete(required(id, '工作区不存在')));
}

const taskIdOf = ({ taskId }: { taskId?: unknown }) => required(taskId, '任务不存在');
const requestIdOf = ({ requestId }: { requestId?: unknown }) => required(requestId, '请求不存在');

/**
 * Returns the result of `trimmedText` instead of the value itself, and throws `missing` as a
 * `Refusal` if that is empty.
 */
function required(value: unknown, missing: string): string {
  const text = trimmedText(value);
  if (text === '') throw new Refusal(missing);
  return text;
}

/**
 * Accepts positive integers: 3 stays 3, but 0, -1, 2.5 and '3' all give `usual`.
 */
function countOr(value: unknown, usual: number): number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : usual;
}
