import type { PageTarget } from '../chromium/page-target.ts';
import type { ProtocolSession } from '../chromium/protocol-client.ts';
import { reportFailure } from '../report-failure.ts';
import {
  type ArgumentOf,
  BINDING,
  type BlockingCalls,
  type BytesMark,
  type CallMessage,
  type HostCalls,
  LINK,
  type PageNotices,
  type ResultOf,
} from './calls.ts';
import { APP_ORIGIN } from './page-server.ts';

type Handlers<Calls> = {
  [Name in keyof Calls]?: (argument: ArgumentOf<Calls[Name]>) => ResultOf<Calls[Name]> | Promise<ResultOf<Calls[Name]>>;
};
type AnyHandler = (argument: never) => unknown;

const RECEIVE = `(text) => ${LINK}.receive(text)`;
/** From this length on, an argument costs the page's main thread more than a function with the text in its source. */
const LONG_ARGUMENT_CHARACTERS = 10_000;
/** The debugging pipe transfers a few megabytes a second, and the page server much more. */
const LONG_NOTICE_CHARACTERS = 1_000_000;
/** The page stands still while it takes a long notice, and host and page each hold several copies of it. */
const MAX_NOTICE_CHARACTERS = 100_000_000;

/** The text that runs a page script's `start` before the scripts of a document. The arguments are source text. */
export function startScript(script: string, ...startArguments: string[]): string {
  return `const ${LINK} = (() => { ${script}\nreturn pageScript.start(${startArguments.join(', ')}); })();`;
}

/** The host's side of the connection to a window's document. Messages of frames and foreign documents are ignored. */
export class PageLink {
  private readonly handlers = new Map<string, AnyHandler>();
  private readonly blockingHandlers = new Map<string, AnyHandler>();
  private document: { session: ProtocolSession; contextId: number } | null = null;
  private readonly documentListeners = new Set<() => void>();
  private blockingCalls = 0;
  /** Each waits here until the document takes it or goes. */
  private readonly longNotices = new Map<number, string>();
  private lastLongNotice = 0;

  /** A call without a handler is answered with nothing. */
  serve(handlers: Handlers<HostCalls>): void {
    for (const [name, handler] of Object.entries(handlers)) this.handlers.set(name, handler);
  }

  serveBlocking(handlers: Handlers<BlockingCalls>): void {
    for (const [name, handler] of Object.entries(handlers)) this.blockingHandlers.set(name, handler);
  }

  /** Resolves when every further document of the page begins with `script`. */
  async connect({ id: mainFrame, session }: PageTarget, script: string): Promise<void> {
    session.on('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
      if (auxData?.frameId !== mainFrame || !auxData.isDefault) return;
      this.dropDocument();
      if (origin === APP_ORIGIN) this.document = { session, contextId: id };
    });
    session.on('Runtime.executionContextsCleared', () => this.dropDocument());
    session.on('Inspector.targetCrashed', () => this.dropDocument());
    session.onEnd(() => this.dropDocument());
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING && executionContextId === this.document?.contextId) void this.call(readCall(payload));
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ]);
  }

  hasDocument(): boolean {
    return this.document !== null;
  }

  /** Whether the page stands still because it waits for the host. */
  isBlocked(): boolean {
    return this.blockingCalls > 0;
  }

  /** Called whenever a document is unloaded, and with it everything that its scripts have stored. */
  onDocumentGone(listener: () => void): void {
    this.documentListeners.add(listener);
  }

  /** Does nothing while the page has no document. A notice that cannot be sent is reported and dropped. */
  tell<Name extends keyof PageNotices>(name: Name, notice: PageNotices[Name]): void {
    try {
      this.deliver(name, notice);
    } catch (error) {
      reportFailure('A message to a page was dropped', error);
    }
  }

  /** Resolves to the answer as JSON, which a long notice is already. */
  async answerBlocking(name: string, argument: unknown): Promise<string | undefined> {
    if (name === 'takeNotice') return this.takeNotice(Number(argument));
    this.blockingCalls += 1;
    try {
      return JSON.stringify(await this.blockingHandlers.get(name)?.(argument as never));
    } finally {
      this.blockingCalls -= 1;
    }
  }

  /** Only the browser knows where a file object of the page lies. */
  async pathOfLentFile(loan: number): Promise<string> {
    if (!this.document) return '';
    const { session, contextId } = this.document;
    const expression = `${LINK}.lentObject(${Number(loan)})`;
    const { objectId } = (await session.send('Runtime.evaluate', { expression, contextId })).result;
    if (!objectId) return '';
    try {
      return (await session.send('DOM.getFileInfo', { objectId })).path;
    } finally {
      session.post('Runtime.releaseObject', { objectId });
    }
  }

  private async call([id, name, argument]: CallMessage): Promise<void> {
    const handler = this.handlers.get(name);
    if (id === 0) {
      await handler?.(argument as never);
      return;
    }
    const asker = this.document;
    try {
      const result = await handler?.(argument as never);
      // The next document starts again with the first call id, and would take this answer for one of its own.
      if (asker === this.document) this.deliver('answer', { id, result });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      if (asker === this.document) this.tell('answer', { id, error: message });
    }
  }

  private deliver<Name extends keyof PageNotices>(name: Name, notice: PageNotices[Name]): void {
    if (!this.document) return;
    const text = JSON.stringify([name, notice]);
    if (text.length > MAX_NOTICE_CHARACTERS) {
      throw new Error(`The message is too large for the page: ${text.length} characters.`);
    }
    if (text.length > LONG_NOTICE_CHARACTERS) {
      this.longNotices.set(++this.lastLongNotice, text);
      this.deliver('longNotice', this.lastLongNotice);
      return;
    }
    const isLong = text.length >= LONG_ARGUMENT_CHARACTERS;
    this.document.session.post('Runtime.callFunctionOn', {
      functionDeclaration: isLong ? `() => ${LINK}.receive(${JSON.stringify(text)})` : RECEIVE,
      executionContextId: this.document.contextId,
      arguments: isLong ? undefined : [{ value: text }],
    });
  }

  private takeNotice(id: number): string | undefined {
    const text = this.longNotices.get(id);
    this.longNotices.delete(id);
    return text;
  }

  private dropDocument(): void {
    if (!this.document) return;
    this.document = null;
    this.longNotices.clear();
    for (const listener of this.documentListeners) listener();
  }
}

function readCall(payload: string): CallMessage {
  const [id, name, argument, bytes] = JSON.parse(payload) as CallMessage;
  return [id, name, bytes ? withBytes(argument, bytes) : argument];
}

/** Puts the bytes back where their marks stand. */
function withBytes(argument: unknown, bytes: string[]): unknown {
  return JSON.parse(JSON.stringify(argument), (_key, value: Partial<BytesMark> | null) => {
    if (typeof value?.$bytes !== 'number') return value;
    // A copy: small buffers share their memory with others.
    const copy = new Uint8Array(Buffer.from(bytes[value.$bytes] ?? '', 'base64'));
    return value.whole ? copy.buffer : copy;
  });
}
