import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { requestServer, route, type ServerAccess } from './server-request.ts';

const REQUEST_LIMIT_MS = 5000;

/**
 * The sessions that run or wait for the user, by workspace folder. A restart of the agent server would end them. The
 * server itself is asked, because the host's own record may have a gap.
 */
export async function activeSessions(server: ServerAccess): Promise<Map<string, string[]>> {
  const { items } = await readFields(server, '/workspaces');
  if (!Array.isArray(items)) throw new Error('The agent server sent no workspace list');
  const entries = items.map(async (item): Promise<[string, string[]]> => {
    const { id, path } = fieldsOf(item);
    if (typeof id !== 'string') throw new Error('The agent server listed a workspace without an id');
    const { data } = await readFields(server, route`/workspace/${id}/zarn2/api/session/active`);
    if (!isRecord(data)) throw new Error('The agent server sent no session states');
    return [String(path), Object.keys(data).filter((sessionId) => fieldsOf(data[sessionId]).type !== 'idle')];
  });
  return new Map(await Promise.all(entries));
}

export async function hasActiveSessions(server: ServerAccess): Promise<boolean> {
  return [...(await activeSessions(server)).values()].some((sessionIds) => sessionIds.length > 0);
}

async function readFields(server: ServerAccess, path: string): Promise<Record<string, unknown>> {
  const { ok, status, text } = await requestServer(server, path, { signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
  if (!ok) throw new Error(`GET ${path} failed with HTTP ${status}`);
  return fieldsOf(JSON.parse(text));
}
