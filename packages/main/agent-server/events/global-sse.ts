import { type ClientRequest, get, type IncomingMessage } from 'node:http';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { type EventBlock, EventBlocks } from './event-blocks.ts';
import { GuardedEmitter } from './guarded-emitter.ts';

/** One event with its envelope, as the stream sends it. */
export interface StreamEnvelope {
  directory: string | null;
  eventId?: string;
  payload: Record<string, unknown>;
}

interface StreamSource {
  baseUrl: string;
  token: string;
}

interface StreamEvents {
  /** Every event, including those that only keep the connection alive. */
  event: [StreamEnvelope];
  connected: [{ reconnected: boolean }];
  disconnected: [reason: string];
}

/** The server sends a heartbeat every ten seconds. */
const SILENCE_LIMIT_MS = 45_000;
const FIRST_DELAY_MS = 500;
const LONGEST_DELAY_MS = 5000;
const MAX_ATTEMPTS = 20;
const LOGGED_ATTEMPTS = [1, 10, MAX_ATTEMPTS];
const QUOTED_CHARACTERS = 200;

/** The host's only subscription to the events of all workspaces. It monitors the connection and reconnects. */
export class GlobalSSE extends GuardedEmitter<StreamEvents> {
  private source: StreamSource | null = null;
  private paused = false;
  /** The current connection. Events of an earlier one are ignored. */
  private request: ClientRequest | null = null;
  private watchdog: NodeJS.Timeout | undefined;
  private reconnectTimer: NodeJS.Timeout | undefined;
  private attempts = 0;
  private hasConnected = false;
  private received = 0;
  private readonly verbose = process.env.VELMOR_VERBOSE_SSE_LOGS === '1';

  /** @param source Read again at every connection, because a replaced server has a new token. */
  start(source: StreamSource): void {
    const { baseUrl, token } = source;
    if (this.source?.baseUrl === baseUrl && this.source.token === token) return;
    this.source = source;
    this.paused = false;
    this.log.info(`[GlobalSSE] start baseUrl=${baseUrl}`);
    this.connectAfresh();
  }

  stop(): void {
    if (!this.source) return;
    this.log.info(`[GlobalSSE] stop (received ${this.received} events)`);
    this.source = null;
    this.paused = false;
    this.hasConnected = false;
    this.received = 0;
    this.tearDown();
  }

  restart(source: StreamSource): void {
    this.stop();
    this.start(source);
  }

  pause(): void {
    if (!this.source) return;
    this.paused = true;
    this.tearDown();
  }

  resume(): void {
    if (!this.paused) return;
    this.paused = false;
    this.connectAfresh();
  }

  /** Connects at once, even after the last attempt has been given up. */
  ensureConnected(): void {
    if (!this.request) this.connectAfresh();
  }

  recoverAfterNetwork(): void {
    if (this.paused) this.resume();
    else this.ensureConnected();
  }

  /** Keeps the connection until it ends, and opens no other before `reconnect`. */
  hold(): void {
    this.paused = true;
  }

  /** Opens a new connection to a server that was replaced at the same address. */
  reconnect(): void {
    this.paused = false;
    this.connectAfresh();
  }

  /** Resolves when the current connection attempt has succeeded, failed or been cancelled. */
  settled(): Promise<void> {
    const { request } = this;
    return new Promise((resolve) => {
      if (request) request.once('response', () => resolve()).once('close', resolve);
      else resolve();
    });
  }

  private connectAfresh(): void {
    this.attempts = 0;
    this.connect();
  }

  private connect(): void {
    if (!this.source || this.paused) return;
    this.tearDown();
    const request = get(new URL('/zarn/global/event', this.source.baseUrl), {
      // Opens a new connection, because a pooled one may belong to a server that has ended.
      agent: false,
      headers: {
        Authorization: `Bearer ${this.source.token}`,
        Accept: 'text/event-stream',
        'Cache-Control': 'no-cache',
      },
    });
    this.request = request;
    this.watchdog = setTimeout(() => {
      this.lose(request, 'heartbeat_timeout', `heartbeat timeout (${SILENCE_LIMIT_MS}ms), reconnecting`);
    }, SILENCE_LIMIT_MS);
    request.on('response', (response) => this.read(request, response));
    request.on('error', (error) => this.lose(request, 'error_request', `request error: ${error.message}`));
  }

  private read(request: ClientRequest, response: IncomingMessage): void {
    response.on('error', (error) => this.lose(request, 'error_response', `response error: ${error.message}`));
    if (response.statusCode !== 200) {
      this.lose(request, `http_${response.statusCode}`, `non-200 status: ${response.statusCode}`);
      return;
    }
    const reconnected = this.hasConnected;
    this.hasConnected = true;
    this.attempts = 0;
    this.log.info(`[GlobalSSE] connected${reconnected ? ' (reconnected)' : ''}`);

    const blocks = new EventBlocks();
    response.setEncoding('utf8');
    response.on('data', (chunk: string) => {
      this.watchdog?.refresh();
      for (const block of blocks.take(chunk)) {
        if (request === this.request) this.deliver(block);
      }
    });
    response.on('end', () => this.lose(request, 'server_end'));
    response.on('close', () => this.lose(request, 'server_close'));
    this.emit('connected', { reconnected });
  }

  private deliver(block: EventBlock): void {
    const envelope = this.readEnvelope(block);
    if (!envelope) return;
    this.received += 1;
    if (this.received === 1) {
      const type = envelope.payload.type ?? '(unknown)';
      this.log.info(`[GlobalSSE] first event received: type=${type}, dir=${envelope.directory ?? '(none)'}`);
    }
    if (this.verbose && this.received % 100 === 0) this.log.debug(`[GlobalSSE] received ${this.received} events`);
    this.emit('event', envelope);
  }

  private readEnvelope({ id, data }: EventBlock): StreamEnvelope | null {
    try {
      const { directory, payload } = fieldsOf(JSON.parse(data));
      if (typeof payload === 'object' && payload !== null) {
        return { directory: typeof directory === 'string' ? directory : null, eventId: id, payload: fieldsOf(payload) };
      }
      this.log.warn(`[GlobalSSE] envelope missing payload: ${data.slice(0, QUOTED_CHARACTERS)}`);
    } catch (error) {
      this.log.warn(`[GlobalSSE] JSON parse failed: ${messageOf(error)}, raw=${data.slice(0, QUOTED_CHARACTERS)}`);
    }
    return null;
  }

  /** @param warning Absent when the server has closed the connection normally. */
  private lose(request: ClientRequest, reason: string, warning?: string): void {
    if (request !== this.request) return;
    if (warning) this.log.warn(`[GlobalSSE] ${warning}`);
    else this.log.info(`[GlobalSSE] connection closed (${reason}), reconnecting`);
    this.tearDown();
    this.scheduleReconnect(reason);
    this.emit('disconnected', reason);
  }

  private scheduleReconnect(reason: string): void {
    if (this.attempts >= MAX_ATTEMPTS) {
      this.log.warn(`[GlobalSSE] exhausted ${MAX_ATTEMPTS} reconnect attempts, stop retrying (last reason=${reason})`);
      return;
    }
    const delay = Math.min(FIRST_DELAY_MS * 2 ** this.attempts, LONGEST_DELAY_MS);
    this.attempts += 1;
    if (LOGGED_ATTEMPTS.includes(this.attempts)) {
      this.log.info(`[GlobalSSE] reconnect in ${delay}ms (attempt ${this.attempts}, reason=${reason})`);
    }
    this.reconnectTimer = setTimeout(() => this.connect(), delay);
  }

  private tearDown(): void {
    const { request } = this;
    this.request = null;
    request?.destroy();
    clearTimeout(this.watchdog);
    this.watchdog = undefined;
    clearTimeout(this.reconnectTimer);
  }
}
