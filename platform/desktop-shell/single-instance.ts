import { once } from 'node:events';
import { chmodSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { ENDING, handOver, SOCKET_NAME, socketOf, TAKEN } from './instance-socket.mjs';

const MAX_ATTEMPTS = 5;

/**
 * Makes one process the owner of a folder. The lock is a socket in it that the owner listens on, so a lock that a
 * killed process left is known by its silence.
 */
export class SingleInstance {
  private server: Server | null = null;
  private socket: ReturnType<typeof socketOf> | null = null;
  /** Connections of the starts that wait for the end of this process. */
  private readonly successors = new Set<Socket>();

  constructor(
    private readonly folder: string,
    /** Returns false when this process is about to end. The second one then waits for that, and takes its place. */
    private readonly onSecondInstance: (argv: string[]) => boolean,
  ) {}

  /** False when another process owns the folder and has taken `argv`. Waits for one that is about to end. */
  async acquire(argv: string[]): Promise<boolean> {
    if (this.server) return true;
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    this.socket ??= socketOf(this.folder);
    const { path } = this.socket;
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      if (await this.listen(path)) return true;
      const found = identityOf(path);
      if (await handOver(path, argv)) return false;
      // If two starts have both found the dead socket, the slower one must not remove the other's new socket.
      if (found !== null && identityOf(path) === found) rmSync(path, { force: true });
    }
    throw new Error(`The lock "${join(this.folder, SOCKET_NAME)}" can be neither taken nor asked. Delete it.`);
  }

  release(): void {
    // Closing removes the socket's file at once.
    this.server?.close();
    this.server = null;
    for (const socket of this.successors) socket.destroy();
    this.socket?.release();
    this.socket = null;
  }

  private async listen(path: string): Promise<boolean> {
    const server = createServer({ allowHalfOpen: true }, (socket) => this.hear(socket));
    try {
      await once(server.listen(path), 'listening');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return false;
      throw error;
    }
    if (process.platform !== 'win32') chmodSync(path, 0o600);
    this.server = server;
    return true;
  }

  private hear(socket: Socket): void {
    let received = '';
    socket.setEncoding('utf8');
    socket.on('data', (text) => (received += text));
    socket.on('error', () => socket.destroy());
    socket.on('end', () => {
      // No argument can hold a zero byte.
      if (received === '' || this.onSecondInstance(received.split('\0'))) {
        socket.end(TAKEN);
        return;
      }
      this.successors.add(socket);
      socket.on('close', () => this.successors.delete(socket));
      socket.write(ENDING);
    });
  }
}

/** Identifies the file, to distinguish it from a later one with the same name. */
function identityOf(path: string): string | null {
  const stats = statSync(path, { throwIfNoEntry: false, bigint: true });
  return stats ? `${stats.ino}:${stats.ctimeNs}` : null;
}
