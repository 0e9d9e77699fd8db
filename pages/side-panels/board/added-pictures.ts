import { CaptureUpdateAction } from '@excalidraw/excalidraw';
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import type { DragEvent } from 'react';
import { isUnfinishedPicture } from '../model/board/board-scene.ts';
import { focusCanvas } from './canvas-focus.ts';

/** Between pictures that are dropped together. */
const DISTANCE_PX = 24;

/**
 * The canvas would replace the whole drawing with a dropped scene file, and also with the scene that a PNG or SVG
 * picture can contain. It never looks for one in a pasted picture.
 */
export function pasteDroppedPictures(event: DragEvent<HTMLElement>): void {
  const files = [...event.dataTransfer.files];
  if (files.length === 0) return;
  event.preventDefault();
  event.stopPropagation();
  // The canvas pastes only while it has the focus, at the last position of the pointer, and one picture at a time.
  focusCanvas(event.currentTarget);
  for (const [index, picture] of files.filter(({ type }) => type.startsWith('image/')).entries()) {
    const [x, y] = [event.clientX + index * DISTANCE_PX, event.clientY + index * DISTANCE_PX];
    const hasRoom = document.elementFromPoint(x, y) instanceof HTMLCanvasElement;
    const place = hasRoom ? { clientX: x, clientY: y } : { clientX: event.clientX, clientY: event.clientY };
    document.dispatchEvent(new PointerEvent('pointermove', place));
    const clipboardData = new DataTransfer();
    clipboardData.items.add(picture);
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  }
}

/**
 * Makes each added picture an undo step. The canvas records none for a pasted one, so undo would take back the step before
 * it, and could not restore it after its deletion.
 */
export class PictureSteps {
  /** The pictures that the canvas has yet to load, and whether they need a step. */
  private readonly unfinished = new Map<string, boolean>();

  /** Call this after each change of the scene. */
  record(canvas: ExcalidrawImperativeAPI): void {
    for (const element of canvas.getSceneElements()) {
      if (element.type !== 'image') continue;
      if (isUnfinishedPicture(element)) {
        // The canvas records a picture of its own tool when it leaves the tool. Of a large photo, that is only the placeholder.
        this.unfinished.set(element.id, canvas.getAppState().activeTool.type !== 'image');
      } else {
        const needsStep = this.unfinished.get(element.id);
        this.unfinished.delete(element.id);
        if (needsStep) void recordPicture(canvas, element.id, element.fileId);
      }
    }
  }
}

async function recordPicture(canvas: ExcalidrawImperativeAPI, id: string, fileId: string | null): Promise<void> {
  // The canvas gives the picture its size when it has loaded it, which it began to do earlier.
  const image = new Image();
  image.src = canvas.getFiles()[fileId ?? '']?.dataURL ?? '';
  await image.decode().catch(() => {
    // The canvas shows a damaged picture as such.
  });
  const elements = canvas.getSceneElementsIncludingDeleted();
  if (!elements.some((element) => element.id === id && !element.isDeleted)) return;
  // The canvas makes a step only of an element that it does not have yet.
  canvas.updateScene({
    elements: elements.filter((element) => element.id !== id),
    captureUpdate: CaptureUpdateAction.NEVER,
  });
  canvas.updateScene({ elements, captureUpdate: CaptureUpdateAction.IMMEDIATELY });
}
