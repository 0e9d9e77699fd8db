import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { getRequestListener, type HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

const LARGEST_BODY_BYTES = 100 * 1024 * 1024;
const LOOPBACK_NAME = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;
const NO_BODY = Buffer.alloc(0);

/** A request whose body is all there: a route reads the state and changes it with no other request in between. */
export interface Arrival {
  request: Request;
  body: Buffer;
  incoming: IncomingMessage;
  outgoing: ServerResponse;
}

export type Answering = (arrival: Arrival) => Response | Promise<Response>;
type Upgrading = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

/** The one port. It lets in only what was sent to this machine under a loopback name. */
export class Listener {
  readonly origin: string;

  private constructor(private readonly server: Server) {
    // A server that listens on a port has such an address.
    this.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  static async open(port: number): Promise<Listener> {
    // The client closes idle connections. If the service did it, a request might already be on its way.
    const server = createServer({ keepAliveTimeout: 0 }).listen(port, '127.0.0.1');
    await once(server, 'listening');
    return new Listener(server);
  }

  serve(answer: Answering, upgrade: Upgrading): void {
    const respond = getRequestListener((request, bindings) => {
      // They are the two that the listener below hands over.
      const { incoming, outgoing } = bindings as HttpBindings & { incoming: { body: Buffer } };
      return answer({ request, body: incoming.body, incoming, outgoing });
    });
    this.server.on('request', (incoming, outgoing) => {
      if (!namesLoopback(incoming)) refuse(outgoing, 403, 'This service answers only to its loopback address.');
      else withBody(incoming, outgoing, (body) => void respond(Object.assign(incoming, { body }), outgoing));
    });
    this.server.on('upgrade', (request, socket, head) => {
      if (namesLoopback(request)) upgrade(request, socket, head);
      else refuseUpgrade(socket, '403 Forbidden');
    });
  }

  async close(): Promise<void> {
    const closed = once(this.server.close(), 'close');
    this.server.closeAllConnections();
    await closed;
  }
}

export function refuseUpgrade(socket: Duplex, status: string): void {
  // Nothing else handles the errors of an upgraded socket, and an unhandled one would end the process.
  socket.on('error', () => socket.destroy());
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`, () => socket.destroy());
}

/** The routes get it as their environment. */
export function arrivalOf(c: Context): Arrival {
  return c.env;
}

/** The address under which the caller has reached this service. */
export function originOf(c: Context): string {
  return `http://${c.req.header('Host')}`;
}

/** A page of a foreign site that has its name resolved to this machine still sends that name. */
function namesLoopback({ headers }: IncomingMessage): boolean {
  return LOOPBACK_NAME.test(headers.host ?? '');
}

/** By callback, because an answer that never meets a promise takes the server's much quicker way out. */
function withBody(incoming: IncomingMessage, outgoing: ServerResponse, proceed: (body: Buffer) => void): void {
  if (incoming.method === 'GET') {
    proceed(NO_BODY);
    return;
  }
  const chunks: Buffer[] = [];
  let size = 0;
  const giveUp = () => {
    incoming.off('data', collect).off('end', finish);
    refuse(outgoing, 413, 'The body is too large.');
  };
  const collect = (chunk: Buffer) => {
    chunks.push(chunk);
    size += chunk.length;
    if (size > LARGEST_BODY_BYTES) giveUp();
  };
  const finish = () => proceed((chunks.length === 1 && chunks[0]) || Buffer.concat(chunks));
  incoming.on('data', collect).on('end', finish);
  if (Number(incoming.headers['content-length']) > LARGEST_BODY_BYTES) giveUp();
}

/** The rest of the body is never read, so this connection cannot serve another request. */
function refuse(outgoing: ServerResponse, status: number, reason: string): void {
  outgoing.writeHead(status, { 'Content-Type': 'text/plain', Connection: 'close' }).end(reason);
}
