/*
 * Connects as soon as it is constructed and exchanges JSON objects with the relay. Messages that
 * arrive early wait in an iterator until `next` takes them, one per call.
 */
import { on, once } from 'node:events';
import { WebSocket } from 'ws';
import type { Json } from './cloud-user.ts';

/** The desktop's end of the relay, frame by frame. */
export class RelayDesktop {
  readonly socket: WebSocket;
  readonly closed: Promise<{ code: number; reason: string }>;
  private readonly messages: AsyncIterator<unknown[]>;

  constructor(address: string) {
    this.socket = new WebSocket(address);
    this.messages = on(this.socket, 'message');
    // Listens from the start, so an early close is not missed.
    this.closed = once(this.socket, 'close').then(([code, reason]) => ({ code, reason: String(reason) }));
  }

  async next(): Promise<Json> {
    return JSON.parse(String((await this.messages.next()).value[0]));
  }

  send(frame: object): void {
    this.socket.send(JSON.stringify(frame));
  }
}
