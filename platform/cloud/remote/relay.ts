import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { refuseUpgrade } from '../http/listener.ts';
import { RecentItems } from '../test-controls/recent-items.ts';
import type { Registration, Registry } from './registry.ts';
import { Tunnel } from './tunnel.ts';

const DESKTOP_PATH = '/relay/desktop';
/** A whole response is one frame. */
const LARGEST_FRAME_BYTES = 64 * 1024 * 1024;
/** How long a stop waits for a desktop to confirm the closing. */
const GOODBYE_LIMIT_MS = 1000;

const NORMAL = 1000;
const GOING_AWAY = 1001;
/** At this code the program registers again. At any other code it reconnects with the same address. */
const CREDENTIAL_VOID = 1008;

/** Holds the WebSocket of every shared workspace. */
export class Relay {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: LARGEST_FRAME_BYTES });
  private readonly tunnels = new Map<string, Tunnel>();
  private readonly received = new RecentItems<{ workspaceId: string; frame: object }>();

  constructor(private readonly registry: Registry) {}

  /** The program sends no header with its request, so the address contains the credential. */
  addressOf({ registrationId, token }: Registration, origin: string): string {
    return `${origin.replace(/^http/, 'ws')}${DESKTOP_PATH}?registration=${registrationId}&token=${token}`;
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const [path, query] = (request.url ?? '').split('?');
    if (path !== DESKTOP_PATH) refuseUpgrade(socket, '404 Not Found');
    else this.server.handleUpgrade(request, socket, head, (opened) => this.accept(opened, new URLSearchParams(query)));
  }

  tunnelOf(workspaceId: string): Tunnel | undefined {
    return this.tunnels.get(workspaceId);
  }

  framesFrom(workspaceId: string): object[] {
    return this.received.all().flatMap((each) => (each.workspaceId === workspaceId ? [each.frame] : []));
  }

  /** For a registration that no longer holds. The program shows the reason to its user. */
  dismiss(workspaceId: string, reason: string): void {
    this.tunnelOf(workspaceId)?.close(CREDENTIAL_VOID, reason);
  }

  stop(): void {
    for (const tunnel of this.tunnels.values()) tunnel.close(GOING_AWAY, '本地云已停止');
    for (const socket of this.server.clients) setTimeout(() => socket.terminate(), GOODBYE_LIMIT_MS).unref();
  }

  private accept(socket: WebSocket, query: URLSearchParams): void {
    // The library closes the socket after an error, but an unhandled error would end the process.
    socket.on('error', (error) => console.error(`Relay: ${error.message}`));
    const registration = this.registry.ofCredential(query.get('registration') ?? '', query.get('token') ?? '');
    if (!registration) {
      socket.close(CREDENTIAL_VOID, '远程访问的登记已失效');
      return;
    }
    const { workspaceId } = this.registry.hear(registration);
    this.tunnelOf(workspaceId)?.close(NORMAL, '已建立新的连接');
    const tunnel = new Tunnel(socket, {
      received: (frame, bytes) => this.received.add({ workspaceId, frame }, bytes),
      ended: () => this.tunnels.delete(workspaceId),
    });
    this.tunnels.set(workspaceId, tunnel);
    tunnel.send({ type: 'connected', role: 'desktop', workspaceId });
  }
}
