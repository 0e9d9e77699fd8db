import type { ServerResponse } from 'node:http';
import type { GlobalEventEnvelope } from '@velmor/shared/agent-server/event';
import type { EventHub, SentEvent } from '../events/event-hub.ts';
import type { ServerLog } from '../log/server-log.ts';
import { MAX_BODY_BYTES } from './call.ts';

/** The host connects anew after 45 seconds of silence. */
const HEARTBEAT_MS = 10_000;

/** A reader may be this far behind for a moment: the parts of the largest prompt go out in one burst. */
const MAX_BURST_BYTES = MAX_BODY_BYTES + 16 * 1024 * 1024;

/** One that is this far behind at two heartbeats in a row does not keep up. */
const MAX_LAG_BYTES = 1024 * 1024;

interface Reader {
  response: ServerResponse;
  /** Absent for a reader of all workspaces. */
  workspaceID?: string;
  lagging: boolean;
}

/**
 * The open event streams. A run never waits for a reader: one that falls too far behind is cut off, connects anew and
 * finds in the store what it missed.
 */
export class EventStreams {
  private readonly readers = new Set<Reader>();
  private readonly heartbeat = setInterval(() => this.beat(), HEARTBEAT_MS);
  private readonly stopListening: () => void;

  constructor(
    hub: EventHub,
    private readonly log: ServerLog,
  ) {
    this.stopListening = hub.listen((event) => this.send(event));
  }

  /** Turns the response into the stream of one workspace, or of all. `missed` goes out before anything new. */
  open(response: ServerResponse, workspaceID?: string, missed: GlobalEventEnvelope[] = []): void {
    if (response.destroyed) return;
    const reader: Reader = { response, workspaceID, lagging: false };
    this.readers.add(reader);
    response.once('close', () => this.readers.delete(reader));
    response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' });
    const connected: GlobalEventEnvelope = { payload: { type: 'server.connected', properties: {} } };
    for (const envelope of [connected, ...missed]) response.write(block(workspaceID ? envelope.payload : envelope));
  }

  /** Ends every stream. Resolves when the readers have been handed all that was sent. */
  async close(): Promise<void> {
    clearInterval(this.heartbeat);
    this.stopListening();
    await Promise.all([...this.readers].map(({ response }) => new Promise((end) => response.once('close', end).end())));
  }

  private send({ workspaceID, envelope }: SentEvent): void {
    // Made once for all readers, and not at all without one.
    let whole: Buffer | undefined;
    let bare: Buffer | undefined;
    for (const reader of this.readers) {
      if (reader.workspaceID === undefined) {
        whole ??= block(envelope);
        this.write(reader, whole);
      } else if (workspaceID === undefined || workspaceID === reader.workspaceID) {
        bare ??= block(envelope.payload);
        this.write(reader, bare);
      }
    }
  }

  private write(reader: Reader, bytes: Buffer): void {
    const { response } = reader;
    if (response.writableLength > MAX_BURST_BYTES) {
      this.cutOff(reader);
      return;
    }
    // Left to itself, Node holds the bytes back until the run has to wait again, which may be many commits later.
    response.cork();
    response.write(bytes);
    queueMicrotask(() => response.uncork());
  }

  private beat(): void {
    for (const reader of this.readers) {
      const lagging = reader.response.writableLength > MAX_LAG_BYTES;
      if (lagging && reader.lagging) this.cutOff(reader);
      reader.lagging = lagging;
    }
    this.send({ envelope: { payload: { type: 'server.heartbeat', properties: {} } } });
  }

  private cutOff(reader: Reader): void {
    this.readers.delete(reader);
    reader.response.destroy();
    this.log.warn('events', 'An event stream was closed because its reader did not keep up');
  }
}

function block(data: object): Buffer {
  return Buffer.from(`data: ${JSON.stringify(data)}\n\n`);
}
