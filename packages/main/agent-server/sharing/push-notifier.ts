/*
 * Passes the end of a task to the registry unless an id is missing, remote access is off or the
 * session had a notice less than ten seconds ago.
 */
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { RegistryClient } from './registry-client.ts';

export interface PushNotifierNeeds {
  registry: Pick<RegistryClient, 'notifyEvent'>;
  isRemoteAccessEnabled(workspaceId: string): boolean;
  log: Logger;
}

interface CompletedTask {
  taskId: string;
  workspaceId: string;
  sessionId: string;
}

const MIN_INTERVAL_MS = 10_000;

/** Asks the cloud to notify the user's phones that a task has ended. */
export class PushNotifier {
  /** The time of each session's last notice. */
  private readonly notifiedAt = new Map<string, number>();

  constructor(private readonly needs: PushNotifierNeeds) {}

  /** Never rejects, and does not retry. */
  async onTaskComplete({ taskId, workspaceId, sessionId }: CompletedTask): Promise<void> {
    const { registry, isRemoteAccessEnabled, log } = this.needs;
    if (!workspaceId || !sessionId) {
      log.info('[PushNotifier] Skip: missing workspaceId or sessionId');
      return;
    }
    if (!isRemoteAccessEnabled(workspaceId)) {
      log.info(`[PushNotifier] Skip: remote access disabled for ${workspaceId}`);
      return;
    }
    const key = `${workspaceId}:${sessionId}:task_complete`;
    const now = Date.now();
    // Without an earlier notice the time counts from zero, so the difference is far above the
    // limit.
    const sinceLast = now - (this.notifiedAt.get(key) ?? 0);
    if (sinceLast < MIN_INTERVAL_MS) {
      log.info(`[PushNotifier] Throttled: ${key} (last ${sinceLast}ms ago)`);
      return;
    }
    // Entries this old no longer hold anything back, so dropping them only keeps the map small.
    for (const [old, time] of this.notifiedAt) if (now - time >= MIN_INTERVAL_MS) this.notifiedAt.delete(old);
    // Set before the request, so that a second call during the request is throttled. A failed
    // request therefore also blocks the session's notices for ten seconds.
    this.notifiedAt.set(key, now);
    try {
      const { pushed } = await registry.notifyEvent({ workspaceId, sessionId, payload: { taskId, completedAt: now } });
      log.info(`[PushNotifier] Notified ${key}: pushed=${pushed}`);
    } catch (error) {
      log.warn(`[PushNotifier] Notify failed for ${key}:`, messageOf(error));
    }
  }
}
