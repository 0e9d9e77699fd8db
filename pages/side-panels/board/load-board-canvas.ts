import { copyDrawingsWithText } from '../model/board/copied-drawing.ts';

declare global {
  var EXCALIDRAW_ASSET_PATH: string | undefined;
}

/** Loads the canvas's code as a separate chunk. */
export function loadBoardCanvas() {
  // Without this the canvas takes its fonts from the internet. The build copies them here: see `vite.config.ts`.
  globalThis.EXCALIDRAW_ASSET_PATH = new URL('canvas/', document.baseURI).href;
  copyDrawingsWithText();
  return import('./board-canvas.tsx');
}
