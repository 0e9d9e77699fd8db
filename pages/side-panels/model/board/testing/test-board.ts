/*
 * Builds a board session for tests on top of a host kept in memory. Reads return one stored board,
 * accepted writes replace it, and recovery snapshots are kept as lists of element ids. The session
 * is opened first and gets its canvas once pending work has run. Tests then change the canvas and
 * look at the stored board, the canvas content or the session's view.
 */
import type { BoardDocument, CanvasElement } from '@velmor/shared/board-document';
import { onTestFinished, vi } from 'vitest';
import { installTestHost, success } from '../../../../shell/testing/test-host.ts';
import type { CanvasContent } from '../board-scene.ts';
import { BoardSession } from '../board-session.ts';

export const shape = (id: string): CanvasElement => ({
  id,
  type: 'rectangle',
  x: 0,
  y: 0,
  width: 9,
  height: 9,
  version: 1,
});

export const idsOf = (board: unknown) => (board as BoardDocument).canvas.document.elements.map(({ id }) => id);

export const refusal = (code: string, msg = code) => ({ code: 409, data: { code }, msg, noError: true });

export function testBoard(revision: number, ids: string[] = [], boardId = 'board_1'): BoardDocument {
  return {
    type: 'velmor-board',
    schemaVersion: 1,
    boardId,
    revision,
    metadata: { title: 'Plan', createdAt: '', updatedAt: '', createdBy: { type: 'user' } },
    canvas: {
      engine: 'excalidraw',
      engineVersion: '0',
      document: { type: 'excalidraw', version: 2, source: '', elements: ids.map(shape), appState: {}, files: {} },
    },
    extensions: { pages: [], interactions: [], sources: [], prototypes: [], webpages: [] },
    commit: { id: 'commit', recentOperationIds: [] },
  };
}

/** An open session on a fake clock, with a canvas that only holds a list and a host whose `handlers` can be replaced. */
export async function openTestBoard(board = testBoard(1)) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const disk = { board, snapshots: [] as string[][] };
  const write = (params: unknown) => {
    const { baseRevision, board } = params as { baseRevision: number; board: BoardDocument };
    // A write must be based on the stored revision and raises it by one. With revision 1 stored, a
    // write based on 1 stores 2, and a second one based on 1 is refused.
    if (baseRevision !== disk.board.revision) return refusal('REVISION_CONFLICT');
    disk.board = structuredClone({ ...board, revision: baseRevision + 1 });
    return success({ board: disk.board });
  };
  const working = {
    'fileOps:info': () => success({ size: 1, modified: new Date().toISOString() }),
    'board:read': () => success(disk.board),
    'board:write': write,
    'board:writeRecoverySnapshot': (params: unknown) => {
      const { board, earlier } = params as { board: unknown; earlier?: string };
      // A snapshot with `earlier` takes the place of the newest entry, so the list doesn't grow.
      if (earlier) disk.snapshots.pop();
      disk.snapshots.push(idsOf(board));
      return success({ path: '/work/copy.vboard' });
    },
    'board:findRecoverySnapshot': () => success({ path: null as string | null }),
  };
  // A copy, so that a test can replace an answer here and put it back from `working`.
  const handlers: Record<string, (params: unknown) => unknown> = { ...working };
  const host = installTestHost(handlers);
  const session = new BoardSession('/work/plan.vboard');
  session.open();
  onTestFinished(() => void session.close());
  // Lets the promises from opening settle, so that the base board can be there before the canvas
  // is attached.
  await vi.advanceTimersByTimeAsync(0);

  let content: CanvasContent = board.canvas.document;
  session.attachCanvas({
    initialBoard: session.baseBoard ?? board,
    content: () => content,
    replaceScene: (scene) => {
      content = scene;
    },
    leavesOut: () => false,
  });
  const change = (fields: Partial<CanvasContent>): void => {
    // Replaced before the session is told, so that `content()` already returns the new list during
    // that call.
    content = { ...content, ...fields };
    session.canvasChanged(content);
  };
  return {
    session,
    disk,
    host,
    handlers,
    working,
    change,
    draw: (id: string): void => change({ elements: [...content.elements, shape(id)] }),
    shown: () => content.elements.map(({ id }) => id),
    view: session.view.getState,
  };
}
