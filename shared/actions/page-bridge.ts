import type { ActionMessage } from '../action-message.ts';

/** `hostBridge` on a page's global scope: the page's only way to the host. */
export interface HostBridge {
  /** The absolute path of a file or folder that the user dropped on or picked in the page, else "". */
  getFilePath(file: unknown): Promise<string>;
  sendToHost(message: ActionMessage): void;
  /** Resolves to one answer for each handler of the action, and to an empty list without a handler. */
  requestToHost(message: ActionMessage): Promise<unknown[]>;
  /** Receives every message of the host to this page until the page closes. */
  sendToWeb(callback: (message: ActionMessage) => void): void;
  /** Answers the host's own questions. */
  requestToWeb(handler: (payload: unknown) => unknown): void;
  readonly env: { readonly MCP_API_PREFIX: string };
}

/** `rawChannels` on a page's global object, for the few channels that do not carry action messages. */
export interface RawChannels {
  send(channel: string, data?: unknown): void;
  /** Returns a function that ends this subscription. */
  on(channel: string, callback: (data: unknown) => void): () => void;
}
