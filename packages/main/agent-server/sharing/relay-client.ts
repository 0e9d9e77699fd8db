/*
 * Carries HTTP over a single WebSocket. `start` opens the socket, and `receive` sorts the incoming
 * frames. A "req" frame goes to `forward`, which asks the phone proxy over local HTTP and returns
 * the answer either chunk by chunk, for event streams, or as one frame. The running requests share
 * the map `exchanges`, through which a cancel, a departing phone or a closed socket aborts them.
 * The client does not reconnect by itself: it only emits "disconnected".
 */
import { EventEmitter } from 'node:events';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '@velmor/shared/is-record';
import type { WebSocket } from 'undici';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';

interface RelayTarget {
  /** Contains a credential, so it must not be logged. */
  relayWsUrl: string;
  mobileProxyUrl: string;
  workspaceId: string;
  connectionGeneration: number;
}

interface RelayEvents {
  connected: [];
  disconnected: [{ code: number; reason: string }];
  'mobile-connected': [{ deviceId: string }];
  'mobile-disconnected': [{ deviceId: string }];
}

/**
 * Only `type` has been checked. The other fields come from the network and must be converted
 * before use.
 */
interface Frame {
  type: string;
  [field: string]: unknown;
}

/**
 * One request in progress. Its `abort` ends the HTTP request as well as the copying of the answer.
 */
interface Exchange {
  id: string;
  deviceId: string | undefined;
  abort: AbortController;
}

const CONNECT_LIMIT_MS = 10_000;
const PING_INTERVAL_MS = 25_000;
/** More data waits only when the relay is slower than the phone proxy. */
const MAX_UNSENT_BYTES = 1024 * 1024;
const UNSENT_CHECK_MS = 20;
/** A response is sent as one frame, and the relay accepts at most 64 MiB. */
const LARGEST_BODY_BYTES = 47 * 1024 * 1024;
const PASSED_HEADERS = ['content-type', 'content-length', 'cache-control', 'x-request-id'];
/** They describe the phone's own connection. */
const CONNECTION_HEADERS =
  /^(?:host|connection|keep-alive|content-length|transfer-encoding|upgrade|expect|te|trailer)$/i;

/** The WebSocket to the cloud's relay. It sends the phones' requests to the phone proxy, and the answers back. */
export class RelayClient extends EventEmitter<RelayEvents> {
  /** True from the relay's confirmation until the connection closes. */
  isConnected = false;
  private socket: WebSocket | null = null;
  /**
   * It is not set back, so a stopped client cannot be started again.
   */
  private stopped = false;
  private pinging: NodeJS.Timeout | undefined;
  private context = '';
  private mobileProxyUrl = '';
  private readonly exchanges = new Map<string, Exchange>();
  /**
   * The devices that were announced with "mobile-connected" and have not been reported as gone.
   */
  private readonly phones = new Set<string>();

  constructor(private readonly log: Logger) {
    super();
  }

  /** Resolves when the socket has opened or failed, or after ten seconds. Rejects only for an unusable address. */
  async start({ relayWsUrl, mobileProxyUrl, workspaceId, connectionGeneration }: RelayTarget): Promise<void> {
    this.context = `ws=${workspaceId} gen=${connectionGeneration}`;
    this.mobileProxyUrl = mobileProxyUrl;
    // This client also uses the user's proxy settings, like all other requests.
    const { WebSocket } = await import('undici');
    // `stop` may have run during the import, when there was no socket yet that it could close.
    if (this.stopped) return;
    const socket = new WebSocket(relayWsUrl);
    this.socket = socket;
    // The limit ends only the waiting. The socket stays and may still open later, so a resolved
    // `start` does not mean that the relay is connected.
    await new Promise<void>((settled) => {
      const limit = setTimeout(() => {
        this.log.warn(`[RelayClient] event=connect_timeout timeoutMs=${CONNECT_LIMIT_MS} ${this.context}`);
        settled();
      }, CONNECT_LIMIT_MS);
      const settle = () => {
        clearTimeout(limit);
        settled();
      };
      socket.addEventListener('open', () => {
        this.log.debug(`[RelayClient] WS connected ${this.context}`);
        this.pinging = setInterval(() => void this.send({ type: 'ping' }), PING_INTERVAL_MS);
        settle();
      });
      socket.addEventListener('message', ({ data }) => this.receive(String(data)));
      // A "close" event follows.
      socket.addEventListener('error', ({ error }) => {
        const reason = messageOf(error) || 'The connection broke';
        if (!this.stopped) this.log.error(`[RelayClient] event=ws_error ${this.context}`, reason);
      });
      socket.addEventListener('close', ({ code, reason }) => {
        // Runs before `settle`, so listeners hear of the failure before `start` resolves.
        this.closed(code, reason);
        settle();
      });
    });
  }

  /** Emits no event afterwards. */
  stop(): void {
    // Set first, so that frames and errors which still arrive while the socket closes are ignored.
    this.stopped = true;
    this.removeAllListeners();
    this.release();
    this.socket?.close();
  }

  private closed(code: number, reason: string): void {
    this.log.debug(`[RelayClient] WS closed code=${code} reason=${reason} ${this.context}`);
    this.release();
    this.emit('disconnected', { code, reason });
  }

  private release(): void {
    this.isConnected = false;
    clearInterval(this.pinging);
    // An aborted exchange ends without an error frame, as `forward` checks the signal.
    for (const { abort } of this.exchanges.values()) abort.abort();
    this.exchanges.clear();
  }

  private receive(text: string): void {
    if (this.stopped) return;
    const frame = frameOf(text);
    if (!frame) {
      const reason = 'Invalid frame: missing type field';
      this.log.error(`[RelayClient] event=frame_parse_failed ${this.context}`, reason);
      return;
    }
    // Frames of an unknown type are ignored.
    switch (frame.type) {
      case 'connected':
        this.isConnected = true;
        this.log.info(`[RelayClient] event=relay_confirmed role=${frame.role} ${this.context}`);
        this.emit('connected');
        break;
      case 'ping':
        void this.send({ type: 'pong' });
        break;
      case 'req':
        // Not awaited, so that a long event stream does not hold up the requests of other phones.
        this.forward(frame).catch((error) =>
          this.log.error(`[RelayClient] event=forward_request_failed ${this.context}`, messageOf(error)),
        );
        break;
      case 'cancel':
        // The exchange may have ended already, and then there is nothing to cancel.
        this.exchanges.get(firstText(frame.id))?.abort.abort();
        break;
      case 'mobile_disconnected':
        this.phoneLeft(firstText(frame.deviceId));
    }
  }

  /**
   * No frame announces a new phone: it counts as connected from its first request that names a
   * device.
   */
  private phoneCame(deviceId: string): void {
    if (this.phones.has(deviceId)) return;
    this.phones.add(deviceId);
    this.log.info(`[RelayClient] event=mobile_connected device=${deviceId} ${this.context}`);
    this.emit('mobile-connected', { deviceId });
  }

  private phoneLeft(deviceId: string): void {
    for (const exchange of this.exchanges.values()) if (exchange.deviceId === deviceId) exchange.abort.abort();
    this.phones.delete(deviceId);
    this.log.info(`[RelayClient] event=mobile_disconnected device=${deviceId} ${this.context}`);
    this.emit('mobile-disconnected', { deviceId });
  }

  private async forward(frame: Frame): Promise<void> {
    const id = firstText(frame.id);
    const deviceId = firstText(frame.deviceId) || undefined;
    if (deviceId) this.phoneCame(deviceId);
    const exchange: Exchange = { id, deviceId, abort: new AbortController() };
    this.exchanges.set(id, exchange);
    const about = `${frame.method} ${firstText(frame.path).split('?')[0]} id=${id} ${this.context}`;
    // Names the stage that failed. It stays "proxy_error" until the answer turns out to be an
    // event stream. After that the phone may already have received the head and some chunks.
    let code = 'proxy_error';
    try {
      this.log.debug(`[RelayClient] event=proxy_request ${about} device=${deviceId ?? '-'}`);
      const answer = await this.ask(frame, exchange.abort.signal);
      this.log.debug(`[RelayClient] event=proxy_response status=${answer.statusCode} ${about}`);
      if (answer.headers['content-type']?.includes('text/event-stream')) {
        code = 'stream_error';
        await this.passStream(answer, exchange);
      } else await this.passWhole(answer, exchange);
    } catch (error) {
      // The phone has cancelled or left, or the socket is closed, so nobody waits for an error.
      if (exchange.abort.signal.aborted) return;
      const fallback = code === 'stream_error' ? 'Stream read error' : 'Unknown proxy error';
      const message = messageOf(error) || fallback;
      if (code === 'proxy_error') this.log.warn(`[RelayClient] event=proxy_request_failed ${about}`, message);
      await this.send({ type: 'error', id, deviceId, code, message });
    } finally {
      // A later request with the same id may have replaced the entry, and its controller must stay
      // reachable.
      if (this.exchanges.get(id) === exchange) this.exchanges.delete(id);
    }
  }

  /**
   * Resolves as soon as the head of the answer is there, with the body still to be read. The
   * length header is computed from the decoded bytes, because the phone's own one is filtered out
   * by `headersOf`.
   */
  private ask(frame: Frame, signal: AbortSignal): Promise<IncomingMessage> {
    const body = Buffer.from(firstText(frame.body), 'base64');
    return new Promise((resolve, reject) => {
      const request = httpRequest(addressOf(this.mobileProxyUrl, frame.path), {
        method: firstText(frame.method) || 'GET',
        headers: { ...headersOf(frame.headers), ...(body.length > 0 && { 'content-length': body.length }) },
        agent: false,
        signal,
      });
      request.on('response', resolve).on('error', reject).end(body);
    });
  }

  private async passStream(answer: IncomingMessage, { id, deviceId, abort }: Exchange): Promise<void> {
    await this.send({ type: 'resp_head', id, deviceId, ...headOf(answer) });
    for await (const chunk of answer) {
      // Waits while the relay accepts nothing more, so that the stream does not fill the memory.
      await this.send({ type: 'resp_chunk', id, deviceId, chunk: chunk.toString('base64') });
      // The exchange may have been aborted while `send` waited. No "resp_end" is sent then.
      if (abort.signal.aborted) return;
    }
    await this.send({ type: 'resp_end', id, deviceId });
  }

  private async passWhole(answer: IncomingMessage, { id, deviceId }: Exchange): Promise<void> {
    const chunks: Buffer[] = [];
    let size = 0;
    // Leaving the loop with an error also destroys the answer, so the rest is not downloaded.
    // Since no part has been sent yet, the phone gets just the error frame.
    for await (const chunk of answer) {
      size += chunk.length;
      // For a larger frame the relay would close the connection of all phones.
      if (size > LARGEST_BODY_BYTES) throw new Error('The response is too large for the relay');
      chunks.push(chunk);
    }
    // Base64 turns 3 bytes into 4 characters, so the largest body of 47 MiB becomes about 62.7
    // MiB. The rest of the 64 MiB is left for the head and the ids.
    await this.send({ type: 'resp', id, deviceId, ...headOf(answer), body: Buffer.concat(chunks).toString('base64') });
  }

  /** Resolves when the relay is ready for the next frame. Without an open socket the frame is dropped. */
  private async send(frame: Frame): Promise<void> {
    const { socket } = this;
    // Asked again in each round of the loop below, because the unsent bytes of a socket that has
    // closed would never drain, and the wait would not end.
    const isOpen = () => socket?.readyState === socket?.OPEN;
    if (!socket || !isOpen()) return;
    socket.send(JSON.stringify(frame));
    // The frame is already handed over, so the wait only delays the caller's next one. All
    // exchanges share this buffer, and one slow connection slows them all.
    while (isOpen() && socket.bufferedAmount > MAX_UNSENT_BYTES) await sleep(UNSENT_CHECK_MS);
  }
}

function frameOf(text: string): Frame | undefined {
  const frame = jsonOf(text);
  return isRecord(frame) && typeof frame.type === 'string' ? { ...frame, type: frame.type } : undefined;
}

/** Refuses a path such as "@other.host/x", which would change the host of the address. */
function addressOf(mobileProxyUrl: string, path: unknown): URL {
  // `mobileProxyUrl` must be a bare origin: with a trailing slash the comparison below would
  // refuse every path. The leading slash of the path matters too, since "1/x" after port 5000
  // would give port 50001.
  const text = firstText(path);
  const address = mobileProxyUrl + text;
  if (!text.startsWith('/') || !URL.canParse(address) || new URL(address).origin !== mobileProxyUrl) {
    throw new Error('Invalid path');
  }
  return new URL(address);
}

function headersOf(headers: unknown): Record<string, string> {
  if (!isRecord(headers)) return {};
  const passed = Object.entries(headers).filter(([name]) => !CONNECTION_HEADERS.test(name));
  // A header with several values becomes one text: `["a", "b"]` is sent as "a,b".
  return Object.fromEntries(passed.map(([name, value]) => [name, String(value)]));
}

function headOf({ statusCode, headers }: IncomingMessage) {
  // Node gives header names in lower case, so the list must use it too. The pair is wrapped twice
  // because `flatMap` removes one level of arrays.
  const passed = PASSED_HEADERS.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]]));
  return { status: statusCode, headers: Object.fromEntries(passed) };
}
