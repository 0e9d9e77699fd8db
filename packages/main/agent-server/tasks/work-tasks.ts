/*
 * Starts, continues, stops, lists and reads tasks by combining the stored history, the agent
 * server and the live events. The history links a task to its workspace and first prompt; a
 * session without an entry there is refused by the lookups and left out of the list. TaskEvents
 * follows the runs and TaskRequests the open requests, and both report through the same tell.
 * Reading a task joins the server's session and stored messages with what the live events know.
 */
import type { WorkEvent, WorkTask, WorkTaskAnswer } from '@velmor/shared/actions/work-task';
import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { shortTitle } from '@velmor/shared/short-title';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText, textsOf } from '../../core/base/json-texts.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { AgentEvents } from '../events/agent-events.ts';
import type { HaldenService } from '../service/halden-service.ts';
import type { SessionApiClient } from '../sessions/session-api-client.ts';
import { TaskEvents } from './task-events.ts';
import type { TaskHistory } from './task-history.ts';
import { taskOf } from './task-records.ts';
import { TaskRequests } from './task-requests.ts';
import type { TaskServer } from './task-server.ts';
import type { TaskWorkspaces } from './task-workspaces.ts';

/** The same limit as in the session view. */
const MAX_MESSAGES = 300;

export interface WorkTaskNeeds {
  history: TaskHistory;
  workspaces: Pick<TaskWorkspaces, 'require' | 'default' | 'listed'>;
  server: TaskServer;
  sessions: Pick<SessionApiClient, 'createSession' | 'sendPrompt' | 'getSession' | 'getSessionMessages'>;
  service: Pick<HaldenService, 'postPermissionReply'>;
  events: Pick<AgentEvents, 'globalSse' | 'pendingPermissionStore' | 'pendingQuestionStore' | 'alwaysAllowStore'>;
  tell(event: WorkEvent): void;
  onFailed(taskId: string, error: string): void;
  log: Logger;
}

/** The tasks of the task pages. They are ordinary agent sessions, for which the host also stores the first prompt. */
export class WorkTasks {
  private readonly live: TaskEvents;
  private readonly requests: TaskRequests;

  constructor(private readonly needs: WorkTaskNeeds) {
    const { events, history, tell, onFailed, log } = needs;
    const read = (taskId: string) => this.read(taskId);
    this.live = new TaskEvents({ stream: events.globalSse, history, tell, onFailed, read, log });
    // The last callback uses this.requests, which is not set until this constructor call returns.
    // That works because TaskRequests only registers its listeners there and calls back on a later
    // change.
    this.requests = new TaskRequests({
      events,
      taskIdOf: (sessionId) => this.live.taskIdOf(sessionId),
      tell,
      onWaitingChanged: (taskId) => {
        // The end of a run also closes its requests, but it has already sent its own status.
        if (!this.live.isRunning(taskId)) return;
        // Asks for the whole state instead of relying on the change: if a permission is answered
        // while a question is still open, the status stays 'pending'.
        const status = this.requests.isWaiting(taskId) ? 'pending' : 'running';
        tell({ type: 'work:taskUpdated', taskId, updates: { status } });
      },
    });
  }

  async start(prompt: string, workspaceId: string, workingDir: string): Promise<{ taskId: string; task: WorkTask }> {
    const { workspaces, server, sessions, history, tell, log } = this.needs;
    // Empty arguments select the defaults: no id means the default workspace, and no working
    // folder means the workspace's own path.
    const workspace = workspaceId ? workspaces.require(workspaceId) : workspaces.default();
    const directory = workingDir || workspace.path;
    // The session client gets just the workspace's id, so the server has to run and know that id
    // before a session is created.
    await server.prepare(workspace);
    // The title is made from a single line: "  fix\n the   bug " becomes "fix the bug" before it
    // is shortened. The history and the agent get the prompt unchanged.
    const title = shortTitle(prompt.trim().replace(/\s+/g, ' '));
    const { id } = await sessions.createSession(workspace.id, title, directory);
    // Store it before the prompt is sent, because the first events follow at once.
    history.add(id, { workspaceId: workspace.id, prompt });
    try {
      await sessions.sendPrompt(workspace.id, id, prompt, { directory });
    } catch (error) {
      // Without its entry the session is no task any more, even if deleting it fails. That second
      // failure is only logged, so the caller gets the error of the prompt.
      history.remove(id);
      await server
        .deleteSession(workspace, id)
        .catch((failure) => log.warn('[WorkTasks] cannot delete the session of a task that did not start:', failure));
      throw error;
    }
    // Read back from the server, so that the event and the returned value carry the same task with
    // its messages.
    const task = await this.read(id);
    tell({ type: 'work:taskCreated', task });
    return { taskId: id, task };
  }

  async send(taskId: string, message: string): Promise<void> {
    const { sessions } = this.needs;
    const { workspace, session } = await this.find(taskId);
    // Judged by the session that was just fetched, not by the live events. A session without a
    // status counts as free.
    if (session.status?.type === 'busy') throw new Refusal('任务正在运行，请等待完成或先停止', 409);
    // Continue in the session's own folder, which differs from the workspace's path if the task
    // was started with a working folder.
    await sessions.sendPrompt(workspace.id, taskId, message, { directory: session.directory });
  }

  async cancel(taskId: string): Promise<void> {
    await this.needs.server.abort(this.workspaceOf(taskId), taskId);
  }

  async delete(taskId: string): Promise<void> {
    await this.needs.server.deleteSession(this.workspaceOf(taskId), taskId);
    // Reached only when the session is gone from the server, so a failed deletion keeps the live
    // state.
    this.live.forget(taskId);
  }

  /** One page of the tasks of a workspace, or of all: the newest first and without their messages. */
  async list(workspaceId: string, page: number, pageSize: number): Promise<WorkTask[]> {
    const { workspaces, history, server, log } = this.needs;
    // Workspaces that the history does not name are left out, which saves starting a request and a
    // registration for each of them.
    const used = history.workspaceIds();
    const wanted = workspaces.listed().filter(({ id }) => used.has(id) && (!workspaceId || id === workspaceId));
    const lists = await Promise.allSettled(wanted.map((workspace) => server.listSessions(workspace)));
    // With no workspace to ask there is no failure either, and the result is an empty page. If
    // several fail, the first one's reason is thrown or logged.
    const [failure] = lists.filter((list) => list.status === 'rejected');
    // One workspace with a broken configuration must not hide the tasks of the others.
    if (failure && lists.every((list) => list.status === 'rejected')) throw failure.reason;
    if (failure) log.warn('[WorkTasks] cannot list the tasks of a workspace:', failure.reason);

    // Paging comes last, because the newest tasks can be spread over several workspaces. Pages
    // count from 1: page 2 with a size of 20 is slice(20, 40).
    return lists
      .flatMap((list) => (list.status === 'fulfilled' ? list.value : []))
      .flatMap((session) => {
        const started = history.find(session.id);
        // In flatMap an empty array drops the session, here one that was not started as a task.
        return started ? taskOf(session, started.prompt, this.requests.isWaiting(session.id)) : [];
      })
      .sort((a, b) => b.createdAt - a.createdAt)
      .slice((page - 1) * pageSize, page * pageSize);
  }

  /** Returns a task and selects it as the one that the pages show. */
  async open(taskId: string): Promise<WorkTask> {
    // Read first: if the task is refused, the selection stays with the task that was open before.
    const task = await this.read(taskId);
    this.requests.open(taskId);
    return task;
  }

  async respondPermission(requestId: string, granted: boolean, remember: boolean): Promise<void> {
    const { service, events } = this.needs;
    const entry = this.requests.findPermission(requestId);
    if (!entry) throw new Refusal('该权限请求已失效', 404);
    const { directory, displaySessionID, sessionID, permission } = entry;
    // remember matters only together with granted: a refusal with remember set is still a plain
    // 'reject'.
    const response = granted ? (remember ? 'always' : 'once') : 'reject';
    // The workspace is found through the display session, which is the task, but the reply goes to
    // the session that asked, possibly a sub-agent's.
    await service.postPermissionReply(this.workspaceOf(displaySessionID).id, sessionID, requestId, response);
    if (response !== 'always') return;
    const { permission: kind, patterns } = permission.metadata;
    // Added after the reply has been delivered, so a failed reply leaves no rule behind.
    events.alwaysAllowStore.addRule(directory, firstText(kind), textsOf(patterns));
  }

  async respondQuestion(requestId: string, answer: WorkTaskAnswer): Promise<void> {
    const entry = this.requests.findQuestion(requestId);
    if (!entry) throw new Refusal('该问题已失效', 404);
    const { sessionID } = entry;
    const workspace = this.workspaceOf(this.live.taskIdOf(sessionID) ?? '');
    // An answer without answers stays undefined here, which makes answerQuestion reject the
    // question.
    const answers = 'answers' in answer ? answer.answers : undefined;
    await this.needs.server.answerQuestion(workspace, requestId, { sessionID, answers });
  }

  private async read(taskId: string): Promise<WorkTask> {
    const { sessions, history } = this.needs;
    // Taken before the first await. If the value differs after the requests, session and messages
    // may come from different runs, so the whole read starts again until one pass sees no change.
    const turn = this.live.turnOf(taskId);
    const { workspace, session } = await this.find(taskId);
    const stored: SessionMessage[] = await sessions.getSessionMessages(workspace.id, taskId, MAX_MESSAGES);
    // A run has started or ended meanwhile. The pages already know the new status, which this answer would overwrite.
    if (this.live.turnOf(taskId) !== turn) return this.read(taskId);
    const task = taskOf(session, history.find(taskId)?.prompt ?? '', this.requests.isWaiting(taskId));
    // Build the messages in the same turn as the answer, so that no event comes between.
    return { ...task, messages: this.live.messagesOf(taskId, stored) };
  }

  private async find(taskId: string) {
    const { server, sessions } = this.needs;
    const workspace = this.workspaceOf(taskId);
    // The server may have stopped since the last call, so each lookup makes it ready again before
    // asking for the session.
    await server.prepare(workspace);
    const session = await sessions.getSession(workspace.id, taskId);
    if (!session) throw new Refusal('任务不存在', 404);
    return { workspace, session };
  }

  /**
   * Refuses with 404 in two cases: the history has no entry for the task, or the workspace in its
   * entry is no longer listed.
   */
  private workspaceOf(taskId: string): ListedWorkspace {
    const started = this.needs.history.find(taskId);
    if (!started) throw new Refusal('任务不存在', 404);
    return this.needs.workspaces.require(started.workspaceId);
  }
}
