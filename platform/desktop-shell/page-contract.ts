/*
 * The part of the contract that is used inside a page. It depends neither on Node.js nor on the rest of `shell.ts`.
 *
 * An element with the attribute "data-own-shortcuts", such as "d k", uses these keys with Control itself. While the
 * keyboard is in it, they reach neither the host nor the menu.
 */

/** The functions that the bridge script gets inside a page. */
export interface PagePort {
  send(channel: string, data: unknown): void;
  /** Resolves to the answer of the host's `handleRequests`; rejects with the message of its failure. */
  request(channel: string, data: unknown): Promise<unknown>;
  on(channel: string, listener: (data: unknown) => void): () => void;
  /** The absolute path of a file or folder that the user dropped on or picked in the page, else "". */
  getFilePath(file: unknown): Promise<string>;
}

/**
 * The element `<page-view src="…" partition="…">`, in windows with `embeddedViews`. Both attributes are read once.
 * It raises "dom-ready" after every document, and the user's pointer, wheel and key events like any other element.
 * Hiding or moving it keeps its page; removing it ends the page.
 * Elements with the attribute "data-view-controls" belong to it: shortcuts that yield to views yield in them, too.
 */
export interface PageViewElement {
  /** The id under which the host finds the view; null until it exists. */
  getViewId(): number | null;
}
