import { setTimeout as sleep } from 'node:timers/promises';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { AgentSession, ModelChoice, SessionMessage } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import { EventBlocks } from '../events/event-blocks.ts';
import {
  directoryHeader,
  fetchFromServer,
  requestServer,
  route,
  type ServerAccess,
  type ServerReply,
  type ServerRequest,
  sendRepaired,
} from '../service/server-request.ts';

const IDLE_WAIT_MS = 15 * 60_000;
/** How long a server that has ended may take until the next one answers. */
const RESTART_WAIT_MS = 60_000;
const RESTART_POLL_MS = 250;
const AGENT_WAIT_MS = 5000;
const AGENT_POLL_MS = 100;
const REQUEST_LIMIT_MS = 15_000;
const QUOTED_CHARACTERS = 500;

export class HaldenNotReadyError extends Error {
  override readonly name = 'WorkNotReadyError';

  constructor() {
    super('服务尚未就绪');
  }
}

/** The agent server as this client needs it. */
interface SessionService {
  getServiceInfo(): ServerAccess | null;
  /** Returns whether the broken configuration was repaired, so that a refused request can be repeated. */
  repairConfigurationOf?(workspaceId: string): Promise<boolean>;
}

type PromptOptions = Pick<PromptBody, 'model' | 'agent' | 'tools'> & { directory?: string };
type Call = ServerRequest & { directory?: string; query?: Record<string, string> };

/**
 * Runs agent sessions that no page has started. Each call uses the server that runs at that moment, and is not retried,
 * except where a prompt, or its agent, was refused for a broken configuration.
 */
export class SessionApiClient {
  constructor(
    private readonly service: SessionService,
    private readonly settings: Pick<AppSettings, 'loadSelectedModel'>,
  ) {}

  async createSession(
    workspaceId: string,
    title: string,
    directory?: string,
    source?: string,
    permission?: PermissionRule[],
    model?: ModelChoice,
  ): Promise<AgentSession> {
    const server = this.server();
    const body = { title, source, model: this.modelOr(model), permission };
    const response = await call(server, route`/w/${workspaceId}/zarn/session`, { body, directory });
    if (!response.ok) throw new Error(`创建 session 失败 (HTTP ${response.status}): ${quoted(response)}`);
    const session = JSON.parse(response.text);
    if (!fieldsOf(session).id) throw new Error('创建 session 失败：响应缺少 id');
    return session as AgentSession;
  }

  /** Resolves when the server has stored the prompt. The run continues there. */
  async sendPrompt(workspaceId: string, sessionId: string, text: string, options: PromptOptions = {}): Promise<void> {
    const { directory, model, agent, tools } = options;
    const body: PromptBody = { parts: [{ type: 'text', text }], model: this.modelOr(model), agent, tools };
    const path = route`/w/${workspaceId}/zarn/session/${sessionId}/prompt_async`;
    const response = await this.callRepaired(workspaceId, path, { body, directory });
    if (!response.ok) throw new Error(`发送 prompt 失败 (HTTP ${response.status}): ${quoted(response)}`);
  }

  /** Null when the server does not know the session. */
  async getSession(workspaceId: string, sessionId: string, directory?: string): Promise<AgentSession | null> {
    const response = await call(this.server(), route`/workspace/${workspaceId}/sessions/${sessionId}`, { directory });
    if (response.status === 404) return null;
    if (!response.ok) throw new Error(`查询 session 失败 (HTTP ${response.status})`);
    const invalid = '查询 session 响应无效';
    const { item } = parse(response.text, invalid);
    if (fieldsOf(item).id !== sessionId) throw new Error(`${invalid}: 响应缺少匹配的 session`);
    return item as AgentSession;
  }

  async getSessionMessages(
    workspaceId: string,
    sessionId: string,
    limit = 100,
    directory?: string,
  ): Promise<SessionMessage[]> {
    const path = route`/workspace/${workspaceId}/sessions/${sessionId}/messages`;
    const response = await call(this.server(), path, { directory, query: { limit: String(limit) } });
    if (!response.ok) throw new Error(`查询 session 消息失败 (HTTP ${response.status})`);
    const invalid = '查询 session 消息响应无效';
    const { items } = parse(response.text, invalid);
    if (!Array.isArray(items)) throw new Error(`${invalid}: 响应缺少消息列表`);
    return items;
  }

  /**
   * Waits for the end of a run. A run that ended just before the call counts too, because the server repeats that event
   * to a new listener.
   * @param startRun Called once events are being received, so that the end of its run cannot be missed.
   */
  async waitForSessionIdle(
    workspaceId: string,
    sessionId: string,
    timeoutMs = IDLE_WAIT_MS,
    startRun?: () => Promise<void>,
  ): Promise<{ idle: true; completed: boolean } | { idle: false; timedOut: true }> {
    const wait = new AbortController();
    const timer = setTimeout(() => wait.abort(), timeoutMs);
    try {
      let completed = await this.awaitEnd(workspaceId, sessionId, wait.signal, startRun);
      while (completed === undefined) {
        completed =
          (await this.endBetweenStreams(workspaceId, sessionId, wait.signal)) ??
          (await this.awaitEnd(workspaceId, sessionId, wait.signal));
      }
      return { idle: true, completed };
    } catch (error) {
      if (!wait.signal.aborted) throw error;
    } finally {
      clearTimeout(timer);
      wait.abort();
    }
    return { idle: false, timedOut: true };
  }

  /** Whether the run has completed; undefined when the event stream ends first. */
  private async awaitEnd(
    workspaceId: string,
    sessionId: string,
    signal: AbortSignal,
    startRun?: () => Promise<void>,
  ): Promise<boolean | undefined> {
    const request = { headers: { Accept: 'text/event-stream' }, signal };
    const { ok, status, body } = await fetchFromServer(this.server(), route`/w/${workspaceId}/zarn/event`, request);
    if (!ok || !body) throw new Error(`订阅事件失败 (HTTP ${status})`);
    // Begin to read before anything else: `fetch` cancels a body without a reader when the response is collected.
    // The request's signal no longer ends the body once `fetch` has lost its own objects to the garbage collector.
    const events = body.pipeThrough(new TextDecoderStream(), { signal })[Symbol.asyncIterator]();
    await startRun?.();
    const blocks = new EventBlocks();
    for (;;) {
      // A server that is killed breaks the stream.
      const { value: chunk } = await events.next().catch(() => ({ value: undefined }));
      if (chunk === undefined) return undefined;
      const [completed] = blocks.take(chunk).flatMap(({ data }) => completionIn(data, sessionId) ?? []);
      if (completed !== undefined) return completed;
    }
  }

  /**
   * After a stream has ended early, because the server restarts or has cut off a slow reader: whether the run has
   * completed meanwhile, or undefined while it goes on.
   */
  private async endBetweenStreams(
    workspaceId: string,
    sessionId: string,
    signal: AbortSignal,
  ): Promise<boolean | undefined> {
    const deadline = Date.now() + RESTART_WAIT_MS;
    for (;;) {
      await sleep(RESTART_POLL_MS, null, { signal });
      try {
        const session = await this.getSession(workspaceId, sessionId);
        return session && session.status?.type !== 'idle' ? undefined : session?.outcome === 'completed';
      } catch (error) {
        if (Date.now() >= deadline) throw error;
      }
    }
  }

  /** Waits until the server has loaded an agent that was just written into the configuration. */
  async ensureSessionAgent(workspaceId: string, directory: string, agentId: string): Promise<void> {
    const deadline = Date.now() + AGENT_WAIT_MS;
    for (;;) {
      const path = route`/workspace/${workspaceId}/zarn2/api/agent`;
      const { ok, status, text } = await this.callRepaired(workspaceId, path, { directory }, REQUEST_LIMIT_MS);
      if (!ok) throw new Error(`员工 Agent 加载失败 (HTTP ${status})${text && `: ${text}`}`);
      const { data } = fieldsOf(JSON.parse(text));
      if (Array.isArray(data) && data.some((agent) => fieldsOf(agent).id === agentId)) return;
      if (Date.now() >= deadline) throw new Error('员工 Agent 配置未生效：请检查配置同步或任务目录中的同名 Agent');
      await sleep(AGENT_POLL_MS);
    }
  }

  /** Appends the rules that do not apply yet. In a session's list, the last matching rule wins. */
  async ensureSessionResourcePermissions(
    workspaceId: string,
    sessionId: string,
    directory: string,
    rules: PermissionRule[],
  ): Promise<void> {
    const ask = (request?: ServerRequest) =>
      call(this.server(), route`/w/${workspaceId}/zarn/session/${sessionId}`, {
        ...request,
        directory,
        signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
      });
    const read = await ask();
    if (read.status === 404) return;
    if (!read.ok) throw new Error(`读取员工会话权限失败 (HTTP ${read.status})`);

    const { permission } = fieldsOf(JSON.parse(read.text));
    const present: PermissionRule[] = Array.isArray(permission) ? permission : [];
    const missing = rules.filter((rule) => !isInForce(rule, present));
    if (missing.length === 0) return;
    const update = await ask({ method: 'PATCH', body: { permission: [...present, ...missing] } });
    if (!update.ok) throw new Error(`更新员工会话权限失败 (HTTP ${update.status})`);
  }

  /** Perhaps no page is open that would ask for the repair of the workspace's configuration. */
  private callRepaired(workspaceId: string, path: string, request: Call, limitMs?: number): Promise<ServerReply> {
    return sendRepaired(
      () => call(this.server(), path, { ...request, signal: limitMs ? AbortSignal.timeout(limitMs) : undefined }),
      () => this.service.repairConfigurationOf?.(workspaceId),
    );
  }

  private server(): ServerAccess {
    const server = this.service.getServiceInfo();
    if (!server) throw new HaldenNotReadyError();
    return server;
  }

  private modelOr(given: ModelChoice | undefined): ModelChoice {
    const model = given ?? this.selectedModel();
    if (!model.providerID || !model.modelID) throw new Error('未选择可用模型，请先在设置中选择模型');
    return model;
  }

  private selectedModel(): ModelChoice {
    const selected = this.settings.loadSelectedModel();
    const providerID = trimmedText(selected?.provider);
    const model = trimmedText(selected?.model);
    return { providerID, modelID: model.startsWith(`${providerID}/`) ? model.slice(providerID.length + 1) : model };
  }
}

function call(server: ServerAccess, path: string, { directory, query, ...request }: Call): Promise<ServerReply> {
  const folder = directory?.trim();
  const search = String(new URLSearchParams({ ...query, ...(folder && { directory: folder }) }));
  const headers = folder ? directoryHeader(folder) : undefined;
  return requestServer(server, search ? `${path}?${search}` : path, { ...request, headers });
}

function quoted({ text }: ServerReply): string {
  return text.slice(0, QUOTED_CHARACTERS);
}

function parse(text: string, failure: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(text));
  } catch (error) {
    throw new Error(`${failure}: ${messageOf(error)}`);
  }
}

/** Whether the session's run has completed, or was interrupted or failed; undefined when the event is not its end. */
function completionIn(data: string, sessionId: string): boolean | undefined {
  try {
    const { type, properties } = fieldsOf(JSON.parse(data));
    const { sessionID, outcome } = fieldsOf(properties);
    return type === 'session.idle' && sessionID === sessionId
      ? outcome !== 'failed' && outcome !== 'interrupted'
      : undefined;
  } catch {
    return undefined;
  }
}

function isInForce({ permission, pattern, action }: PermissionRule, rules: PermissionRule[]): boolean {
  return rules.findLast((rule) => rule.permission === permission && rule.pattern === pattern)?.action === action;
}
