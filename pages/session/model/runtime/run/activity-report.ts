import { postToHost } from '../../../../shell/host/local-post.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { SessionStore } from '../session-store.ts';

/** Tells the host whether the session runs, in case the host has missed an event. */
export class ActivityReport {
  private last: boolean | null = null;

  constructor(private readonly store: SessionStore) {}

  send(running: boolean): void {
    const { workspacePath, root, sessionId } = this.store;
    // The host keeps activity by workspace folder, also for a session that works in a worktree.
    const directory = workspacePath || root;
    if (!directory) return;
    this.last = running;
    postToHost('app://activity/reconcile-session', { directory, sessionId, running }).catch((error) =>
      log.warn('[useSessionRuntime] activity reconciliation failed', { sessionID: sessionId, error: String(error) }),
    );
  }

  /** A report that is still on its way, however late, would overwrite this status in the host. */
  onServerStatus(running: boolean): void {
    if (this.last !== null && this.last !== running) this.send(running);
  }
}
