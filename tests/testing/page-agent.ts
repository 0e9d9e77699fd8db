import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import type { PermissionMode, WorkspaceListResult, WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { SessionEvent, SessionEventProperties, SessionEventType } from '@velmor/shared/agent-server/event';
import type { AgentSession, SessionSnapshot } from '@velmor/shared/agent-server/session';
import type { RunningProgram } from './running-program.ts';

/** Uses the agent as the pages do: from inside the window, through actions, `app://` and the server's routes. */
export class PageAgent {
  constructor(private readonly program: RunningProgram) {}

  async ensureStarted(): Promise<ServiceConnectionInfo> {
    const { data, msg } = await this.program.request('halden:ensureStarted');
    if (!data) throw new Error(`No agent server: ${msg}`);
    return data;
  }

  async defaultWorkspace(): Promise<WorkspaceRecord> {
    const { data } = await this.program.fetch<WorkspaceListResult>('app://workspace/bootstrap');
    const workspace = data.workspaces.find(({ name }) => name === 'defaultTask');
    if (!workspace) throw new Error('There is no default workspace.');
    return workspace;
  }

  /** Adds a folder to the lists of the host and the server. */
  async addWorkspace(path: string, permissionMode: PermissionMode): Promise<WorkspaceRecord> {
    const created = await this.program.fetch<{ workspace: WorkspaceRecord }>('app://workspace/create', {
      path,
      permissionMode,
    });
    const { workspace } = created.data;
    await this.call('/workspaces/local', { folderPath: path, name: workspace.name, preset: 'default' });
    return workspace;
  }

  /** A new session whose events are sent to the page. */
  async openSession(workspace: { id: string }): Promise<PageSession> {
    const { id } = await this.call<AgentSession>(`/w/${workspace.id}/zarn/session`, { title: 'A test' });
    const session = new PageSession(this.program, workspace.id, id);
    await session.subscribe();
    return session;
  }

  /** Calls the current server. Throws unless the answer is a success. */
  async call<Answer>(path: string, body?: object): Promise<Answer> {
    const { baseUrl, token, hostToken } = await this.ensureStarted();
    const headers = { Authorization: `Bearer ${token}`, 'X-Halden-Host-Token': hostToken };
    const { status, data } = await this.program.fetch<Answer>(baseUrl + path, body, headers);
    if (status >= 300) throw new Error(`${path}: ${status} ${JSON.stringify(data)}`);
    return data;
  }
}

export class PageSession {
  private readonly agent: PageAgent;

  constructor(
    private readonly program: RunningProgram,
    private readonly workspaceId: string,
    readonly id: string,
  ) {
    this.agent = new PageAgent(program);
  }

  async subscribe(): Promise<void> {
    await this.program.fetch('app://session-events/subscribe', { sessionID: this.id });
  }

  /** Uses the model that is selected in the settings. */
  async prompt(text: string): Promise<void> {
    const selected = (await this.program.request('work:getSelectedModel')).data?.model;
    if (!selected) throw new Error('No model is selected.');
    const model = { providerID: selected.provider, modelID: selected.model.slice(selected.provider.length + 1) };
    await this.post('prompt_async', { parts: [{ type: 'text', text }], model });
  }

  async answer(requestID: string, response: 'once' | 'reject'): Promise<void> {
    await this.post(`permissions/${requestID}`, { response });
  }

  /** The events that the host has forwarded to the page so far. */
  async events(): Promise<SessionEvent[]> {
    const heard = await this.program.heard('sessionEvent');
    return heard.filter(({ sessionID }) => sessionID === this.id).map(({ payload }) => payload as SessionEvent);
  }

  /** Waits for the first event of a type. */
  async event<Type extends SessionEventType>(type: Type) {
    const wanted = (heard: { sessionID: string; payload: { type: string } }) =>
      heard.sessionID === this.id && heard.payload.type === type;
    const { payload } = await this.program.hears('sessionEvent', wanted);
    return payload.properties as SessionEventProperties[Type];
  }

  async snapshot(): Promise<SessionSnapshot> {
    const path = `/workspace/${this.workspaceId}/sessions/${this.id}/snapshot`;
    return (await this.agent.call<{ item: SessionSnapshot }>(path)).item;
  }

  /** The texts of the user or of the agent in the session. */
  async texts(role: 'user' | 'assistant'): Promise<string[]> {
    const { messages } = await this.snapshot();
    const parts = messages.filter(({ info }) => info.role === role).flatMap((message) => message.parts);
    return parts.flatMap((part) => (part.type === 'text' ? part.text : []));
  }

  private post(route: string, body: object): Promise<unknown> {
    return this.agent.call(`/w/${this.workspaceId}/zarn/session/${this.id}/${route}`, body);
  }
}
