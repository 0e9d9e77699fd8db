import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import { WAIT_LIMIT_MS } from '../../../shared/testing/until.ts';

type EventOf<Type> = Extract<AgentEvent, { type: Type }>;

/** An event with the moment of its arrival (`performance.now()`) and, on the global stream, its envelope's folder. */
export type ReadEvent<Event = AgentEvent> = Event & { at: number; folder?: string };

/** Reads one event stream of the server as strictly as the host does, and keeps all that came. */
export class EventReader {
  readonly all: ReadEvent[] = [];
  /** Resolves when the stream has ended, in whatever way. */
  readonly ended: Promise<void>;
  private readonly taken = new Set<ReadEvent>();
  private readonly waiters = new Set<() => void>();

  static async open(url: string, headers: Record<string, string>): Promise<EventReader> {
    const [response] = await once(get(url, { headers, agent: false }), 'response');
    if (response.statusCode !== 200) throw new Error(`${url}: ${response.resume().statusCode}`);
    const reader = new EventReader(response);
    await reader.next('server.connected');
    return reader;
  }

  private constructor(readonly response: IncomingMessage) {
    let rest = '';
    response.setEncoding('utf8').on('data', (text: string) => {
      const at = performance.now();
      const blocks = (rest + text).split('\n\n');
      rest = blocks.pop() ?? '';
      for (const block of blocks) this.all.push({ ...eventOf(block), at });
      this.wake();
    });
    // A killed server breaks the stream. `ended` reports that.
    response.on('error', () => undefined);
    response.once('close', () => this.wake());
    this.ended = new Promise((resolve) => response.once('close', resolve));
  }

  /** The first event of a type, past or future, that no earlier call has got; of one session, when it is named. */
  next<Type extends AgentEvent['type']>(type: Type, sessionID?: string): Promise<ReadEvent<EventOf<Type>>> {
    return new Promise((resolve, reject) => {
      let seen = 0;
      const giveUp = () => {
        this.waiters.delete(look);
        clearTimeout(timer);
        reject(new Error(`No ${type} came; the last events: ${JSON.stringify(this.all.slice(-6))}`));
      };
      const timer = setTimeout(giveUp, WAIT_LIMIT_MS);
      const look = () => {
        const event = this.all
          .slice(seen)
          .find((one) => one.type === type && concerns(one, sessionID) && !this.taken.has(one));
        seen = this.all.length;
        if (!event) return this.response.destroyed && giveUp();
        this.taken.add(event);
        this.waiters.delete(look);
        clearTimeout(timer);
        resolve(event as ReadEvent<EventOf<Type>>);
      };
      this.waiters.add(look);
      look();
    });
  }

  /** The events of one session so far. */
  of(sessionID: string): ReadEvent[] {
    return this.all.filter((event) => concerns(event, sessionID));
  }

  close(): void {
    this.response.destroy();
  }

  private wake(): void {
    for (const look of this.waiters) look();
  }
}

function concerns({ properties }: AgentEvent, sessionID: string | undefined): boolean {
  return sessionID === undefined || ('sessionID' in properties && properties.sessionID === sessionID);
}

function eventOf(block: string): AgentEvent & { folder?: string } {
  if (!block.startsWith('data: ') || /[\r\n]/.test(block)) throw new Error(`Not one line of data: ${block}`);
  const data = JSON.parse(block.slice('data: '.length));
  return data.payload ? { ...data.payload, folder: data.directory } : data;
}
