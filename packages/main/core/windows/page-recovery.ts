/*
 * Logs the life of a window's page and brings the page back after its process has died. A crash
 * passes the quitting, clean-exit and period checks, and then schedules one delayed reload. The
 * period start, the count and the pending timer live in the closure, so each call of recoverPage
 * keeps its own limit. A finished load resets the limit, which therefore only stops pages that
 * crash before they load.
 */
import type { ShellWindow } from '@velmor/desktop-shell';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';

const RELOAD_DELAY_MS = 300;
/** Within one period a page that keeps crashing while it loads is reloaded only so often. */
const CRASH_PERIOD_MS = 30_000;
const MAX_RELOADS = 2;

/** Logs the failures of a window's page, and reloads the page when its process dies. */
export function recoverPage(window: ShellWindow, isQuitting: () => boolean, log: Logger): void {
  const { page } = window;
  // Minus infinity makes the elapsed time infinite, so the first crash opens a new period whatever
  // the clock says.
  let periodStart = Number.NEGATIVE_INFINITY;
  let reloads = 0;
  let pendingReload: NodeJS.Timeout | undefined;
  const isGone = () => window.isDestroyed() || page.isDestroyed();

  page.on('navigation-started', ({ url }) => log.info(`[RendererLifecycle] did-start-navigation url=${url}`));
  page.on('load-failed', ({ code, description, url }) => {
    log.error(`[RendererLifecycle] did-fail-load code=${code} description=${description} url=${url}`);
  });
  page.on('unresponsive', ({ url }) => log.error(`[RendererLifecycle] unresponsive url=${url}`));
  page.on('responsive', ({ url }) => log.info(`[RendererLifecycle] responsive url=${url}`));
  page.on('destroyed', () => {
    // Without this a waiting timer would outlive the page it was meant for.
    clearTimeout(pendingReload);
    log.info('[RendererLifecycle] destroyed');
  });

  page.on('load-finished', ({ url }) => {
    log.info(`[RendererLifecycle] did-finish-load url=${url}`);
    if (reloads > 0) log.info('[RendererLifecycle] recovery completed');
    // Both values go back to their initial state, so the next crash gets the full number of
    // reloads.
    periodStart = Number.NEGATIVE_INFINITY;
    reloads = 0;
  });

  page.on('process-gone', ({ reason, exitCode, url }) => {
    log.error(`[RendererLifecycle] render-process-gone reason=${reason} exitCode=${exitCode} url=${url}`);
    if (isQuitting() || reason === 'clean-exit' || isGone()) return;
    // The period runs from its first crash and does not slide: crashes at 0, 300 and 600 ms share
    // one, and a crash at 30,001 ms opens the next.
    if (Date.now() - periodStart > CRASH_PERIOD_MS) {
      periodStart = Date.now();
      reloads = 0;
    }
    if (reloads === MAX_RELOADS) {
      log.error(`[RendererLifecycle] recovery skipped: reached ${MAX_RELOADS} attempts in ${CRASH_PERIOD_MS}ms`);
      return;
    }
    reloads += 1;
    // A newer crash replaces the waiting reload, so a burst leads to one reload, though each crash
    // in it raises the count.
    clearTimeout(pendingReload);
    pendingReload = setTimeout(reload, RELOAD_DELAY_MS, reloads, url);
  });

  async function reload(attempt: number, url: string): Promise<void> {
    // Quitting may have begun, or the window gone, during the delay.
    if (isQuitting() || isGone()) return;
    log.warn(`[RendererLifecycle] recovery reload attempt=${attempt} url=${url}`);
    // A timer ignores the returned promise, so a failed reload has to be caught here or it would
    // become an unhandled rejection.
    try {
      await page.reload();
    } catch (error) {
      log.error(`[RendererLifecycle] recovery reload failed: ${messageOf(error)}`);
    }
  }
}
