import { once } from 'node:events';
import { chmodSync, closeSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';

const SOCKET_NAME = 'instance.sock';
/** The system cuts the path of a socket off a little beyond this. */
const MAX_SOCKET_PATH_BYTES = 100;
const TAKEN = 'taken';
/** The answer of a process that is about to end. Its connection stays open until then. */
const ENDING = 'ending';
/** If the first process is busy for longer, it reads the command line later. */
const ANSWER_TIMEOUT_MS = 5000;
const MAX_ATTEMPTS = 5;

/**
 * Makes one process the owner of a folder. The lock is a socket in it that the owner listens on, so a lock that a
 * killed process left is known by its silence.
 */
export class SingleInstance {
  private server: Server | null = null;
  private folderHandle: number | null = null;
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
    const path = this.socketPath();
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
    if (this.folderHandle !== null) closeSync(this.folderHandle);
    this.folderHandle = null;
  }

  private socketPath(): string {
    if (process.platform === 'win32') return join('\\\\?\\pipe', this.folder, SOCKET_NAME);
    const path = join(this.folder, SOCKET_NAME);
    if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES || process.platform !== 'linux') return path;
    this.folderHandle ??= openSync(this.folder, 'r');
    return `/proc/self/fd/${this.folderHandle}/${SOCKET_NAME}`;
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

/** False when no process listens, or when it has ended without taking the command line. */
function handOver(path: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.end(argv.join('\0')));
    const end = (taken: boolean) => {
      socket.destroy();
      resolve(taken);
    };
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => end(true));
    socket.on('data', (answer) => {
      if (answer.toString() === ENDING) socket.setTimeout(0);
      else end(true);
    });
    socket.on('error', () => end(false));
    socket.on('close', () => end(false));
  });
}

/** Identifies the file, to distinguish it from a later one with the same name. */
function identityOf(path: string): string | null {
  const stats = statSync(path, { throwIfNoEntry: false, bigint: true });
  return stats ? `${stats.ino}:${stats.ctimeNs}` : null;
}
