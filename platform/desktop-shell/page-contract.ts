/** The part of the contract that lies inside a page. It knows neither Node.js nor the rest of `shell.ts`. */

/** What the bridge script gets inside a page. */
export interface PagePort {
  send(channel: string, data: unknown): void;
  /** Resolves to the answer of the host's `handleRequests`; rejects with the message of its failure. */
  request(channel: string, data: unknown): Promise<unknown>;
  on(channel: string, listener: (data: unknown) => void): () => void;
  /** The absolute path of a file or folder that the user dropped on or picked in the page, else "". */
  getFilePath(file: unknown): Promise<string>;
}
