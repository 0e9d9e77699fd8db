import type { WorkTaskActions } from '@velmor/shared/actions/work-task';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { textsOf, trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, resultOf } from '../../core/channel/action-results.ts';
import type { TaskWorkspaces } from './task-workspaces.ts';
import type { WorkTasks } from './work-tasks.ts';

export interface TaskActionNeeds {
  tasks: WorkTasks;
  workspaces: TaskWorkspaces;
  log: Logger;
}

type Params = Record<string, unknown>;
type DataOf<Name extends keyof WorkTaskActions> = NonNullable<WorkTaskActions[Name]['reply']['data']>;

/** The actions of the task pages. */
export function registerTaskActions(actions: ActionDispatcher, { tasks, workspaces, log }: TaskActionNeeds): void {
  const answering =
    <Data>(fallback: string, run: (params: Params) => Data | Promise<Data>) =>
    (params: unknown) =>
      resultOf(
        () => run(fieldsOf(params)),
        fallback,
        (error) => log.error(`[WorkTasks] ${fallback}:`, error),
      );
  const done = (work: Promise<void>) => work.then(() => null);

  actions.on(
    'work:startTask',
    answering('启动任务失败', ({ prompt, workspaceId, workingDir }): Promise<DataOf<'work:startTask'>> => {
      return tasks.start(required(prompt, '任务内容不能为空'), trimmedText(workspaceId), trimmedText(workingDir));
    }),
  );
  actions.on(
    'work:sendMessage',
    answering('发送消息失败', (params) =>
      done(tasks.send(taskIdOf(params), required(params.message, '消息内容不能为空'))),
    ),
  );
  actions.on(
    'work:cancelTask',
    answering('停止任务失败', (params) => done(tasks.cancel(taskIdOf(params)))),
  );
  actions.on(
    'work:deleteTask',
    answering('删除任务失败', (params) => done(tasks.delete(taskIdOf(params)))),
  );
  actions.on(
    'work:getTaskList',
    answering('获取任务列表失败', async ({ workspaceId, page, pageSize }) => ({
      tasks: await tasks.list(trimmedText(workspaceId), countOr(page, 1), countOr(pageSize, 20)),
    })),
  );
  actions.on(
    'work:getTask',
    answering('获取任务失败', async (params) => ({ task: await tasks.open(taskIdOf(params)) })),
  );
  actions.on(
    'work:respondPermission',
    answering('回复权限请求失败', (params) =>
      done(tasks.respondPermission(requestIdOf(params), params.granted === true, params.remember === true)),
    ),
  );
  actions.on(
    'work:respondQuestion',
    answering('回复问题失败', (params) => {
      const { answers } = params;
      const answer = Array.isArray(answers) ? { answers: answers.map(textsOf) } : { rejected: true as const };
      return done(tasks.respondQuestion(requestIdOf(params), answer));
    }),
  );

  actions.on(
    'work:getWorkspaces',
    answering('获取工作区列表失败', () => workspaces.list()),
  );
  actions.on(
    'work:createWorkspace',
    answering('创建工作区失败', ({ path, name, description }) => {
      const texts = '请填写工作区名称和路径';
      return workspaces.create(required(path, texts), required(name, texts), trimmedText(description));
    }),
  );
  actions.on(
    'work:updateWorkspace',
    answering('更新工作区失败', ({ id, updates }) => {
      const { name, description } = fieldsOf(updates);
      return workspaces.update(
        required(id, '工作区不存在'),
        required(name, '工作区名称不能为空'),
        trimmedText(description),
      );
    }),
  );
  actions.on(
    'work:deleteWorkspace',
    answering('删除工作区失败', ({ id }) => done(workspaces.delete(required(id, '工作区不存在')))),
  );
}

const taskIdOf = ({ taskId }: Params) => required(taskId, '任务不存在');
const requestIdOf = ({ requestId }: Params) => required(requestId, '请求不存在');

function required(value: unknown, missing: string): string {
  const text = trimmedText(value);
  if (text === '') throw new Refusal(missing);
  return text;
}

function countOr(value: unknown, usual: number): number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : usual;
}
