/*
 * Sends the requests about sessions, questions and workspaces to the agent server. Apart from
 * prepare, the public methods build a path and hand it to ask, which makes sure that a server runs
 * and knows the workspace, sets the time limit and turns an unaccepted status into an error.
 * Callers of these methods therefore need no prepare of their own.
 */
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import type { HaldenService } from '../service/halden-service.ts';
import { requestServer, route, type ServerAccess, type ServerRequest } from '../service/server-request.ts';
import type { WorkspaceRegistration } from '../workspaces/workspace-registration.ts';

const REQUEST_LIMIT_MS = 30_000;

export interface TaskServerNeeds {
  service: Pick<HaldenService, 'waitForReady' | 'start'>;
  registration: Pick<WorkspaceRegistration, 'registerWorkspaceWithService'>;
}

/** The agent server's routes that tasks need in addition to those of `SessionApiClient`. */
export class TaskServer {
  constructor(private readonly needs: TaskServerNeeds) {}

  /** Starts the server if none runs, and registers the workspace with it. */
  async prepare(workspace: WorkspaceRecord): Promise<ServerAccess> {
    const { service, registration } = this.needs;
    const server = (await service.waitForReady()) ?? (await service.start(workspace.path));
    await registration.registerWorkspaceWithService(server, workspace);
    return server;
  }

  /** The sessions that were not started by another session. */
  async listSessions(workspace: WorkspaceRecord): Promise<AgentSession[]> {
    const { items } = fieldsOf(
      JSON.parse(await this.ask(workspace, route`/workspace/${workspace.id}/sessions?roots=true`)),
    );
    // Only the array itself is checked here; its entries are passed on as they came.
    if (!Array.isArray(items)) throw new Error('会话列表响应无效');
    return items;
  }

  /** Resolves when the run has ended. */
  async abort(workspace: WorkspaceRecord, sessionId: string): Promise<void> {
    await this.ask(workspace, route`/w/${workspace.id}/zarn/session/${sessionId}/abort`, { body: {} });
  }

  /** A session that no longer exists is no failure. */
  async deleteSession(workspace: WorkspaceRecord, sessionId: string): Promise<void> {
    const path = route`/workspace/${workspace.id}/sessions/${sessionId}`;
    await this.ask(workspace, path, { method: 'DELETE' }, 404);
  }

  async answerQuestion(
    workspace: WorkspaceRecord,
    questionId: string,
    answer: { sessionID: string; answers?: string[][] },
  ): Promise<void> {
    // The presence of answers decides the route: { sessionID } goes to /reject, and { sessionID,
    // answers: [['yes']] } goes to /reply. An empty array is truthy, so it still counts as a
    // reply.
    const verb = answer.answers ? 'reply' : 'reject';
    await this.ask(workspace, `${route`/w/${workspace.id}/zarn/question/${questionId}`}/${verb}`, { body: answer });
  }

  async renameWorkspace(workspace: WorkspaceRecord, displayName: string): Promise<void> {
    const path = route`/workspaces/${workspace.id}/display-name`;
    await this.ask(workspace, path, { method: 'PATCH', body: { displayName } });
  }

  async forgetWorkspace(workspace: WorkspaceRecord): Promise<void> {
    // Accepting 404 makes this repeatable: a workspace that the server does not know counts as
    // forgotten.
    await this.ask(workspace, route`/workspaces/${workspace.id}`, { method: 'DELETE' }, 404);
  }

  private async ask(workspace: WorkspaceRecord, path: string, request?: ServerRequest, accepted?: number) {
    const server = await this.prepare(workspace);
    // The clock starts after prepare, so a slow start of the server does not use up the time of
    // the request.
    const signal = AbortSignal.timeout(REQUEST_LIMIT_MS);
    // The signal stands last in the object, so no request can replace the limit with its own.
    const { ok, status, text } = await requestServer(server, path, { ...request, signal });
    if (!ok && status !== accepted) throw new Error(`Agent 服务请求失败 (HTTP ${status}): ${messageIn(text)}`);
    return text;
  }
}

/** The server's message, without the JSON around it. */
function messageIn(text: string): string {
  return firstText(fieldsOf(jsonOf(text)).message, text);
}
