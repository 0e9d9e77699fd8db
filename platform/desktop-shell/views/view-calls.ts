/* What the host, an app page and the foreign pages of its views say to each other. All three import this file. */
import type { Protocol } from 'devtools-protocol';

/** The function through which the shell's script in a foreign document sends a `FrameReport`. */
export const FRAME_BINDING = 'reportToShell';
/** The event by which a foreign document's own scripts pass what they have copied to the shell's script. */
export const CLIPBOARD_EVENT = 'clipboardwritten';
/** By the same way, a form that a script of the document sends. The browser has no event for that. */
export const FORM_EVENT = 'formsent';

export type KeyInput = Protocol.Input.DispatchKeyEventRequest;
export type MouseInput = Protocol.Input.DispatchMouseEventRequest;

/** Any of them may be "". A copied picture has no text. */
export interface ClipboardContent {
  text: string;
  html: string;
  /** A PNG as base64. */
  picture?: string;
}

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ListEntry {
  label: string;
  /** The label of its group, or "". */
  group: string;
  disabled: boolean;
  hidden: boolean;
}

export interface Suggestion {
  value: string;
  label: string;
}

/** What a form field offers: the list of a `select`, the picker of a date, time or colour, or its `datalist`. */
export type FieldPopup =
  | { kind: 'list'; entries: ListEntry[]; selectedIndex: number }
  | { kind: 'picker'; type: string; value: string; min: string; max: string; step: string }
  | { kind: 'suggestions'; suggestions: Suggestion[] };

/** For a list the value is the entry's index. A colour is chosen many times before it is `final`. */
export interface FieldChoice {
  value: string;
  final: boolean;
}

export type FrameReport = { popup: FieldPopup } | { copied: ClipboardContent } | { playing: true } | { printing: true };

export type ViewInput =
  /** At the coordinates of the view's element. */
  | { mouse: MouseInput }
  | { key: KeyInput }
  /** A key that means a reload where the page has no use for it. */
  | { reloadKey: KeyInput }
  /** What an input method shows until the user has decided. */
  | { composing: string }
  | { text: string }
  /** Null when the browser of the views has a newer content than the user's clipboard. */
  | { paste: ClipboardContent | null; by: KeyInput }
  | { choice: FieldChoice };

/** The effects of the user's input outside the picture. */
export type ViewEffect =
  | { popup: FieldPopup; at: Box }
  | { copied: ClipboardContent }
  | { leave: 'forward' | 'backward' }
  /** The page has had no use for the key. */
  | { reload: true };

export interface ViewCalls {
  createView(view: { partition: string; address: string }): number;
  destroyView(id: number): void;
  resizeView(view: { id: number; width: number; height: number }): void;
  /** Whether the view has the keyboard. At first it has not. */
  setViewKeyboard(view: { id: number; present: boolean }): void;
  /** A JPEG as base64, as soon as there is one that the page does not have. Null when there will be no more. */
  nextViewPicture(id: number): string | null;
  sendViewInput(event: { id: number; input: ViewInput }): void;
  /** Answered after the effect with the copied content, if there is one, was sent. */
  copyInView(copy: { id: number; command: 'copy' | 'cut'; by: KeyInput }): void;
  viewCursor(point: { id: number; x: number; y: number }): string;
}

/** A number alone is the id of a view. */
export interface ViewNotices {
  viewReady: number;
  focusView: number;
  viewEffect: { id: number; effect: ViewEffect };
  placeView: { id: number; at: Box; interactive: boolean };
  removeView: number;
}
