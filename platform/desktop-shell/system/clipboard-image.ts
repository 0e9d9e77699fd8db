import type { XEvent } from 'x11';
import { EVENTS, X11Connection } from './x11-connection.ts';

/** The owner of the clipboard may have ended or hang; the next part of an answer must come within this time. */
const ANSWER_TIMEOUT_MS = 3000;
const PROPERTY = 'VELMOR_CLIPBOARD';
/** What programs name images that we can read, the lossless one first. */
const READABLE_TYPES = ['image/png', 'image/webp', 'image/jpeg', 'image/bmp', 'image/gif', 'image/avif'];
const INPUT_ONLY = 2;
const NEW_VALUE = 0;

/** The image that was copied last, as its program offers it, or null when something else or nothing was copied. */
export async function readClipboardImage(display: string | undefined): Promise<Buffer | null> {
  const connection = await X11Connection.open(display);
  if (!connection) return null;
  try {
    const reader = await ClipboardReader.create(connection);
    const targets = await reader.read('TARGETS');
    if (!targets) return null;
    const offered = new Set<number>();
    for (let at = 0; at + 4 <= targets.length; at += 4) offered.add(targets.readUInt32LE(at));
    for (const type of READABLE_TYPES) {
      if (!offered.has(await connection.atom(type))) continue;
      const data = await reader.read(type);
      return data && data.length > 0 ? data : null;
    }
    return null;
  } finally {
    connection.close();
  }
}

/** Asks the program that owns the clipboard to put its content into a property of a window of ours. */
class ClipboardReader {
  private constructor(
    private readonly connection: X11Connection,
    private readonly window: number,
  ) {}

  static async create(connection: X11Connection): Promise<ClipboardReader> {
    const { client, root } = connection;
    const window = client.AllocID();
    const values = { eventMask: EVENTS.propertyChange };
    await connection.ask<void>((_, done) =>
      client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, INPUT_ONLY, 0, values, done),
    );
    return new ClipboardReader(connection, window);
  }

  async read(target: string): Promise<Buffer | null> {
    const { connection, window } = this;
    const [clipboard, type, property] = await Promise.all([
      connection.atom('CLIPBOARD'),
      connection.atom(target),
      connection.atom(PROPERTY),
    ]);
    const answered = this.next((event) => event.name === 'SelectionNotify' && event.requestor === window);
    await connection.ask<void>((client, done) => client.ConvertSelection(window, clipboard, type, property, 0, done));
    if (!(await answered)?.property) return null;

    // Large content comes in parts: each time the property is deleted, the owner writes the next one, an empty one last.
    const incremental = await connection.atom('INCR');
    let part = this.nextPart(property);
    const first = await connection.property(window, PROPERTY, true);
    if (first?.type !== incremental) return first?.data ?? null;
    const parts: Buffer[] = [];
    while (await part) {
      part = this.nextPart(property);
      const value = await connection.property(window, PROPERTY, true);
      if (!value || value.data.length === 0) return Buffer.concat(parts);
      parts.push(value.data);
    }
    return null;
  }

  private nextPart(property: number): Promise<XEvent | null> {
    return this.next(
      (event) => event.name === 'PropertyNotify' && event.atom === property && event.state === NEW_VALUE,
    );
  }

  private next(wanted: (event: XEvent) => boolean): Promise<XEvent | null> {
    const { client } = this.connection;
    return new Promise((resolve) => {
      const end = (event: XEvent | null) => {
        clearTimeout(timer);
        client.off('event', hear);
        resolve(event);
      };
      const hear = (event: XEvent) => {
        if (wanted(event)) end(event);
      };
      const timer = setTimeout(end, ANSWER_TIMEOUT_MS, null);
      timer.unref();
      client.on('event', hear);
    });
  }
}
