import type { WorkEvent, WorkTask } from '@velmor/shared/actions/work-task';
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import type { RunOutcome, SessionMessage } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { GlobalSSE } from '../events/global-sse.ts';
import { LiveTask } from './live-task.ts';
import type { TaskHistory } from './task-history.ts';
import { taskMessagesOf } from './task-records.ts';

/** A growing text is sent this often, because each update contains the whole message. */
const TEXT_INTERVAL_MS = 60;

export interface TaskEventNeeds {
  stream: Pick<GlobalSSE, 'on'>;
  history: Pick<TaskHistory, 'find' | 'remove'>;
  tell(event: WorkEvent): void;
  onFailed(taskId: string, error: string): void;
  /** The task as it is stored. */
  read(taskId: string): Promise<WorkTask>;
  log: Logger;
}

/** Converts the events of the tasks' sessions into the events of the task pages. */
export class TaskEvents {
  private readonly running = new Map<string, LiveTask>();
  /** The task of each sub-agent's session. */
  private readonly taskIdsByChild = new Map<string, string>();
  /** Task id → how many runs have begun or ended. */
  private readonly turns = new Map<string, number>();
  private textTimer: NodeJS.Timeout | undefined;

  constructor(private readonly needs: TaskEventNeeds) {
    needs.stream.on('event', ({ payload }) => {
      // The server and the host share the type of the events.
      const event = payload as AgentEvent;
      const sessionId = firstText(fieldsOf(payload.properties).sessionID);
      if (needs.history.find(sessionId)) this.read(sessionId, event);
      else if (event.type === 'session.created') this.addChild(sessionId, event.properties.info.parentID);
    });
    // The stream replays nothing, and a killed server has sent no event for the end of its runs.
    needs.stream.on('connected', () => {
      for (const taskId of this.running.keys()) this.catchUp(taskId);
    });
  }

  isRunning(taskId: string): boolean {
    return this.running.has(taskId);
  }

  /** Changes whenever a run of the task begins or ends. */
  turnOf(taskId: string): number {
    return this.turns.get(taskId) ?? 0;
  }

  /** The task that the session belongs to, directly or as a sub-agent. */
  taskIdOf(sessionId: string): string | undefined {
    return this.needs.history.find(sessionId) ? sessionId : this.taskIdsByChild.get(sessionId);
  }

  /** The task's messages for the pages. Later events only send changes to these. */
  messagesOf(taskId: string, stored: SessionMessage[]) {
    return this.running.get(taskId)?.merge(stored) ?? stored.flatMap(taskMessagesOf);
  }

  /** Call it when the task's session was deleted, whoever did it. */
  forget(taskId: string): void {
    const { history, tell } = this.needs;
    this.running.delete(taskId);
    this.turns.delete(taskId);
    history.remove(taskId);
    tell({ type: 'work:taskDeleted', taskId });
  }

  private addChild(sessionId: string, parentId = ''): void {
    const taskId = this.taskIdOf(parentId);
    if (taskId) this.taskIdsByChild.set(sessionId, taskId);
  }

  private read(taskId: string, event: AgentEvent): void {
    const { tell } = this.needs;
    const task = this.running.get(taskId);
    switch (event.type) {
      case 'session.status':
        if (event.properties.status.type !== 'busy') break;
        this.turns.set(taskId, this.turnOf(taskId) + 1);
        this.running.set(taskId, new LiveTask(taskId));
        tell({ type: 'work:taskUpdated', taskId, updates: { status: 'running' } });
        break;
      case 'session.updated':
        tell({ type: 'work:taskUpdated', taskId, updates: { title: event.properties.info.title } });
        break;
      case 'session.error':
        if (task) task.error = event.properties.error.data.message;
        break;
      case 'session.idle':
        this.flush();
        this.turns.set(taskId, this.turnOf(taskId) + 1);
        this.running.delete(taskId);
        for (const [child, owner] of this.taskIdsByChild) if (owner === taskId) this.taskIdsByChild.delete(child);
        this.tellEnd(taskId, event.properties.outcome, task?.error ?? '');
        break;
      case 'session.deleted':
        this.forget(taskId);
        break;
      case 'todo.updated':
        tell({ type: 'work:progressUpdated', taskId, progress: progressOf(event.properties.todos) });
        break;
      case 'message.removed':
      case 'message.part.removed':
        this.catchUp(taskId);
        break;
      case 'message.part.delta':
        task?.apply(event);
        this.textTimer ??= setTimeout(() => this.flush(), TEXT_INTERVAL_MS);
        break;
      default:
        task?.apply(event);
        this.flush();
    }
  }

  private tellEnd(taskId: string, outcome: RunOutcome, error: string): void {
    const { tell, onFailed } = this.needs;
    if (outcome === 'failed') {
      tell({ type: 'work:taskFailed', taskId, error });
      onFailed(taskId, error);
    } else {
      tell({ type: outcome === 'completed' ? 'work:taskCompleted' : 'work:taskCancelled', taskId });
    }
  }

  private flush(): void {
    clearTimeout(this.textTimer);
    this.textTimer = undefined;
    for (const task of this.running.values()) {
      for (const event of task.takeChanges()) this.needs.tell(event);
    }
  }

  /** Sends the stored task to the pages, in place of what they know. */
  private catchUp(taskId: string): void {
    const { read, tell, log } = this.needs;
    const fresh = new LiveTask(taskId);
    if (this.running.has(taskId)) this.running.set(taskId, fresh);
    read(taskId).then(
      (task) => {
        if (task.status !== 'running' && task.status !== 'pending' && this.running.get(taskId) === fresh) {
          this.running.delete(taskId);
        }
        tell({ type: 'work:taskUpdated', taskId, updates: task });
      },
      (error) => log.warn(`[WorkTasks] cannot read task ${taskId} again:`, error),
    );
  }
}

function progressOf(todos: Todo[]) {
  return { completed: todos.filter(({ status }) => status === 'completed').length, total: todos.length };
}
