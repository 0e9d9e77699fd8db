import { configurationOperations } from './configuration-operations.ts';
import { eventOperations } from './event-operations.ts';
import { fileOperations } from './file-operations.ts';
import { mcpOperations } from './mcp-operations.ts';
import { ServerConnection } from './server-connection.ts';
import { serverOperations } from './server-operations.ts';
import { sessionOperations } from './session-operations.ts';

/** Every operation of the agent server's HTTP API. A new address or token makes a new client. */
export type AgentServerClient = Readonly<ReturnType<typeof clientOf>>;

/**
 * Null until both address and token are known.
 * @param former The client so far. If the address is the same, it gets the new tokens as well: the next step of a dialog, or
 * a request that is repeated after a repair, still uses it.
 */
export function createAgentServerClient(
  { baseUrl, token, hostToken }: Partial<Record<'baseUrl' | 'token' | 'hostToken', string | null>>,
  former?: AgentServerClient | null,
): AgentServerClient | null {
  if (!baseUrl || !token) return null;
  const address = baseUrl.replace(/\/+$/, '');
  const tokens = { token, hostToken: hostToken || undefined, renewal: undefined };
  const shared = former?.baseUrl === address ? Object.assign(former.tokens, tokens) : tokens;
  return clientOf(new ServerConnection(address, shared));
}

function clientOf(server: ServerConnection) {
  return {
    baseUrl: server.baseUrl,
    token: server.tokens.token,
    /** Of every request, also of earlier clients for the same address. */
    tokens: server.tokens,
    ...serverOperations(server),
    ...sessionOperations(server),
    ...configurationOperations(server),
    ...mcpOperations(server),
    ...fileOperations(server),
    ...eventOperations(server),
  };
}
