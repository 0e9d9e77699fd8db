/*
 * Takes tool calls and heartbeats as JSON over HTTP and passes them to the automation service. A
 * request has to show the token before its route is looked at, and its body is read only for a
 * known POST route. Whatever is thrown on the way becomes an error reply in one place, `handle`.
 * `running` and `starting` hold the server's state: starts at the same time share one server, and
 * a stop first waits for a start that is under way.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import {
  BrowserAutomationError,
  type BrowserErrorCode,
  invalidRequest,
  toBrowserErrorPayload,
} from '../driving/automation-errors.ts';
import type { BrowserAutomationService } from './browser-tool-service.ts';
import { type BrowserGatewayResponse, HEARTBEAT_ROUTE, TOOL_ROUTE } from './gateway-protocol.ts';
import { requiredText } from './tool-arguments.ts';

/**
 * The limit itself is still accepted: 262,144 bytes pass, 262,145 do not.
 */
const MAX_BODY_BYTES = 262_144;
/**
 * In characters. The default token has 43, so this concerns only a `makeToken` that is passed in.
 */
const MIN_TOKEN_LENGTH = 32;
/** Every other failure is answered 200: clients read the code. */
const STATUS_OF_CODE: Partial<Record<BrowserErrorCode, number>> = { UNAUTHORIZED: 401, INVALID_REQUEST: 400 };

export interface GatewayAddress {
  endpoint: string;
  token: string;
}

/** The HTTP server on the loopback address through which the agent's tool server drives the browser. */
export class BrowserAutomationGateway {
  /**
   * Set once the server listens, and cleared before its connections are closed. Without it every
   * request is refused, as there is no token to compare with.
   */
  private running: { server: Server; address: GatewayAddress } | null = null;
  private starting: Promise<GatewayAddress> | null = null;

  constructor(
    private readonly service: Pick<BrowserAutomationService, 'callTool' | 'heartbeat'>,
    private readonly log: Logger,
    private readonly makeToken = () => randomBytes(32).toString('base64url'),
  ) {}

  /** Gives the address of the running gateway, or starts one. */
  async start(): Promise<GatewayAddress> {
    if (this.running) return this.running.address;
    // Callers that come during a start get the same promise. `listen` sets `running` before this
    // is cleared, so no caller in between opens a second server. A failed start is cleared as
    // well, and the next call tries again.
    this.starting ??= this.listen().finally(() => {
      this.starting = null;
    });
    return this.starting;
  }

  async stop(): Promise<void> {
    // A start that fails reports to its own caller, and leaves nothing to stop.
    await this.starting?.catch(() => undefined);
    const server = this.running?.server;
    // Cleared before the first wait of the closing, so that a second stop finds nothing to do, and
    // returns without waiting for the first.
    this.running = null;
    if (!server) return;
    // The listener is in place before the connections are cut, so the event cannot be missed.
    const closed = once(server.close(), 'close');
    // Closing the server alone would wait for running calls, which can take 30 seconds.
    server.closeAllConnections();
    await closed;
  }

  isRunning(): boolean {
    return this.running !== null;
  }

  getEnvironment(): GatewayAddress {
    if (!this.running) throw new Error('Browser automation gateway is not running');
    return this.running.address;
  }

  private async listen(): Promise<GatewayAddress> {
    const token = this.makeToken();
    // Checked before a port is opened, so that a failure here leaves nothing behind.
    if (token.length < MIN_TOKEN_LENGTH) throw new Error('Browser gateway token is too short');
    const server = createServer((request, response) => void this.handle(request, response));
    // Port 0 lets the system choose a free one. `once` rejects when an error comes first, which
    // makes the start fail.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // From here on nobody waits for an error, and one without a listener would be thrown as
    // uncaught.
    server.on('error', (error) => this.log.error('[BrowserAutomationGateway] server error:', error));
    const bound = server.address();
    if (bound === null || typeof bound === 'string') {
      server.close();
      throw new Error('Browser gateway did not receive a TCP port');
    }
    const address = { endpoint: `http://127.0.0.1:${bound.port}`, token };
    this.running = { server, address };
    this.log.info(`[BrowserAutomationGateway] Listening on ${address.endpoint}`);
    return address;
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (!this.isAuthorized(request))
        throw new BrowserAutomationError('UNAUTHORIZED', 'Invalid browser gateway token');
      const result = await this.route(request, response);
      if (result) reply(response, 200, { ok: true, result });
      else reply(response, 404, { ok: false, error: toBrowserErrorPayload(invalidRequest('Route not found')) });
    } catch (thrown) {
      const error = toBrowserErrorPayload(thrown);
      // For example, INVALID_REQUEST gives 400 and CANCELLED gives 200. An unknown route does not
      // pass here, and so keeps its 404.
      reply(response, STATUS_OF_CODE[error.code] ?? 200, { ok: false, error });
    }
  }

  private isAuthorized({ headers }: IncomingMessage): boolean {
    if (!this.running) return false;
    const expected = Buffer.from(`Bearer ${this.running.address.token}`);
    const given = Buffer.from(headers.authorization ?? '');
    // `timingSafeEqual` throws when the lengths differ, so they are compared first. A missing
    // header counts as an empty one.
    return given.length === expected.length && timingSafeEqual(given, expected);
  }

  /** The route's result, or null when there is no such route. */
  private async route(request: IncomingMessage, response: ServerResponse): Promise<object | null> {
    const { method, url } = request;
    if (method === 'GET' && url === '/health') return { status: 'ok' };
    if (method !== 'POST' || (url !== TOOL_ROUTE && url !== HEARTBEAT_ROUTE)) return null;
    // Made before the body is read: if the client left during the reading, a later listener would
    // miss the event.
    const signal = signalOfDisconnect(response);
    const body = await readJsonBody(request);
    const clientId = requiredText(body, 'clientId');
    const clientStartedAt = typeof body.clientStartedAt === 'number' ? body.clientStartedAt : undefined;
    if (url === HEARTBEAT_ROUTE) {
      // A heartbeat may leave the runtime out, a tool call may not.
      const runtimeId = typeof body.runtimeId === 'string' ? body.runtimeId : undefined;
      return this.service.heartbeat(clientId, runtimeId, clientStartedAt);
    }
    const runtimeId = requiredText(body, 'runtimeId');
    if (!isRecord(body.tool)) throw invalidRequest('tool must be an object');
    return this.service.callTool({ runtimeId, clientId, clientStartedAt, mcpClient: true, signal }, body.tool);
  }
}

function signalOfDisconnect(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  // "close" also follows an answer that was sent completely. Only one that was cut off aborts the
  // call.
  response.once('close', () => response.writableFinished || controller.abort());
  return controller.signal;
}

async function readJsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      // Counted before the chunk is kept, so that no more than the limit is ever held.
      size += chunk.length;
      if (size > MAX_BODY_BYTES) break;
      chunks.push(chunk);
    }
  } catch (cause) {
    throw new BrowserAutomationError('CANCELLED', 'Browser gateway request was disconnected', { cause });
  }
  // Leaving the loop early has destroyed the stream.
  if (size > MAX_BODY_BYTES) throw invalidRequest('Request body is too large');
  // Joined as bytes first, because a character may be split between two chunks. An empty body
  // becomes an empty object, so that the error names the missing field.
  const body = parseJson(Buffer.concat(chunks).toString() || '{}');
  if (!isRecord(body)) throw invalidRequest('Request body is not valid JSON');
  return body;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Valid JSON never gives undefined, and the caller refuses it like any other value that is not
    // an object.
    return undefined;
  }
}

function reply(response: ServerResponse, status: number, body: BrowserGatewayResponse): void {
  // The client may have gone while the tool was running, and then there is nobody to answer.
  if (response.headersSent || response.destroyed) return;
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' });
  response.end(JSON.stringify(body));
}
