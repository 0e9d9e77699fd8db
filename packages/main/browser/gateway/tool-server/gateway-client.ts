import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { json } from 'node:stream/consumers';
import {
  type BrowserGatewayResponse,
  type BrowserHeartbeatRequest,
  type BrowserToolRequest,
  ENDPOINT_VARIABLE,
  HEARTBEAT_ROUTE,
  TOKEN_VARIABLE,
  TOOL_ROUTE,
} from '../gateway-protocol.ts';

/** This process as a client of the host's browser gateway. */
export class GatewayClient {
  private readonly identity: Required<BrowserHeartbeatRequest>;

  constructor(
    runtimeId: string,
    private readonly environment: NodeJS.ProcessEnv,
  ) {
    this.identity = { runtimeId, clientId: `mcp-${randomUUID()}`, clientStartedAt: Date.now() };
  }

  /** Takes the runtime over from an earlier process, whose tabs come free. */
  heartbeat(): Promise<BrowserGatewayResponse> {
    return this.post(HEARTBEAT_ROUTE, this.identity);
  }

  /** An abort closes the connection, which cancels the operation in the host. */
  callTool(tool: BrowserToolRequest['tool'], signal: AbortSignal): Promise<BrowserGatewayResponse> {
    return this.post(TOOL_ROUTE, { ...this.identity, tool }, signal);
  }

  private async post(route: string, body: BrowserHeartbeatRequest | BrowserToolRequest, signal?: AbortSignal) {
    const { [ENDPOINT_VARIABLE]: endpoint, [TOKEN_VARIABLE]: token } = this.environment;
    if (!endpoint || !token) throw new Error(`${ENDPOINT_VARIABLE} and ${TOKEN_VARIABLE} are not set`);
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
    // Opens a new connection for each call, because the gateway could close a kept one just before it is used again.
    const sent = request(`${endpoint}${route}`, { method: 'POST', headers, signal, agent: false });
    const [response] = (await once(sent.end(JSON.stringify(body)), 'response')) as [IncomingMessage];
    return (await json(response)) as BrowserGatewayResponse;
  }
}
