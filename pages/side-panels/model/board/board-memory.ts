import type { BoardWebpage } from '@velmor/shared/board-document';

/** What the next canvas of a board needs beyond its file. It lasts while the user looks at other pages of the panel. */
export interface BoardMemory {
  /** Every record of a webpage card that the board has had, by its id. */
  readonly webpages: Map<string, BoardWebpage>;
  /** The steps of its last canvas, which may still be adding to them. */
  undoStack?: unknown[];
  redoStack?: unknown[];
  /** The place that its last canvas has shown. */
  place?: { scrollX: number; scrollY: number; zoom: { value: number } };
}

const MAX_BOARDS = 10;

/** The last used one at the end. */
const memories = new Map<string, BoardMemory>();

/** A copied file has the id of its original, and another board can take the place of a file. */
export function memoryOf(path: string, boardId: string): BoardMemory {
  const key = keyOf(path, boardId);
  const memory = memories.get(key) ?? { webpages: new Map() };
  memories.delete(key);
  memories.set(key, memory);
  for (const oldest of [...memories.keys()].slice(0, -MAX_BOARDS)) memories.delete(oldest);
  return memory;
}

/** Called when the file is renamed. */
export function moveMemory(path: string, newPath: string, boardId: string): void {
  memories.set(keyOf(newPath, boardId), memoryOf(path, boardId));
  memories.delete(keyOf(path, boardId));
}

function keyOf(path: string, boardId: string): string {
  return `${boardId} ${path}`;
}
