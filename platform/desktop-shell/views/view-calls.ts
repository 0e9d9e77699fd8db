/* What the host and an app page say to each other about the views in that page. Both sides import this file. */
import type { Protocol } from 'devtools-protocol';

export type ViewInput =
  /** At the coordinates of the view's element. */
  | { mouse: Protocol.Input.DispatchMouseEventRequest }
  | { key: Protocol.Input.DispatchKeyEventRequest }
  /** What an input method shows until the user has decided. */
  | { composing: string }
  | { text: string };

export interface ViewCalls {
  createView(view: { partition: string; address: string }): number;
  destroyView(id: number): void;
  resizeView(view: { id: number; width: number; height: number }): void;
  /** A JPEG as base64, as soon as there is one that the page has not had; null when there will be none any more. */
  nextViewPicture(id: number): string | null;
  sendViewInput(event: { id: number; input: ViewInput }): void;
  viewCursor(point: { id: number; x: number; y: number }): string;
  viewSelection(id: number): string;
}

/** A number alone is the id of a view. */
export interface ViewNotices {
  viewReady: number;
  focusView: number;
  placeView: { id: number; at: { x: number; y: number; width: number; height: number } };
  removeView: number;
}
