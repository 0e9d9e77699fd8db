import type { ActivityMessages, PendingPermission, PendingPermissionEntry } from '@velmor/shared/actions/activity';
import { firstText } from '../../core/base/json-texts.ts';
import type { HostEvent } from './event-dispatcher.ts';
import { EventReader } from './event-reader.ts';

type Change = ActivityMessages['workspacePendingPermissionChanged'];

/**
 * The open permission requests, in one queue for each root session and its sub-agents. The pages show only the first
 * request of a queue, so they get a message only when that one changes.
 */
export class PendingPermissionStore extends EventReader<{ change: [Change] }> {
  protected readonly tag = 'PendingPermissionStore';
  private readonly queues = new Map<string, PendingPermissionEntry[]>();

  snapshot(): PendingPermissionEntry[] {
    return structuredClone([...this.queues.values()].flat());
  }

  listByDirectory(directory: string): PendingPermissionEntry[] {
    return this.snapshot().filter((entry) => entry.directory === directory);
  }

  protected summary(): string {
    return `tracked=${this.snapshot().length}`;
  }

  /** Removes every request: the server that asked has ended, so no answer could reach it. */
  protected override forgetServer(): void {
    this.remove(() => true);
  }

  protected read(event: HostEvent): void {
    switch (event.type) {
      case 'permission.asked':
        this.add(event);
        break;
      case 'permission.replied':
        this.remove(({ permission }) => permission.id === event.requestID, { repliedRequestID: event.requestID });
        break;
      case 'session.idle':
      case 'session.error':
      case 'session.deleted':
        this.removeRequestsOf(event);
        break;
      case 'server.instance.disposed':
        this.remove(({ directory }) => directory === event.directory);
    }
  }

  private add({ sessionID, rootSessionID, requestID, directory, properties }: HostEvent): void {
    if (!sessionID || !requestID) return;
    if (!directory) {
      this.log.warn(
        `[PendingPermissionStore] permission.asked without directory (sessionID=${sessionID}, requestID=${requestID})`,
      );
      return;
    }
    const queue = this.queues.get(rootSessionID) ?? [];
    if (queue.some(({ permission }) => permission.id === requestID)) return;

    const permission: PendingPermission = { id: requestID, sessionID, metadata: properties };
    for (const field of ['tool', 'title', 'description'] as const) {
      permission[field] = firstText(properties[field]) || undefined;
    }
    const entry = { directory, sessionID, displaySessionID: rootSessionID, receivedAt: Date.now(), permission };
    this.queues.set(rootSessionID, [...queue, entry]);
    if (queue.length === 0) this.announce(entry);
  }

  /** When a root session ends, removes the requests of its sub-agents too; for a sub-agent, only its own. */
  private removeRequestsOf({ sessionID, rootSessionID }: HostEvent): void {
    const count = this.remove((entry) => entry.sessionID === sessionID || entry.displaySessionID === sessionID);
    if (count === 0) return;
    this.log.info(`[PendingPermissionStore] clear display=${rootSessionID} target=${sessionID} count=${count}`);
  }

  /** Returns the number of removed requests. */
  private remove(isOver: (entry: PendingPermissionEntry) => boolean, cause?: Pick<Change, 'repliedRequestID'>): number {
    let count = 0;
    for (const [root, queue] of this.queues) {
      const rest = queue.filter((entry) => !isOver(entry));
      count += queue.length - rest.length;
      if (rest.length > 0) this.queues.set(root, rest);
      else this.queues.delete(root);
      const [formerHead] = queue;
      if (formerHead && formerHead !== rest[0]) this.announce(formerHead, cause);
    }
    return count;
  }

  /** Sends the first request that is now in the queue of this entry. */
  private announce({ directory, displaySessionID }: PendingPermissionEntry, cause?: Partial<Change>): void {
    const permission = structuredClone(this.queues.get(displaySessionID)?.[0]?.permission ?? null);
    this.emit('change', { directory, sessionID: displaySessionID, permission, ...cause });
  }
}
