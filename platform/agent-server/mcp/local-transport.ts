import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { listProcesses, signalTree } from '../processes/process-table.ts';
import type { StartedProgram } from '../processes/start-program.ts';
import { atMost } from '../waiting.ts';

/** The time for a normal shutdown. The whole agent server has five seconds. */
const GRACE_MS = 1000;
/** Has room for the long address of a sign-in and the lines that follow it. */
const KEPT_ERROR_CHARACTERS = 1500;
/** A screenshot comes as one line. */
const MAX_MESSAGE_BYTES = 64 * 1024 * 1024;

/**
 * Talks to a program over its standard streams. The library's own transport ends only the direct child, which for
 * `npx` or a shell script is not the server.
 */
export class LocalTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  private complaints = '';
  private readonly buffer = new ReadBuffer({ maxBufferSize: MAX_MESSAGE_BYTES });
  private readonly streamsClosed: Promise<unknown>;
  private closing: Promise<void> | undefined;

  /** @param withoutSecrets Applied before a text is shortened: half a secret could no longer be found. */
  constructor(
    private readonly program: StartedProgram,
    withoutSecrets: (text: string) => string,
  ) {
    const { child } = program;
    this.streamsClosed = new Promise((resolve) => child.once('close', resolve));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.complaints = withoutSecrets(this.complaints + text).slice(-KEPT_ERROR_CHARACTERS);
    });
    // Writing fails when the program has ended. Its "exit" event reports that.
    child.stdin.on('error', () => undefined);
    child.once('exit', () => void this.close());
    child.once('error', (error) => {
      this.complaints = error.message;
      void this.close();
    });
  }

  async start(): Promise<void> {
    this.program.child.stdout.on('data', (chunk: Buffer) => this.receive(chunk));
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.program.child.stdin.write(serializeMessage(message));
  }

  close(): Promise<void> {
    this.closing ??= this.end();
    return this.closing;
  }

  get hasEnded(): boolean {
    return this.closing !== undefined;
  }

  /** The tail of the program's standard error. */
  lastWords(): string {
    return this.complaints.trim();
  }

  private async end(): Promise<void> {
    const { child, forget } = this.program;
    if (child.pid !== undefined) {
      // List the descendants now: after their parents have ended, those that have left the group cannot be found.
      const processes = listProcesses();
      child.stdin.end();
      signalTree(child.pid, 'SIGTERM', processes);
      await atMost(GRACE_MS, this.streamsClosed);
      signalTree(child.pid, 'SIGKILL', processes);
      child.kill('SIGKILL');
    }
    for (const stream of child.stdio) stream?.destroy();
    forget();
    this.onclose?.();
  }

  private receive(chunk: Buffer): void {
    try {
      this.buffer.append(chunk);
    } catch {
      this.complaints = 'It sent a message of more than 64 MiB';
      void this.close();
    }
    for (let message = this.nextMessage(); message; message = this.nextMessage()) {
      try {
        this.onmessage?.(message);
      } catch (error) {
        this.onerror?.(error instanceof Error ? error : new Error(String(error)));
      }
    }
  }

  private nextMessage(): JSONRPCMessage | null {
    for (;;) {
      try {
        return this.buffer.readMessage();
      } catch {
        // Skips a line that is no message: many servers print a banner on standard output.
      }
    }
  }
}
