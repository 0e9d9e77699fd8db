import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { HaldenService } from '../../agent-server/service/halden-service.ts';
import { requestServer, route, type ServerAccess } from '../../agent-server/service/server-request.ts';

export type RestartableServer = Pick<HaldenService, 'isRunning' | 'waitForReady' | 'restartZarnForEnvRefresh'>;

const REQUEST_LIMIT_MS = 5000;

export class McpBusyError extends Error {
  constructor() {
    super('有任务正在执行或等待处理，请结束任务后再配置凭据');
  }
}

/** New credentials need a restart of the agent server, which would end every run in every workspace. */
export async function assertNoActiveSessions(service: RestartableServer): Promise<void> {
  if (!service.isRunning()) return;
  const server = await service.waitForReady();
  if (!server) throw new Error('The agent server has stopped');
  const { items } = await readFields(server, '/workspaces');
  if (!Array.isArray(items)) throw new Error('The agent server sent no workspace list');
  const ids = new Set<unknown>([
    ...(server.workspaceId ? [server.workspaceId] : []),
    ...items.map((item) => fieldsOf(item).id),
  ]);
  await Promise.all([...ids].map((id) => assertWorkspaceIdle(server, id)));
}

async function assertWorkspaceIdle(server: ServerAccess, id: unknown): Promise<void> {
  if (typeof id !== 'string') throw new Error('The agent server listed a workspace without an id');
  const { data } = await readFields(server, route`/workspace/${id}/zarn2/api/session/active`);
  if (!isRecord(data)) throw new Error('The agent server sent no session states');
  if (Object.values(data).some((status) => fieldsOf(status).type !== 'idle')) throw new McpBusyError();
}

async function readFields(server: ServerAccess, path: string): Promise<Record<string, unknown>> {
  const { ok, status, text } = await requestServer(server, path, { signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
  if (!ok) throw new Error(`GET ${path} failed with HTTP ${status}`);
  return fieldsOf(JSON.parse(text));
}
