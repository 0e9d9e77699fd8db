import type { XClient, XProperty } from 'x11';

/** The kinds of events that a client can ask for. */
export const EVENTS = {
  structureNotify: 1 << 17,
  substructureNotify: 1 << 19,
  substructureRedirect: 1 << 20,
  focusChange: 1 << 21,
  propertyChange: 1 << 22,
};

const ANY_TYPE = 0;
/** In units of four bytes: more than any property that a server keeps. */
const WHOLE_PROPERTY = 0x1fffffff;

/** A connection to the X display that the program's windows are on. */
export class X11Connection {
  private readonly atoms = new Map<string, Promise<number>>();
  private readonly waiting = new Set<(reason: Error) => void>();
  private closed = false;

  private constructor(
    readonly client: XClient,
    readonly root: number,
  ) {
    // Windows of other programs may close during a request. The caller gets that error.
    client.on('error', () => undefined);
    client.on('end', () => this.end());
  }

  /** Resolves to null when there is no display or it does not let us in. */
  static async open(display: string | undefined): Promise<X11Connection | null> {
    if (!display) return null;
    // Loaded here and not at the top: it is large, and the start of the browser need not wait for it.
    const { default: x11 } = await import('x11');
    return new Promise((resolve) => {
      try {
        const client = x11.createClient({ display, shm: false }, (error, opened) => {
          const root = opened?.screen[0]?.root;
          resolve(error || root === undefined ? null : new X11Connection(opened.client, root));
        });
        client.on('error', () => resolve(null));
      } catch {
        // The display's name cannot be read.
        resolve(null);
      }
    });
  }

  close(): void {
    if (this.closed) return;
    this.client.terminate();
    this.end();
  }

  /** Makes one request; `call` hands `done` to the library as its last argument. */
  ask<Result>(call: (client: XClient, done: (error: unknown, result: Result) => true) => void): Promise<Result> {
    if (this.closed) return Promise.reject(new Error('The connection to the X display is closed.'));
    return new Promise((resolve, reject) => {
      this.waiting.add(reject);
      call(this.client, (error, result) => {
        this.waiting.delete(reject);
        if (error) reject(error);
        else resolve(result);
        // Tells the library that the error is handled.
        return true;
      });
    });
  }

  atom(name: string): Promise<number> {
    const asked = this.atoms.get(name) ?? this.ask<number>((client, done) => client.InternAtom(false, name, done));
    this.atoms.set(name, asked);
    return asked;
  }

  /** Null when the window has no such property. */
  async property(window: number, name: string, remove = false): Promise<XProperty | null> {
    const atom = await this.atom(name);
    const property = await this.ask<XProperty>((client, done) =>
      client.GetProperty(remove ? 1 : 0, window, atom, ANY_TYPE, 0, WHOLE_PROPERTY, done),
    );
    return property.type === 0 ? null : property;
  }

  /** The property as a list of numbers, empty when the window has none or is gone. */
  async numbers(window: number, name: string): Promise<number[]> {
    const property = await this.property(window, name).catch(() => null);
    if (property?.format !== 32) return [];
    return Array.from({ length: property.data.length / 4 }, (_, index) => property.data.readUInt32LE(index * 4));
  }

  private end(): void {
    this.closed = true;
    for (const reject of this.waiting) reject(new Error('The connection to the X display was lost.'));
    this.waiting.clear();
  }
}
