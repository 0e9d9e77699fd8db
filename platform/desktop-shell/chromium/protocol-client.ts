import { constants } from 'node:buffer';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import { Emitter, guarded } from '../emitter.ts';
import type { Unsubscribe } from '../shell.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export type CommandName = keyof Commands;
export type CommandParameters<Name extends CommandName> = Commands[Name]['paramsType'];
export type CommandResult<Name extends CommandName> = Commands[Name]['returnType'];
type EventName = keyof Events;
export type EventPayload<Name extends EventName> = Events[Name][0];

/** The browser's error answer to a command, or the reason why there is no answer. */
export class ProtocolError extends Error {
  constructor(method: string, message: string) {
    super(`${method}: ${message}`);
    this.name = 'ProtocolError';
  }
}

interface Waiting {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

interface Incoming {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

/** Sends a command and answers the number under which its reply will come. */
type WriteMessage = (sessionId: string, method: string, params: unknown) => number;

const MESSAGE_END = 0;

/**
 * Speaks the DevTools protocol with one browser over the two pipes that it inherited. `browser` is the session with the
 * browser itself; `session` gives those of its targets.
 */
export class ProtocolClient {
  readonly browser: ProtocolSession;
  private readonly sessions = new Map<string, ProtocolSession>();
  private readonly pieces: Buffer[] = [];
  private lastId = 0;
  private closedBecause: string | null = null;

  constructor(
    incoming: Readable,
    private readonly outgoing: Writable,
  ) {
    this.browser = new ProtocolSession(this.write, '');
    this.sessions.set('', this.browser);
    incoming.on('data', (chunk: Buffer) => this.read(chunk));
    incoming.on('close', () => this.close('the browser has ended'));
    incoming.on('error', () => this.close('the connection to the browser broke'));
    outgoing.on('error', () => this.close('the connection to the browser broke'));
  }

  /**
   * The session that the browser named in `Target.attachedToTarget`. Taken up inside the listener of that event, it
   * misses none of the session's own events.
   */
  session(id: string): ProtocolSession {
    const known = this.sessions.get(id);
    if (known) return known;
    const session = new ProtocolSession(this.write, id);
    if (this.closedBecause !== null) session.end(this.closedBecause);
    else this.sessions.set(id, session);
    return session;
  }

  /** Opens one more session with a target. Sessions do not see each other's enabled domains. */
  async attach(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return this.session(sessionId);
  }

  /** Ends every session and fails everything that waits. The browser ends when its pipes close. */
  close(reason = 'the connection to the browser was closed'): void {
    if (this.closedBecause !== null) return;
    this.closedBecause = reason;
    this.outgoing.destroy();
    for (const session of this.sessions.values()) session.end(reason);
    this.sessions.clear();
  }

  private readonly write: WriteMessage = (sessionId, method, params) => {
    this.lastId += 1;
    const message = { id: this.lastId, method, params, sessionId: sessionId === '' ? undefined : sessionId };
    this.outgoing.write(`${JSON.stringify(message)}\0`);
    return this.lastId;
  };

  private read(chunk: Buffer): void {
    let start = 0;
    let end = chunk.indexOf(MESSAGE_END);
    while (end !== -1) {
      const last = chunk.subarray(start, end);
      const message = this.pieces.length === 0 ? last : Buffer.concat([...this.pieces.splice(0), last]);
      // Only a request with hundreds of megabytes is longer. That request then waits forever, and nothing else does.
      if (message.length <= constants.MAX_STRING_LENGTH) this.dispatch(JSON.parse(message.toString()) as Incoming);
      start = end + 1;
      end = chunk.indexOf(MESSAGE_END, start);
    }
    if (start < chunk.length) this.pieces.push(chunk.subarray(start));
  }

  private dispatch(message: Incoming): void {
    const session = this.sessions.get(message.sessionId ?? '');
    if (message.id !== undefined) {
      session?.settle(message.id, message.result, message.error);
      return;
    }
    if (message.method === undefined) return;
    session?.tell(message.method, message.params);
    if (message.method !== 'Target.detachedFromTarget') return;
    const { sessionId } = message.params as EventPayload<'Target.detachedFromTarget'>;
    this.sessions.get(sessionId)?.end('the page is gone');
    this.sessions.delete(sessionId);
  }
}

/** One conversation with the browser or with one of its targets. */
export class ProtocolSession extends Emitter<{ [Name in EventName]: EventPayload<Name> }> {
  private readonly waiting = new Map<number, Waiting>();
  private readonly allListeners = new Set<(method: string, params: unknown) => void>();
  private readonly endListeners = new Set<(reason: string) => void>();
  private endedBecause: string | null = null;

  constructor(
    private readonly write: WriteMessage,
    private readonly id: string,
  ) {
    super();
  }

  isEnded(): boolean {
    return this.endedBecause !== null;
  }

  /** Rejects with a `ProtocolError` when the browser refuses or the session ends first. There is no time limit. */
  send<Name extends CommandName>(method: Name, ...params: CommandParameters<Name>): Promise<CommandResult<Name>> {
    return this.sendRaw(method, params[0]) as Promise<CommandResult<Name>>;
  }

  /** Like `send`, for commands whose names come from outside. */
  sendRaw(method: string, params?: unknown): Promise<unknown> {
    if (this.endedBecause !== null) return Promise.reject(new ProtocolError(method, this.endedBecause));
    return new Promise((resolve, reject) => {
      this.waiting.set(this.write(this.id, method, params), { method, resolve, reject });
    });
  }

  /** Sends a command that fails only if the target was closed meanwhile. */
  post<Name extends CommandName>(method: Name, ...params: CommandParameters<Name>): void {
    this.send(method, ...params).catch(() => undefined);
  }

  onAny(listener: (method: string, params: unknown) => void): Unsubscribe {
    this.allListeners.add(listener);
    return () => this.allListeners.delete(listener);
  }

  /** Called once, when the target, the browser or `detach` ends the session. */
  onEnd(listener: (reason: string) => void): Unsubscribe {
    this.endListeners.add(listener);
    return () => this.endListeners.delete(listener);
  }

  async detach(browser: ProtocolSession): Promise<void> {
    if (this.endedBecause === null) await browser.send('Target.detachFromTarget', { sessionId: this.id });
  }

  /** Called by the client when a reply has arrived. */
  settle(id: number, result: unknown, error: Incoming['error']): void {
    const waiting = this.waiting.get(id);
    if (!waiting) return;
    this.waiting.delete(id);
    if (error) waiting.reject(new ProtocolError(waiting.method, error.message));
    else waiting.resolve(result);
  }

  /** Called by the client when an event has arrived. */
  tell(method: string, params: unknown): void {
    // That name and parameters belong together is the browser's word.
    this.emit(method as EventName, params as never);
    for (const listener of [...this.allListeners]) guarded(() => listener(method, params));
  }

  /** Called by the client when the connection has ended. */
  end(reason: string): void {
    if (this.endedBecause !== null) return;
    this.endedBecause = reason;
    for (const { method, reject } of this.waiting.values()) reject(new ProtocolError(method, reason));
    this.waiting.clear();
    for (const listener of [...this.endListeners]) guarded(() => listener(reason));
  }
}
