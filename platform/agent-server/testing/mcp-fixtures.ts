import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { fieldsOf } from '@velmor/shared/is-record';
import { findProcess } from '../processes/process-table.ts';

const PROGRAM = fileURLToPath(new URL('./mcp-program.mjs', import.meta.url));

/** The entry of a real local MCP server that notes each of its processes in a file. */
export function localEntry(pidFile: string, ...words: string[]) {
  return { type: 'local', command: [process.execPath, PROGRAM, pidFile, ...words] };
}

/** The ids in a file of one id a line. */
export function notedProcesses(pidFile: string): number[] {
  return existsSync(pidFile) ? readFileSync(pidFile, 'utf8').split('\n').filter(Boolean).map(Number) : [];
}

export function livingProcesses(pidFile: string): number[] {
  return notedProcesses(pidFile).filter((pid) => findProcess(pid));
}

/**
 * A real remote MCP server with the tools "whoami" and "wait": streamable HTTP at "/mcp", the older protocol at "/sse",
 * a redirect at "/moved". It is its own authorisation server too, where every refresh token is good once.
 */
export class RemoteMcpServer {
  /** When set, the one bearer token that is let in. */
  wantedToken: string | undefined;
  /** Turns every request away that wants more than a new token. */
  refusesAll = false;
  /** Answers a tool call with 401, as for a user without the rights. */
  refusesCalls = false;
  /** Each function answers one call of "wait". */
  readonly waiting: (() => void)[] = [];
  /** Reports progress of the latest call of "wait", then has the client list the tools anew. */
  reportProgress = async () => {};
  readonly requests: { path: string; authorization?: string }[] = [];
  private refreshes = 0;
  private olderTransport: SSEServerTransport | undefined;
  private readonly server = createServer(
    { keepAliveTimeout: 0 },
    (request, response) => void this.answer(request, response),
  );

  static async start(): Promise<RemoteMcpServer> {
    const remote = new RemoteMcpServer();
    await once(remote.server.listen(0, '127.0.0.1'), 'listening');
    return remote;
  }

  get origin(): string {
    // A server on a port always has an address of this form.
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  entry(path: string, more: object = {}) {
    return { type: 'remote', url: this.origin + path, ...more };
  }

  async close(): Promise<void> {
    this.server.close().closeAllConnections();
    await once(this.server, 'close');
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const path = new URL(request.url ?? '', this.origin).pathname;
    const { authorization } = request.headers;
    this.requests.push({ path, authorization });
    if (path === '/token') return this.refresh(new URLSearchParams(await text(request)), response);
    if (path.startsWith('/.well-known/')) return response.writeHead(404).end();
    if (path === '/moved') return response.writeHead(307, { Location: '/mcp' }).end();
    if (this.refusesAll || (this.wantedToken && authorization !== `Bearer ${this.wantedToken}`)) {
      return response.writeHead(401).end(`No entry with ${authorization}`);
    }
    if (path === '/messages') return this.olderTransport?.handlePostMessage(request, response);
    if (path === '/sse' && request.method === 'GET') {
      this.olderTransport = new SSEServerTransport('/messages', response);
      return this.newServer(authorization).connect(this.olderTransport);
    }
    if (path !== '/mcp' || request.method !== 'POST') return response.writeHead(405).end();
    const message = await json(request);
    if (this.refusesCalls && fieldsOf(message).method === 'tools/call') return response.writeHead(401).end();
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await this.newServer(authorization).connect(transport);
    return transport.handleRequest(request, response, message);
  }

  private refresh(form: URLSearchParams, response: ServerResponse): unknown {
    if (form.get('refresh_token') !== `refresh-${this.refreshes}`) {
      return response.writeHead(400).end(JSON.stringify({ error: 'invalid_grant' }));
    }
    this.refreshes += 1;
    this.wantedToken = `access-${this.refreshes}`;
    const tokens = { access_token: this.wantedToken, refresh_token: `refresh-${this.refreshes}`, expires_in: 3600 };
    response.setHeader('Content-Type', 'application/json');
    return response.end(JSON.stringify({ ...tokens, token_type: 'Bearer' }));
  }

  private newServer(authorization = 'nobody'): McpServer {
    const server = new McpServer({ name: 'test', version: '1' });
    const answer = { content: [{ type: 'text' as const, text: authorization }] };
    server.registerTool('whoami', {}, () => answer);
    server.registerTool('wait', {}, ({ _meta: { progressToken = 'none' } = {}, sendNotification }) => {
      this.reportProgress = async () => {
        await sendNotification({ method: 'notifications/progress', params: { progressToken, progress: 1 } });
        await sendNotification({ method: 'notifications/tools/list_changed' });
      };
      return new Promise((resolve) => this.waiting.push(() => resolve(answer)));
    });
    return server;
  }
}
