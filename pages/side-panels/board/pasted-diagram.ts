import {
  CaptureUpdateAction,
  convertToExcalidrawElements,
  getDataURL,
  viewportCoordsToSceneCoords,
} from '@excalidraw/excalidraw';
import type { BinaryFileData, ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import { drawDiagram } from '../../conversation/diagrams/diagram-pass.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { loadFontFor } from './text-font.ts';

/**
 * What the canvas itself takes for diagram source. It would lay that out in this page, where a picture in a label is
 * requested and a script could reach the host. It does not export its test.
 */
const DIAGRAM_SOURCE =
  /^\s*(?:%%\{.*?\}%%\s*)?(?:flowchart|graph|sequenceDiagram|classDiagram|stateDiagram|erDiagram|journey|gantt|pie|quadrantChart|requirementDiagram|gitGraph|C4Context|mindmap|timeline|zenuml|sankey|xychart|block)\b/;

type Skeleton = NonNullable<Parameters<typeof convertToExcalidrawElements>[0]>[number];

export function isDiagramSource(text: string): boolean {
  return DIAGRAM_SOURCE.test(text);
}

interface Place {
  clientX: number;
  clientY: number;
}

/** Adds the diagram as a picture whose middle is at this place of the window. Other text stays text. */
export async function pasteDiagram(canvas: ExcalidrawImperativeAPI, source: string, place: Place): Promise<void> {
  const picture = await pictureOf(source);
  if (!picture) return addText(canvas, source, place);
  canvas.addFiles([picture.file]);
  add(canvas, { ...picture.size, type: 'image', fileId: picture.file.id, status: 'saved', x: 0, y: 0 }, place);
}

export async function addText(canvas: ExcalidrawImperativeAPI, text: string, place: Place): Promise<void> {
  await loadFontFor(text, canvas);
  const { currentItemStrokeColor: strokeColor, currentItemFontSize: fontSize, ...state } = canvas.getAppState();
  const look = { strokeColor, fontSize, fontFamily: state.currentItemFontFamily };
  add(canvas, { ...look, type: 'text', text: text.trim(), x: 0, y: 0 }, place);
}

function add(canvas: ExcalidrawImperativeAPI, skeleton: Skeleton, place: Place): void {
  const { x, y } = viewportCoordsToSceneCoords(place, canvas.getAppState());
  const added = convertToExcalidrawElements([skeleton]).map((element) => ({
    ...element,
    x: x - element.width / 2,
    y: y - element.height / 2,
  }));
  canvas.updateScene({
    elements: [...canvas.getSceneElementsIncludingDeleted(), ...added],
    appState: { selectedElementIds: Object.fromEntries(added.map(({ id }) => [id, true])) },
    captureUpdate: CaptureUpdateAction.IMMEDIATELY,
  });
  canvas.setActiveTool({ type: 'selection' });
}

async function pictureOf(source: string) {
  try {
    // The canvas inverts the colours of such pictures in the dark theme.
    const svg = await drawDiagram(source, false);
    const dataURL = await getDataURL(new Blob([svg], { type: 'image/svg+xml' }));
    const image = new Image();
    image.src = dataURL;
    await image.decode();
    const file = { id: crypto.randomUUID(), mimeType: 'image/svg+xml', dataURL, created: Date.now() };
    // The canvas's types are branded.
    return { file: file as BinaryFileData, size: { width: image.naturalWidth, height: image.naturalHeight } };
  } catch (error) {
    rendererLogger.info('[board] Pasted text is no diagram:', error);
    return undefined;
  }
}
