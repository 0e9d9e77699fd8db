import { configurationOperations } from './configuration-operations.ts';
import { eventOperations } from './event-operations.ts';
import { fileOperations } from './file-operations.ts';
import { mcpOperations } from './mcp-operations.ts';
import { ServerConnection } from './server-connection.ts';
import { serverOperations } from './server-operations.ts';
import { sessionOperations } from './session-operations.ts';

/** Every operation of the agent server's HTTP API. A new address or token makes a new client. */
export type AgentServerClient = Readonly<ReturnType<typeof clientOf>>;

/** Null until both address and token are known. */
export function createAgentServerClient({
  baseUrl,
  token,
  hostToken,
}: Partial<Record<'baseUrl' | 'token' | 'hostToken', string | null>>): AgentServerClient | null {
  if (!baseUrl || !token) return null;
  return clientOf(new ServerConnection(baseUrl.replace(/\/+$/, ''), { token, hostToken: hostToken || undefined }));
}

function clientOf(server: ServerConnection) {
  return {
    baseUrl: server.baseUrl,
    token: server.tokens.token,
    /** Used by every request, so that an operation that began before a restart of the server can get the new ones. */
    tokens: server.tokens,
    ...serverOperations(server),
    ...sessionOperations(server),
    ...configurationOperations(server),
    ...mcpOperations(server),
    ...fileOperations(server),
    ...eventOperations(server),
  };
}
