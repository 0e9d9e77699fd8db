/*
 * Connects the pages' calls to the handlers of the host. Handlers are registered once for all
 * windows, and `admit` then installs functions on a window's link that look them up at call time,
 * so a handler registered after `admit` still takes effect. Messages go out as events, while
 * requests and fetches return the handler's promise to the link.
 */
import { Emitter } from '../emitter.ts';
import type { LocalRequest, LocalResponse, PageChannel, PageMessage, ShellWindow, Unsubscribe } from '../shell.ts';
import type { PageLink } from './page-link.ts';

/** Passes the messages, requests and fetches of app pages to the handlers that the host has registered. */
export class HostChannel extends Emitter<Record<string, PageMessage>> implements PageChannel {
  private readonly requestHandlers = new Map<string, (data: unknown) => Promise<unknown>>();
  private appHandler: ((request: LocalRequest) => Promise<LocalResponse>) | null = null;
  private fileResolver: ((url: string) => string) | null = null;

  constructor(private readonly allowedChannels: readonly string[]) {
    super();
  }

  onMessage(channel: string, listener: (message: PageMessage) => void): Unsubscribe {
    return this.on(channel, listener);
  }

  /**
   * A later handler for the same channel replaces the earlier one.
   */
  handleRequests(channel: string, handler: (data: unknown) => Promise<unknown>): void {
    this.requestHandlers.set(channel, handler);
  }

  serveApp(handler: (request: LocalRequest) => Promise<LocalResponse>): void {
    this.appHandler = handler;
  }

  serveFiles(resolve: (url: string) => string): void {
    this.fileResolver = resolve;
  }

  resolveFile(address: string): string {
    if (!this.fileResolver) throw new Error('The host serves no files.');
    return this.fileResolver(address);
  }

  /** Starts accepting messages from the page of this window. */
  admit(window: ShellWindow, link: PageLink): void {
    link.serve({
      send: ({ channel, data }) => {
        // A message on a channel outside the list vanishes silently. Page and window come from
        // `admit`, so the sender cannot choose them.
        if (this.allowedChannels.includes(channel)) this.emit(channel, { channel, data, page: window.page, window });
      },
      request: ({ channel, data }) => {
        const handler = this.allowedChannels.includes(channel) && this.requestHandlers.get(channel);
        // The link passes this text to the page as the error of its request.
        if (!handler) throw new Error(`Nobody answers requests on "${channel}".`);
        return handler(data);
      },
      fetchApp: ({ url, method, body }) => {
        if (!this.appHandler) throw new Error('The host does not serve app:// yet.');
        const { host, pathname, searchParams } = new URL(url);
        return this.appHandler({ method, host: host.toLowerCase(), path: pathname || '/', query: searchParams, body });
      },
      filePath: (loan) => link.pathOfLentFile(loan),
    });
  }
}
