import type { Action } from '@excalidraw/excalidraw/actions/types';
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import { fieldsOf } from '@velmor/shared/is-record';
import type { BoardMemory } from '../model/board/board-memory.ts';

/** The canvas's own record of the user's steps. Each step names its elements by their ids, so any canvas can take it. */
interface CanvasHistory {
  undoStack: unknown[];
  redoStack: unknown[];
  onHistoryChangedEmitter: { trigger(event: { isUndoStackEmpty: boolean; isRedoStackEmpty: boolean }): void };
}

/**
 * The board's canvas ends when the user looks at another page of the panel. The next one goes on with the steps of the
 * last, so that they can still be undone.
 */
export function continueHistory(canvas: ExcalidrawImperativeAPI, board: Element, memory: BoardMemory): void {
  const history = historyOf(canvas, board);
  if (!history) return;
  const { undoStack, redoStack } = history;
  undoStack.push(...(memory.undoStack ?? []));
  redoStack.push(...(memory.redoStack ?? []));
  Object.assign(memory, { undoStack, redoStack });
  history.onHistoryChangedEmitter.trigger({
    isUndoStackEmpty: undoStack.length === 0,
    isRedoStackEmpty: redoStack.length === 0,
  });
}

/** The canvas gives its history to nobody, but it shows itself to every action when a key is pressed. */
function historyOf(canvas: ExcalidrawImperativeAPI, board: Element): CanvasHistory | undefined {
  let history: unknown;
  const action = {
    name: 'velmorHistory',
    label: '',
    trackEvent: false,
    perform: () => false,
    keyTest: (_event, _appState, _elements, app) => {
      history ??= fieldsOf(app).history;
      return false;
    },
  } satisfies Omit<Action, 'name'> & { name: string };
  canvas.registerAction(action as unknown as Action);
  board.querySelector('.excalidraw-container')?.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true }));
  const { undoStack, redoStack } = fieldsOf(history);
  return Array.isArray(undoStack) && Array.isArray(redoStack) ? (history as CanvasHistory) : undefined;
}
