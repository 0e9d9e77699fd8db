/** The part of the `x11` library that this shell uses. The library has no types. */
declare module 'x11' {
  // The return value counts: a true one tells the library that the callback has dealt with the
  // error, as `X11Connection.ask` does.
  type Callback<Result> = (error: Error | null | undefined, result: Result) => unknown;

  export interface XProperty {
    /** The atom of the value's type; 0 when the window has no such property. */
    type: number;
    /**
     * Bits per value in `data`: 8, 16 or 32. With 32, twelve bytes hold three numbers.
     */
    format: number;
    data: Buffer;
  }

  // One shape serves all kinds of events, so every field is optional, and `name` tells which kind
  // arrived.
  export interface XEvent {
    name?: string;
    wid?: number;
    atom?: number;
    state?: number;
    requestor?: number;
    property?: number;
    width?: number;
    height?: number;
  }

  export interface XClient {
    AllocID(): number;
    /**
     * With `onlyIfExists` false the server creates a missing atom; with true it answers 0 for one.
     */
    InternAtom(onlyIfExists: boolean, name: string, done: Callback<number>): void;
    QueryTree(window: number, done: Callback<{ parent: number; children: number[] }>): void;
    GetWindowAttributes(window: number, done: Callback<{ mapState: number; overrideRedirect: number }>): void;
    GetInputFocus(done: Callback<{ focus: number }>): void;
    /**
     * `offset` and `length` count units of four bytes. With `remove` set, the server deletes the
     * property only once it has been read to its end.
     */
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Callback<XProperty>,
    ): void;
    ChangeProperty(
      mode: 0 | 1 | 2,
      window: number,
      name: number,
      type: number,
      format: 8 | 16 | 32,
      data: number[] | Buffer,
      done?: Callback<void>,
    ): void;
    CreateWindow(
      window: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      kind: number,
      visual: number,
      values: Record<string, number>,
      done?: Callback<void>,
    ): void;
    ChangeWindowAttributes(window: number, values: Record<string, number>, done?: Callback<void>): void;
    MapWindow(window: number, done?: Callback<void>): void;
    UnmapWindow(window: number, done?: Callback<void>): void;
    RaiseWindow(window: number, done?: Callback<void>): void;
    SetInputFocus(window: number, revertTo: number, done?: Callback<void>): void;
    SendEvent(destination: number, propagate: 0 | 1, mask: number, event: object, done?: Callback<void>): void;
    SendClientMessage(
      destination: number,
      window: number,
      type: number,
      format: 32,
      data: number[],
      mask?: number,
      done?: Callback<void>,
    ): void;
    /**
     * `done` does not bring the data. The selection's owner stores it in `property` on the
     * `requestor` window, and an event announces it.
     */
    ConvertSelection(
      requestor: number,
      selection: number,
      target: number,
      property: number,
      time: number,
      done?: Callback<void>,
    ): void;
    on(event: 'event', listener: (event: XEvent) => void): this;
    on(event: 'error', listener: (error: Error) => void): this;
    on(event: 'end', listener: () => void): this;
    off(event: 'event', listener: (event: XEvent) => void): this;
    terminate(): void;
  }

  const x11: {
    /**
     * The client is returned at once and `done` runs later, so an error listener can be attached
     * while the connection is still being made.
     */
    createClient(
      options: { display?: string; shm?: false },
      done: (error: Error | undefined, display: { client: XClient; screen: { root: number }[] }) => void,
    ): XClient;
  };
  export default x11;
}
