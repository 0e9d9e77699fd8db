import { postToHost } from '../../../../shell/host/local-post.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { SessionStore } from '../session-store.ts';

/** How much later than the host the page may get an event. */
const MAX_LAG_MS = 2000;

/** Tells the host whether the session runs, in case the host has missed an event. */
export class ActivityReport {
  private last: { running: boolean; at: number } | null = null;

  constructor(private readonly store: SessionStore) {}

  send(running: boolean): void {
    const { workspacePath, root, sessionId } = this.store;
    // The host keeps activity by workspace folder, also for a session that works in a worktree.
    const directory = workspacePath || root;
    if (!directory) return;
    this.last = { running, at: Date.now() };
    postToHost('app://activity/reconcile-session', { directory, sessionId, running }).catch((error) =>
      log.warn('[useSessionRuntime] activity reconciliation failed', { sessionID: sessionId, error: String(error) }),
    );
  }

  /** A report that crossed this status on its way has overwritten it in the host. */
  onServerStatus(running: boolean): void {
    if (this.last && this.last.running !== running && Date.now() - this.last.at < MAX_LAG_MS) this.send(running);
  }
}
