/*
 * Carries calls from the page to the host and brings answers and notices back. tell() and ask()
 * both go through post(), which writes the call as JSON for the binding. What the host sends
 * enters at receive() and goes to the listener registered for its name; the constructor registers
 * the one for answers, which settles the promise waiting under the same id. askBlocking() goes
 * around the binding with a synchronous request.
 */
import {
  type ArgumentOf,
  BINDING,
  BLOCKING_CALL_PATH,
  type BlockingCalls,
  type BytesMark,
  type HostCalls,
  type PageNotices,
  type ResultOf,
} from '../channel/calls.ts';
import { toBase64 } from './base64.ts';

type Binding = (message: string) => void;

/** A page's end of the line to the host. */
export class HostLink {
  private readonly listeners = new Map<string, (notice: never) => void>();
  private readonly waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  private readonly lent = new Map<number, object>();
  /**
   * Shared by calls and loans, and raised before use, so the first id is 1 and 0 stays free for
   * tell().
   */
  private lastId = 0;

  private constructor(
    private readonly binding: Binding,
    private readonly pageId: number,
  ) {
    this.on('answer', ({ id, result, error }) => {
      if (error === undefined) this.waiting.get(id)?.resolve(result as never);
      else this.waiting.get(id)?.reject(new Error(error));
      // Each call is settled once. An answer whose id is not waiting has no effect.
      this.waiting.delete(id);
    });
    this.on('longNotice', (id) => {
      // The notice carries just an id here. The blocking call fetches the real name and content,
      // which are then dispatched like any other notice.
      const taken = this.askBlocking('takeNotice', id);
      if (taken) this.dispatch(taken);
    });
  }

  /** Takes the browser's binding out of the reach of the document's scripts. Frames inside the page get no link. */
  static take(pageId: number): HostLink | null {
    const binding: Binding | undefined = Reflect.get(globalThis, BINDING);
    Reflect.deleteProperty(globalThis, BINDING);
    return binding && window === top && location.protocol === 'http:' ? new HostLink(binding, pageId) : null;
  }

  tell<Name extends keyof HostCalls>(name: Name, argument: ArgumentOf<HostCalls[Name]>): void {
    // Id 0 belongs to no waiting promise, so nobody hears of an answer or an error.
    this.post(0, name, argument);
  }

  ask<Name extends keyof HostCalls>(
    name: Name,
    argument: ArgumentOf<HostCalls[Name]>,
  ): Promise<ResultOf<HostCalls[Name]>> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.post(id, name, argument);
      // Comes after post(): if the argument cannot be written as JSON, the promise rejects and no
      // entry is left behind.
      this.waiting.set(id, { resolve, reject });
    });
  }

  /** The page stands still until the answer is there, which no binding can make it do. */
  askBlocking<Name extends keyof BlockingCalls>(
    name: Name,
    argument: ArgumentOf<BlockingCalls[Name]>,
  ): ResultOf<BlockingCalls[Name]> {
    const request = new XMLHttpRequest();
    request.open('POST', BLOCKING_CALL_PATH, false);
    request.send(JSON.stringify([this.pageId, name, argument]));
    return JSON.parse(request.responseText);
  }

  /** One listener for each kind of notice. */
  on<Name extends keyof PageNotices>(name: Name, listener: (notice: PageNotices[Name]) => void): void {
    // A second listener for the same name replaces the first. Replacing 'answer' would leave every
    // ask() pending.
    this.listeners.set(name, listener);
  }

  /** Gives the host access to an object while `use` runs. */
  async lend<Result>(object: object, use: (loan: number) => Promise<Result>): Promise<Result> {
    const loan = ++this.lastId;
    this.lent.set(loan, object);
    try {
      return await use(loan);
    } finally {
      // Runs after a failure too, so a loan number is worthless once `use` has ended.
      this.lent.delete(loan);
    }
  }

  /** Called by the host. */
  lentObject(loan: number): object | undefined {
    return this.lent.get(loan);
  }

  /** Called by the host. */
  receive(text: string): void {
    this.dispatch(JSON.parse(text));
  }

  private dispatch([name, notice]: [string, unknown]): void {
    this.listeners.get(name)?.(notice as never);
  }

  private post(id: number, name: string, argument: unknown): void {
    const bytes: string[] = [];
    const call = JSON.stringify([id, name, argument], (_key, value: unknown) => {
      const whole = value instanceof ArrayBuffer;
      if (!whole && !ArrayBuffer.isView(value)) return value;
      // A view may cover just a part of its buffer, so its offset and length are kept.
      const view = whole ? new Uint8Array(value) : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      // push() returns the new length, so the first bytes get index 0. `whole` tells an
      // ArrayBuffer from a view.
      return { $bytes: bytes.push(toBase64(view)) - 1, whole } satisfies BytesMark;
    });
    const { binding } = this;
    // The bytes become a fourth element: the closing bracket is cut off [7,"send",x] to give
    // [7,"send",x,["..."]].
    binding(bytes.length === 0 ? call : `${call.slice(0, -1)},${JSON.stringify(bytes)}]`);
  }
}
