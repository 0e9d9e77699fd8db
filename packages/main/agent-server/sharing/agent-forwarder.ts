import {
  request as httpRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import { pipeline } from 'node:stream';
import { text } from 'node:stream/consumers';
import { fieldsOf } from '@velmor/shared/is-record';
import { percentDecoded } from '@velmor/shared/percent-decoding';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { route } from '../service/server-request.ts';
import type { ConnectedDevices } from './connected-devices.ts';
import { replyJson } from './json-reply.ts';
import type { PendingRunTracker } from './pending-run-tracker.ts';

/** The agent server behind a phone proxy, and the one workspace that its phones may use. */
export interface MobileProxyConnection {
  serverBaseUrl: string;
  clientToken: string;
  workspaceId: string;
  directory: string;
}

interface Caller {
  connection: MobileProxyConnection;
  deviceId: string | undefined;
}

/** They describe one connection. If they were forwarded, the server could read one request as two. */
const CONNECTION_HEADERS = [
  'connection',
  'expect',
  'keep-alive',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
];
/** The headers that this host sets itself, and the one that identifies it to the agent server. */
const OWN_HEADERS = ['authorization', 'host', 'accept-encoding', 'x-zarn-directory', 'x-halden-host-token'];
const BODILESS_METHODS = ['GET', 'HEAD'];
const SESSION_ROUTE = /^\/session\/([^/]+)\/[^/]/;
const QUOTED_CHARACTERS = 200;

/** Forwards a phone's requests to the agent server's routes of the shared workspace. */
export class AgentForwarder {
  /** The number of open event streams. */
  activeConnections = 0;

  constructor(
    private readonly devices: Pick<ConnectedDevices, 'openStream'>,
    private readonly runs: Pick<PendingRunTracker, 'markRunStarted'>,
    private readonly log: Logger,
  ) {}

  forward(request: IncomingMessage, response: ServerResponse, { connection, deviceId }: Caller): void {
    const { method = 'GET', url = '', headers } = request;
    const target = targetOf(url, connection);
    if (!target) {
      replyJson(response, 404, { code: 'not_found', message: url });
      return;
    }
    const { path, address } = target;
    this.noteRun(method, path, connection.workspaceId, deviceId);

    // Opens a new connection, because a pooled one may belong to a server that has ended.
    const forwarded = httpRequest(address, { method, headers: headersFor(request, connection), agent: false });
    forwarded.on('error', (error) => {
      // Read the rest of the body, which would otherwise block the phone's next request.
      request.unpipe().resume();
      this.fail(response, error);
    });
    forwarded.on('response', (answer) => {
      if (method === 'GET' && percentDecoded(path) === '/session' && answer.statusCode === 200) {
        this.answerSessionList(answer, response, connection.directory).catch((error) => this.fail(response, error));
        return;
      }
      response.writeHead(answer.statusCode ?? 502, headersFrom(answer.headers));
      // Send the headers of an event stream before its first event.
      response.flushHeaders();
      pipeline(answer, response, () => {});
    });
    if (headers.accept?.includes('text/event-stream')) this.countStream(response, deviceId);
    // When the phone disconnects, the forwarded request ends too.
    response.once('close', () => forwarded.destroy());
    if (BODILESS_METHODS.includes(method)) forwarded.end();
    else request.pipe(forwarded);
  }

  /** Records a call that may start a run in a session, so that the phone can be notified of the run's end. */
  private noteRun(method: string, path: string, workspaceId: string, deviceId: string | undefined): void {
    const sessionId = percentDecoded(SESSION_ROUTE.exec(path)?.[1] ?? '');
    if (method === 'POST' && sessionId) this.runs.markRunStarted(workspaceId, sessionId, deviceId);
  }

  private countStream(response: ServerResponse, deviceId: string | undefined): void {
    const endStream = this.devices.openStream(deviceId);
    this.activeConnections += 1;
    response.once('close', () => {
      this.activeConnections -= 1;
      endStream();
    });
  }

  /** The phone only sees the sessions of the workspace's own folder, not those of folders inside it. */
  private async answerSessionList(answer: IncomingMessage, response: ServerResponse, folder: string): Promise<void> {
    const body = await text(answer);
    const { 'content-length': _, ...headers } = headersFrom(answer.headers);
    const reply = (content: string) =>
      response.writeHead(200, { ...headers, 'content-length': Buffer.byteLength(content) }).end(content);
    try {
      const parsed: unknown = JSON.parse(body);
      const sessions = Array.isArray(parsed) ? parsed : [];
      const kept = sessions.filter((session) => isFolder(firstText(fieldsOf(session).directory), folder));
      this.log.info(`[MobileProxy][session] filtered ${kept.length}/${sessions.length} for ${folder}`);
      reply(JSON.stringify(kept));
    } catch (error) {
      const preview = body.slice(0, QUOTED_CHARACTERS);
      this.log.warn('[MobileProxy][session] parse failed:', messageOf(error), 'preview:', preview);
      reply(body);
    }
  }

  private fail(response: ServerResponse, error: unknown): void {
    // The phone has disconnected, which ended the request.
    if (response.destroyed) return;
    this.log.warn('[MobileProxy] Proxy error:', messageOf(error));
    const message = `Failed to connect to halden-server: ${messageOf(error)}`;
    replyJson(response, 502, { code: 'proxy_error', message });
  }
}

/** Undefined when the path leaves the workspace's routes. The returned address is the one that was checked. */
function targetOf(url: string, connection: MobileProxyConnection): { path: string; address: URL } | undefined {
  const prefix = route`/w/${connection.workspaceId}/zarn`;
  const whole = connection.serverBaseUrl + prefix + url;
  if (!url.startsWith('/') || !URL.canParse(whole)) return undefined;
  // Parsing resolves "..", also when it is percent-encoded or written with backslashes.
  const address = new URL(whole);
  if (!address.pathname.startsWith(`${prefix}/`)) return undefined;
  return { path: address.pathname.slice(prefix.length), address };
}

function headersFor(request: IncomingMessage, { clientToken, directory }: MobileProxyConnection): OutgoingHttpHeaders {
  const { method = 'GET', headers } = request;
  const dropped = [...CONNECTION_HEADERS, ...OWN_HEADERS];
  if (BODILESS_METHODS.includes(method)) dropped.push('content-length');
  return {
    ...withoutHeaders(headers, dropped),
    ...(!BODILESS_METHODS.includes(method) && headers['transfer-encoding'] && { 'transfer-encoding': 'chunked' }),
    'accept-encoding': 'identity',
    Authorization: `Bearer ${clientToken}`,
    ...(directory && { 'x-zarn-directory': encodeURIComponent(directory) }),
  };
}

function headersFrom(headers: IncomingHttpHeaders): OutgoingHttpHeaders {
  const passed = withoutHeaders(headers, [...CONNECTION_HEADERS, 'content-encoding']);
  return { ...passed, 'access-control-allow-origin': '*' };
}

function withoutHeaders(headers: IncomingHttpHeaders, names: string[]): OutgoingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)));
}

/** Sessions give their folder either plain or percent-encoded. */
function isFolder(directory: string, folder: string): boolean {
  return directory !== '' && [directory, percentDecoded(directory)].includes(folder);
}
