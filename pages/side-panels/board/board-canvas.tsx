import {
  CaptureUpdateAction,
  Excalidraw,
  elementPartiallyOverlapsWithOrContainsBBox,
  exportToBlob,
  getCommonBounds,
  getVisibleSceneBounds,
  isElementLink,
  isInvisiblySmallElement,
  MainMenu,
  newElementWith,
  restore,
  zoomToFitBounds,
} from '@excalidraw/excalidraw';
import '@excalidraw/excalidraw/index.css';
import type { ImportedDataState } from '@excalidraw/excalidraw/data/types';
import type { AppState, ExcalidrawImperativeAPI, ExcalidrawProps } from '@excalidraw/excalidraw/types';
import type { BoardDocument } from '@velmor/shared/board-document';
import { filesWithoutRoom } from '@velmor/shared/board-pictures';
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useMemo, useRef, useState } from 'react';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { storedLibrary, storeLibrary } from '../model/board/board-library.ts';
import { memoryOf } from '../model/board/board-memory.ts';
import { boardScene, type CanvasContent, inertElement, isUnfinishedPicture } from '../model/board/board-scene.ts';
import type { BoardSession } from '../model/board/board-session.ts';
import { copiedDrawing } from '../model/board/copied-drawing.ts';
import { PictureSteps, pasteDroppedPictures } from './added-pictures.ts';
import { focusNewBoard, leavePrompt, useFocusKeptOnCanvas } from './canvas-focus.ts';
import { continueHistory } from './canvas-history.ts';
import { closeHelp, keepLinkFieldInside, keepLinkFieldOpen, keepMenuInside } from './canvas-popups.ts';
import { useTextFinishedByPressOutside } from './finished-text.ts';
import { usePasteWithoutPointer } from './paste-place.ts';
import { addText, isDiagramSource, pasteDiagram } from './pasted-diagram.ts';
import { pasteText, useTextOfPastedWebPages } from './pasted-web-page.ts';
import { addPictureFile } from './picture-files.ts';
import { loadFontFor } from './text-font.ts';
import './board-canvas.css';

const PNG_SCALE = 2;
const PNG_MARGIN = 20;
/** What Chromium can draw on one canvas, in pixels. */
const MAX_CANVAS_SIDE = 32_767;
const MAX_CANVAS_AREA = 16_384 ** 2;
/** The offsets keep the drawing clear of the canvas's own toolbars. */
const FIT = { fitToContent: true, canvasOffsets: { top: 96, right: 44, bottom: 72, left: 24 } };

/** Files and themes are the editor's business. */
const UI_OPTIONS: ExcalidrawProps['UIOptions'] = {
  canvasActions: {
    changeViewBackgroundColor: false,
    clearCanvas: false,
    export: false,
    loadScene: false,
    saveToActiveFile: false,
    saveAsImage: false,
    toggleTheme: false,
  },
};

export interface BoardCanvasProps {
  /** Read only at the start. The session loads later revisions. */
  board: BoardDocument;
  session: BoardSession;
  onLinkOpen: NonNullable<ExcalidrawProps['onLinkOpen']>;
}

export function BoardCanvas({ board, session, onLinkOpen }: BoardCanvasProps) {
  const { i18n, t } = useTranslation();
  const dark = useDarkMode();
  const [initialBoard] = useState(board);
  const [memory] = useState(() => memoryOf(session.path, board.boardId));
  const initialData = useMemo(() => {
    const scene = boardScene(initialBoard);
    return {
      ...restored({
        ...scene,
        elements: scene.elements.filter((element) => !isUnfinishedPicture(element)),
        appState: { ...scene.appState, ...memory.place },
      }),
      // Without a list, the canvas would still show that of the last board, and lose it at the next change.
      libraryItems: storedLibrary() as NonNullable<ImportedDataState['libraryItems']>,
    };
  }, [initialBoard, memory]);
  const menu = useMemo(() => <MainMenu />, []);
  const api = useRef<ExcalidrawImperativeAPI>(null);
  const attached = useRef(false);
  const [pictureSteps] = useState(() => new PictureSteps());
  const pointer = useRef({ clientX: 0, clientY: 0 });
  const shiftIsDown = useRef(false);
  const wrapper = useRef<HTMLDivElement>(null);
  usePasteWithoutPointer(wrapper);
  useTextOfPastedWebPages(wrapper);
  useTextFinishedByPressOutside(wrapper);
  useFocusKeptOnCanvas(wrapper);

  const keepApi = useStableCallback((given: ExcalidrawImperativeAPI) => {
    api.current = given;
  });
  const report = useStableCallback(() => {
    // The canvas reports every change of what it shows, the place of its link field included.
    if (wrapper.current) keepLinkFieldInside(wrapper.current);
    const canvas = api.current;
    if (!canvas || replaceActiveElements(canvas)) return;
    if (attached.current) {
      const { scrollX, scrollY, zoom } = canvas.getAppState();
      memory.place = { scrollX, scrollY, zoom };
      if (refusePictures(canvas, session.baseBoard)) showHudToast(t('halden.board.full'));
      else session.canvasChanged(contentOf(canvas));
      pictureSteps.record(canvas);
      return;
    }
    // The first notification says that the initial scene is in place.
    attached.current = true;
    session.attachCanvas({
      initialBoard,
      content: () => contentOf(canvas),
      replaceScene: (scene) => replaceScene(canvas, scene),
      leavesOut: (shown) => leavesOut(canvas, shown),
    });
    if (wrapper.current) continueHistory(canvas, wrapper.current, memory);
    focusNewBoard(wrapper.current, initialBoard);
    // The board has never been opened, so no place was chosen for it.
    const isNew = !memory.place && !initialBoard.canvas.document.appState.zoom;
    if (isNew || !showsDrawing(canvas, canvas.getAppState())) fitDrawing(canvas);
  });

  const followPointer = (event: PointerEvent<HTMLElement>) => {
    pointer.current = { clientX: event.clientX, clientY: event.clientY };
    keepLinkFieldOpen(event);
  };
  const followShift = ({ shiftKey }: KeyboardEvent) => {
    shiftIsDown.current = shiftKey;
  };
  const handleKeyDown = (event: KeyboardEvent) => {
    followShift(event);
    if (api.current) closeHelp(event, api.current);
  };
  const paste = useStableCallback<Parameters<NonNullable<ExcalidrawProps['onPaste']>>, boolean | Promise<boolean>>(
    ({ text }, event) => {
      const drawing = event?.clipboardData && copiedDrawing(event.clipboardData);
      if (drawing) {
        pasteText(drawing);
        return false;
      }
      if (!api.current || !text) return true;
      if (!isDiagramSource(text)) return loadFontFor(text, api.current).then(() => true);
      // The canvas would draw a diagram also when the user pastes as plain text.
      if (shiftIsDown.current) void addText(api.current, text, pointer.current);
      else void pasteDiagram(api.current, text, pointer.current);
      return false;
    },
  );

  const addFile = useStableCallback<
    Parameters<NonNullable<ExcalidrawProps['generateIdForFile']>>,
    string | Promise<string>
  >((file) => (api.current ? addPictureFile(api.current, file) : ''));

  const openLink = useStableCallback<Parameters<BoardCanvasProps['onLinkOpen']>, void>((element, event) => {
    if (!element.link || !isElementLink(element.link)) return onLinkOpen(element, event);
    // The canvas makes links to its own elements, but leaves it to the page to follow them.
    event.preventDefault();
    api.current?.scrollToContent(element.link, { animate: true });
  });

  return (
    <div
      ref={wrapper}
      className="board-canvas unzoomed-content @container isolate h-full"
      // Duplicates the selection and zooms the drawing. The menu would open the developer tools, and zoom the window.
      data-own-shortcuts="d + = - _ 0"
      style={{ '--library-hint': JSON.stringify(t('halden.board.libraryHint')) } as CSSProperties}
      onContextMenuCapture={keepMenuInside}
      onDropCapture={pasteDroppedPictures}
      onPointerDownCapture={leavePrompt}
      onPointerMoveCapture={followPointer}
      onKeyDownCapture={handleKeyDown}
      onKeyUpCapture={followShift}
    >
      <Excalidraw
        initialData={initialData}
        excalidrawAPI={keepApi}
        onChange={report}
        onLinkOpen={openLink}
        onPaste={paste}
        generateIdForFile={addFile}
        onLibraryChange={storeLibrary}
        // The canvas also sets the language of the whole document.
        langCode={i18n.language === 'en' ? 'en' : 'zh-CN'}
        theme={dark ? 'dark' : 'light'}
        UIOptions={UI_OPTIONS}
        validateEmbeddable={false}
        aiEnabled={false}
      >
        {menu}
      </Excalidraw>
    </div>
  );
}

export function renderPng(scene: CanvasContent): Promise<Blob> {
  const { elements, appState, files } = restored(scene);
  return exportToBlob({
    elements: elements.filter(({ isDeleted }) => !isDeleted),
    appState: { ...appState, exportBackground: true, exportWithDarkMode: false },
    files,
    mimeType: 'image/png',
    exportPadding: PNG_MARGIN,
    // The export ignores the scale of the app state.
    getDimensions: (width: number, height: number) => {
      const scale = pngScale(width, height);
      return { width: Math.floor(width * scale), height: Math.floor(height * scale), scale };
    },
  });
}

/** Smaller for a drawing that would not fit on a canvas otherwise. */
function pngScale(width: number, height: number): number {
  const largest = Math.min(MAX_CANVAS_SIDE / Math.max(width, height), Math.sqrt(MAX_CANVAS_AREA / (width * height)));
  return Math.min(PNG_SCALE, largest);
}

/**
 * Elements also come from the clipboard and from shape libraries. The canvas reports them in the turn in which it draws
 * them, so a frame is gone again before it loads. Answers whether the scene was changed, which is reported in turn.
 */
function replaceActiveElements(canvas: ExcalidrawImperativeAPI): boolean {
  const elements = canvas.getSceneElementsIncludingDeleted();
  if (elements.every((element) => inertElement(element) === element)) return false;
  canvas.updateScene({ elements: elements.map(inertElement), captureUpdate: CaptureUpdateAction.NEVER });
  return true;
}

/** Deletes added pictures for which the board has no room. Answers whether there were any, which is reported in turn. */
function refusePictures(canvas: ExcalidrawImperativeAPI, board: BoardDocument | null): boolean {
  const { elements, files } = contentOf(canvas);
  const refused = filesWithoutRoom({ elements, files }, board?.canvas.document.files ?? {});
  if (!elements.some(({ fileId, isDeleted }) => refused.has(fileId) && !isDeleted)) return false;
  canvas.updateScene({
    elements: canvas
      .getSceneElementsIncludingDeleted()
      .map((element) =>
        element.type === 'image' && refused.has(element.fileId)
          ? newElementWith(element, { isDeleted: true })
          : element,
      ),
    captureUpdate: CaptureUpdateAction.NEVER,
  });
  return true;
}

function replaceScene(canvas: ExcalidrawImperativeAPI, scene: CanvasContent): void {
  const { elements, appState, files } = restored(scene);
  const wasEmpty = canvas.getSceneElements().length === 0;
  const shown = new Map(canvas.getSceneElementsIncludingDeleted().map((element) => [element.id, element]));
  const stored = new Map(scene.elements.map((element) => [element.id, JSON.stringify(element)]));
  canvas.updateScene({
    // The canvas draws a stroke by changing its object, so an unchanged element keeps the one it has.
    elements: elements.map((element) => {
      const own = shown.get(element.id);
      return own && JSON.stringify(own) === stored.get(element.id) ? own : element;
    }),
    appState,
    // Undo takes back the user's own steps, not the agent's.
    captureUpdate: CaptureUpdateAction.NEVER,
  });
  canvas.addFiles(Object.values(files));
  if (wasEmpty) fitDrawing(canvas);
}

function fitDrawing(canvas: ExcalidrawImperativeAPI): void {
  const elements = canvas.getSceneElements();
  const [first] = elements;
  if (!first) return;
  const bounds = getCommonBounds(elements);
  const { appState } = zoomToFitBounds({ ...FIT, fitToViewport: false, bounds, appState: canvas.getAppState() });
  // Of a drawing that is too large for the smallest zoom, the canvas shows the middle, which can be empty.
  canvas.scrollToContent(showsDrawing(canvas, appState) ? elements : first, FIT);
}

function showsDrawing(canvas: ExcalidrawImperativeAPI, view: AppState): boolean {
  const shown = getVisibleSceneBounds(view);
  return canvas.getSceneElements().some((element) => elementPartiallyOverlapsWithOrContainsBBox(element, shown));
}

/** Adds what is missing in the board's elements, and limits the given settings to their valid range. */
function restored(scene: CanvasContent) {
  // The canvas's types are branded; `restore` is its own way in for data from a file.
  const { elements, appState, files } = restore(scene as ImportedDataState, null, null, { repairBindings: true });
  const given = Object.entries(appState).filter(([key]) => key in scene.appState);
  return { elements, files, appState: Object.fromEntries(given) as unknown as AppState };
}

/**
 * Whether the canvas has refused elements of this board that hold something. It always drops remains, such as a shape
 * without any size.
 */
function leavesOut(canvas: ExcalidrawImperativeAPI, board: BoardDocument): boolean {
  const shown = new Set(canvas.getSceneElementsIncludingDeleted().map(({ id }) => id));
  return boardScene(board).elements.some((element) => {
    if (shown.has(element.id) || element.isDeleted || element.type === 'selection') return false;
    const scene = { elements: [element], appState: {}, files: {} };
    // The canvas restores its first scene once more, which drops what has got no size the first time.
    if (restored(restored(scene)).elements.length > 0) return false;
    return Boolean(element.text) || !isInvisiblySmallElement(element as Parameters<typeof isInvisiblySmallElement>[0]);
  });
}

function contentOf(canvas: ExcalidrawImperativeAPI): CanvasContent {
  return {
    elements: canvas.getSceneElementsIncludingDeleted(),
    appState: canvas.getAppState(),
    files: canvas.getFiles(),
  };
}
