import type { CoreServices } from '../core/register.ts';
import { registerBoardActions } from './boards/board-actions.ts';
import { BoardService } from './boards/board-service.ts';

/** Builds the built-in browser and the board service. */
export function registerBrowser(core: CoreServices): void {
  registerBoardActions(core.actions, new BoardService(), core.log);
}
