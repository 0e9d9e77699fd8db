import type { BoardWebpage } from '@velmor/shared/board-document';

/** What undo and paste need of a board beyond its file. It lasts while the user looks at other pages of the panel. */
export interface BoardMemory {
  /** Every record of a webpage card that the board has had, by its id. */
  readonly webpages: Map<string, BoardWebpage>;
  /** The steps of its last canvas, which may still be adding to them. */
  undoStack?: unknown[];
  redoStack?: unknown[];
}

const MAX_BOARDS = 10;

/** By the board's id, the last used one at the end. */
const memories = new Map<string, BoardMemory>();

export function memoryOf(boardId: string): BoardMemory {
  const memory = memories.get(boardId) ?? { webpages: new Map() };
  memories.delete(boardId);
  memories.set(boardId, memory);
  for (const id of [...memories.keys()].slice(0, -MAX_BOARDS)) memories.delete(id);
  return memory;
}
