/*
 * The messages between the shell in the host and its scripts in the pages. Both sides import this file, so it may use
 * neither Node.js nor the DOM.
 */
import type { DialogCalls } from '../dialogs/dialog-calls.ts';
import type { ViewCalls, ViewNotices } from '../views/view-calls.ts';

/** The function that the browser puts into a page, for its calls to the host. */
export const BINDING = 'callShell';
/** The constant under which the host finds a page's end of the link. It is no member of the page's global object. */
export const LINK = '__shellLink';

export const FILE_PATH = '/appfile';
export const BLOCKING_CALL_PATH = '/ask';

/** Where the page server has the file behind an `appfile://` address. */
export function fileAddress(address: string): string {
  return `${FILE_PATH}?address=${encodeURIComponent(address)}`;
}

interface ChannelMessage {
  channel: string;
  data?: unknown;
}

export interface PressedKey {
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
  /** Whether an embedded view has the keyboard, or an element that belongs to it. */
  inView: boolean;
  /** Whether the window shows a view that the user can work in. */
  viewShown: boolean;
}

/** One menu of the bar. Null stands for a separator. */
export interface ShownMenu {
  label: string;
  items: ({ label: string; shortcut?: string } | null)[];
}

/** The functions of the host that a page can call. */
export interface HostCalls extends DialogCalls, ViewCalls {
  send(message: ChannelMessage): void;
  request(message: ChannelMessage): unknown;
  fetchApp(request: { url: string; method: string; body: string }): {
    status: number;
    headers: Record<string, string>;
    body: string;
  };
  /** The path of the file that the page has lent under this number. */
  filePath(loan: number): string;
  openLink(url: string): void;
  moveWindow(position: { x: number; y: number }): void;
  noteLanguage(tag: string): void;
  /** The page's colour scheme has changed. */
  noteColourScheme(nothing: null): void;
  listMenus(nothing: null): ShownMenu[];
  chooseMenuItem(place: { menu: number; item: number }): void;
}

/** The functions of the host that block the page. */
export interface BlockingCalls {
  /** True when the host has consumed the key. */
  offerKey(key: PressedKey): boolean;
  showBox(box: { kind: 'alert' | 'confirm'; text: string }): boolean;
  /** A long notice, once. */
  takeNotice(id: number): [name: string, notice: unknown] | null;
}

/** The messages of the host to a page. */
export interface PageNotices extends ViewNotices {
  answer: { id: number; result?: unknown; error?: string };
  message: ChannelMessage;
  /** Means that the page must fetch a notice with `takeNotice` before it handles any later one. */
  longNotice: number;
}

export type ArgumentOf<Call> = Call extends (argument: infer Argument) => unknown ? Argument : never;
export type ResultOf<Call> = Call extends (argument: never) => infer Result ? Result : never;

/**
 * `id` is 0 when no answer is wanted. Bytes in the argument are in `bytes`, as base64, and replaced by a `BytesMark`.
 */
export type CallMessage = [id: number, name: string, argument: unknown, bytes?: string[]];

export interface BytesMark {
  $bytes: number;
  /** An `ArrayBuffer`, not a view of one. */
  whole: boolean;
}
