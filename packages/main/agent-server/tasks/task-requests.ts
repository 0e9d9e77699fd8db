/*
 * Works out from the two pending stores which tasks wait for the user, and sends the open task's
 * permission request and question to the pages. A change in either store is traced from its
 * session to a task. If that task is open, its current state is sent anew, and in both cases the
 * owner is told. Only the id of the open task is kept here; everything else is read from a new
 * snapshot.
 */
import type { PendingPermissionEntry, PendingQuestionEntry } from '@velmor/shared/actions/activity';
import type { WorkEvent } from '@velmor/shared/actions/work-task';
import type { AgentEvents } from '../events/agent-events.ts';

export interface TaskRequestNeeds {
  events: Pick<AgentEvents, 'pendingPermissionStore' | 'pendingQuestionStore'>;
  /** Returns the task that a session, or a sub-agent's session, belongs to. */
  taskIdOf(sessionId: string): string | undefined;
  tell(event: WorkEvent): void;
  /** Called when a task starts or stops waiting for the user. */
  onWaitingChanged(taskId: string): void;
}

/** The permission requests and questions of tasks. The pages get those of the one task that they show. */
export class TaskRequests {
  /**
   * Empty until the first call of open. The change handler returns on an empty task id before it
   * compares, so this start value matches no task there.
   */
  private openTaskId = '';

  constructor(private readonly needs: TaskRequestNeeds) {
    const follow = ({ sessionID }: { sessionID: string }) => {
      const taskId = needs.taskIdOf(sessionID);
      if (!taskId) return;
      if (taskId === this.openTaskId) this.tellOpen();
      needs.onWaitingChanged(taskId);
    };
    needs.events.pendingPermissionStore.on('change', follow);
    needs.events.pendingQuestionStore.on('change', follow);
  }

  isWaiting(taskId: string): boolean {
    return this.permissionOf(taskId) !== undefined || this.questionOf(taskId) !== undefined;
  }

  findPermission(requestId: string): PendingPermissionEntry | undefined {
    return this.permissions().find(({ permission }) => permission.id === requestId);
  }

  findQuestion(requestId: string): PendingQuestionEntry | undefined {
    return this.questions().find(({ question }) => question.id === requestId);
  }

  /** Selects the task that the pages show. */
  open(taskId: string): void {
    this.openTaskId = taskId;
    this.tellOpen();
  }

  private tellOpen(): void {
    const { openTaskId: taskId, needs } = this;
    const permission = this.permissionOf(taskId)?.permission;
    const question = this.questionOf(taskId)?.question;
    // Both events go out each time, with null where nothing waits, so that switching tasks or
    // settling a request reports the empty state too.
    needs.tell({ type: 'work:permissionRequested', request: permission ? { ...permission, taskId } : null });
    needs.tell({ type: 'work:questionRequested', question: question ? { ...question, taskId } : null });
  }

  /**
   * The first match counts. A second request of the same task comes up once the first has left the
   * store.
   */
  private permissionOf(taskId: string) {
    return this.permissions().find(({ displaySessionID }) => displaySessionID === taskId);
  }

  private questionOf(taskId: string) {
    return this.questions().find(({ sessionID }) => this.needs.taskIdOf(sessionID) === taskId);
  }

  private permissions() {
    return this.needs.events.pendingPermissionStore.snapshot();
  }

  private questions() {
    return this.needs.events.pendingQuestionStore.snapshot();
  }
}
