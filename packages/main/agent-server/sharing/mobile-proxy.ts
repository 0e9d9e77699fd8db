import { randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { MobileProxyInfo } from '@velmor/shared/actions/halden';
import type { Logger } from '../../core/base/host-logger.ts';
import { AgentForwarder, type MobileProxyConnection } from './agent-forwarder.ts';
import { ConnectedDevices } from './connected-devices.ts';
import { replyJson } from './json-reply.ts';
import { lanEndpoints } from './lan-endpoints.ts';
import type { MobileRoutes } from './mobile-routes.ts';
import type { PendingRunTracker } from './pending-run-tracker.ts';

export interface MobileProxyNeeds {
  routes: Pick<MobileRoutes, 'answer'>;
  runs: Pick<PendingRunTracker, 'markRunStarted'>;
  /** Repairs a broken configuration before it makes the agent server refuse a prompt. Never rejects. */
  repairIfRefused(workspaceId: string): Promise<unknown>;
  log: Logger;
}

const PROMPT_ROUTE = /^\/session\/[^/]+\/prompt_async(?:\?|$)/;

/**
 * The HTTP server through which phones use one shared workspace. No other port of the program is reachable from the
 * network. Every request but "/health" needs the token, and forwarded requests stay below the workspace's agent routes.
 */
export class MobileProxy {
  private listening: { server: Server; port: number } | null = null;
  private mobileToken = randomUUID() as string;
  private connection: MobileProxyConnection | null = null;
  private workspaceName = '';
  private readonly devices = new ConnectedDevices();
  private readonly forwarder: AgentForwarder;

  constructor(
    private readonly workspaceId: string,
    private readonly needs: MobileProxyNeeds,
  ) {
    this.forwarder = new AgentForwarder(this.devices, needs.runs, needs.log);
  }

  /** Returns the port, which the system chooses. */
  async start(start: { connection: MobileProxyConnection; workspaceName: string }): Promise<number> {
    const { log } = this.needs;
    this.connection = start.connection;
    this.workspaceName = start.workspaceName;
    if (this.listening) {
      log.info('[MobileProxy] Already running on port', this.listening.port);
      return this.listening.port;
    }
    const server = createServer((request, response) => {
      this.answer(request, response).catch((error: unknown) => {
        log.error('[MobileProxy] Request failed:', error);
        response.destroy();
      });
    });
    server.on('error', (error) => log.error('[MobileProxy] Server error:', error));
    await once(server.listen(0, '0.0.0.0'), 'listening');
    const address = server.address();
    if (address === null || typeof address === 'string') throw new Error('[MobileProxy] Failed to get server address');
    const { port } = address;
    this.listening = { server, port };
    const { serverBaseUrl, workspaceId } = start.connection;
    log.info(`[MobileProxy] Started on 0.0.0.0:${port} (via halden-server)`);
    log.info(`[MobileProxy] Routing to: ${serverBaseUrl}/w/${workspaceId}/zarn/*`);
    return port;
  }

  /** Also closes the open event streams. */
  stop(): void {
    if (!this.listening) return;
    const { server } = this.listening;
    this.listening = null;
    server.close();
    server.closeAllConnections();
    this.needs.log.info('[MobileProxy] Stopped');
  }

  /** Without a connection, phones get the answer that the agent server is not running. */
  updateConnection(connection: MobileProxyConnection | null): void {
    this.connection = connection;
    const target = connection ? `${connection.serverBaseUrl}/w/${connection.workspaceId}` : 'none';
    this.needs.log.info(`[MobileProxy] Connection updated: ${target}`);
  }

  /** The old token is refused at once, and the event streams that use it are closed. */
  regenerateToken(): string {
    this.mobileToken = randomUUID();
    this.listening?.server.closeAllConnections();
    this.devices.clear();
    this.needs.log.info('[MobileProxy] Token regenerated');
    return this.mobileToken;
  }

  getInfo(): MobileProxyInfo | null {
    if (!this.listening) return null;
    const { port } = this.listening;
    return {
      running: true,
      port,
      mobileToken: this.mobileToken,
      workspaceId: this.workspaceId,
      workspaceName: this.workspaceName,
      endpoints: lanEndpoints(port),
      zarnConnected: this.connection !== null,
      connectedClients: this.forwarder.activeConnections,
      connectedDevices: this.devices.list(),
    };
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url = '', headers } = request;
    const { workspaceId, workspaceName } = this;
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE, OPTIONS');
    response.setHeader('Access-Control-Allow-Headers', 'Content-Type, Authorization');

    if (method === 'OPTIONS') {
      response.writeHead(204).end();
      return;
    }
    if (url === '/health') {
      const zarnConnected = this.connection !== null;
      replyJson(response, 200, { ok: true, service: 'velmor-mobile-proxy', workspaceId, workspaceName, zarnConnected });
      return;
    }
    if (!this.holdsToken(headers.authorization)) {
      replyJson(response, 401, { code: 'unauthorized', message: 'Invalid mobile token' });
      return;
    }
    if (method === 'POST' && PROMPT_ROUTE.test(url)) await this.needs.repairIfRefused(workspaceId);
    // Read it only now: a repair replaces the agent server's process, and with it the token.
    const { connection } = this;
    if (!connection) {
      replyJson(response, 503, { code: 'zarn_unavailable', message: 'Halden server is not connected' });
      return;
    }
    const deviceId = this.devices.note(headers);
    if (url.startsWith('/mobile/')) {
      await this.needs.routes.answer(request, response);
      return;
    }
    // The phone may have given up meanwhile.
    if (!response.destroyed) this.forwarder.forward(request, response, { connection, deviceId });
  }

  private holdsToken(authorization = ''): boolean {
    const [given, expected] = [Buffer.from(authorization), Buffer.from(`Bearer ${this.mobileToken}`)];
    return given.length === expected.length && timingSafeEqual(given, expected);
  }
}
