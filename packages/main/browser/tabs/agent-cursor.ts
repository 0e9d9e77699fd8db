/*
 * Runs short scripts in a page to show, hide or move the agent's cursor. Failures are logged and
 * never reach the caller, so a page that is closing does not break the agent's work.
 */
import type { PageView } from '@velmor/desktop-shell';
import type { Logger } from '../../core/base/host-logger.ts';
import { INSTALL_CURSOR_SCRIPT } from './agent-cursor-script.ts';

/** Installs the agent's cursor in the page's document, and shows or hides it. Never fails. */
export async function showAgentCursor(page: PageView, shown: boolean, log: Logger): Promise<void> {
  const toggle = shown ? '__ghostCursorShow' : '__ghostCursorHide';
  try {
    // The install script is the argument, so it runs before the toggle is looked up. The optional
    // call covers a document without a root, where nothing was installed.
    const answer = await page.runScript(`((answer) => (window.${toggle}?.(), answer))(${INSTALL_CURSOR_SCRIPT})`);
    log.debug(`[GhostCursor] page=${page.id} shown=${shown} script=${answer}`);
  } catch (error) {
    log.warn('[GhostCursor] install failed:', error);
  }
}

/**
 * Does not install the cursor: without it, the move does nothing.
 */
export async function moveAgentCursor(page: PageView, x: number, y: number, ripple: boolean, log: Logger) {
  try {
    const answer = await page.runScript(`((x, y, ripple) => {
      window.__ghostCursorMove?.(x, y);
      if (ripple) window.__ghostCursorRipple?.(x, y);
      const opacity = document.getElementById('__ghost_cursor')?.style.opacity;
      return { installed: Boolean(window.__ghostCursorInstalled), opacity };
    })(...${JSON.stringify([x, y, ripple])})`);
    log.debug('[GhostCursor] moveGhostCursor', answer);
  } catch (error) {
    log.warn('[GhostCursor] moveGhostCursor failed:', error);
  }
}
