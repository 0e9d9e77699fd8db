import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { requestServer, route, type ServerAccess } from './server-request.ts';

const REQUEST_LIMIT_MS = 5000;

/**
 * Whether a session of any workspace runs or waits for the user, so that a restart of the agent server would end it.
 * The server itself is asked, because the host's own record is behind after a gap in the event stream.
 */
export async function hasActiveSessions(server: ServiceInfo): Promise<boolean> {
  const { items } = await readFields(server, '/workspaces');
  if (!Array.isArray(items)) throw new Error('The agent server sent no workspace list');
  const ids = new Set<unknown>([
    ...(server.workspaceId ? [server.workspaceId] : []),
    ...items.map((item) => fieldsOf(item).id),
  ]);
  return (await Promise.all([...ids].map((id) => isActive(server, id)))).includes(true);
}

async function isActive(server: ServerAccess, id: unknown): Promise<boolean> {
  if (typeof id !== 'string') throw new Error('The agent server listed a workspace without an id');
  const { data } = await readFields(server, route`/workspace/${id}/zarn2/api/session/active`);
  if (!isRecord(data)) throw new Error('The agent server sent no session states');
  return Object.values(data).some((status) => fieldsOf(status).type !== 'idle');
}

async function readFields(server: ServerAccess, path: string): Promise<Record<string, unknown>> {
  const { ok, status, text } = await requestServer(server, path, { signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
  if (!ok) throw new Error(`GET ${path} failed with HTTP ${status}`);
  return fieldsOf(JSON.parse(text));
}
