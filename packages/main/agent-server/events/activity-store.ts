import type { ActivityDelta, ActivityList, ActivityRecord } from '@velmor/shared/actions/activity';
import { fieldsOf } from '@velmor/shared/is-record';
import type { HostEvent } from './event-dispatcher.ts';
import { EventReader } from './event-reader.ts';

type OfSession = { directory: string; sessionId: string };

interface ActivityEvents {
  change: [ActivityDelta[]];
  'sessions-list-changed': [{ directory: string }];
  'session-deleted': [OfSession];
  /** A run of the user's own session has ended, not one of a sub-agent. */
  'session-completed': [OfSession];
}

const RUNNING = 'runningSessionIds';
const WAITING = 'pendingApprovalSessionIds';
const UNREAD = 'idleUnreadSessionIds';

/** Tracks for every workspace folder which sessions run, wait for the user, or have ended unread. */
export class ActivityStore extends EventReader<ActivityEvents> {
  protected readonly tag = 'ActivityStore';
  private readonly folders = new Map<string, FolderActivity>();
  private scheduledFlush: NodeJS.Immediate | undefined;
  /** The sessions that have sent an event since `catchUp` asked the server; null while it does not. */
  private heardMeanwhile: Set<string> | null = null;

  snapshot(): ActivityRecord[] {
    return [...this.folders.values()].map((folder) => structuredClone(folder.record));
  }

  markSessionRead(directory: string, sessionId: string): void {
    const folder = this.folders.get(directory);
    if (folder?.set(UNREAD, sessionId, false)) this.touch(folder);
  }

  /** Sets whether a session runs, as a page reports it. This never sends a completion notice. */
  reconcileSessionStatus(directory: string, sessionId: string, running: boolean): void {
    const folder = this.folderOf(directory);
    if (folder.set(RUNNING, sessionId, running)) this.touch(folder);
  }

  /**
   * Corrects what a gap in the event stream has left wrong: a run that has ended would keep the program open, and one
   * that has begun would be lost when it closes.
   * @param readActive The server's active sessions, by folder.
   */
  async catchUp(readActive: () => Promise<ReadonlyMap<string, readonly string[]>>): Promise<void> {
    const heard = new Set<string>();
    this.heardMeanwhile = heard;
    const active = await readActive();
    // Another gap has followed, or the server has stopped.
    if (this.heardMeanwhile !== heard) return;
    this.heardMeanwhile = null;
    for (const [directory, sessionIds] of active) {
      const folder = this.folderOf(directory);
      const { [RUNNING]: running, [WAITING]: waiting } = folder.record;
      for (const sessionId of new Set([...running, ...waiting, ...sessionIds])) {
        // Its own events are newer than the answer.
        if (heard.has(sessionId)) continue;
        const isActive = sessionIds.includes(sessionId);
        if (folder.set(RUNNING, sessionId, isActive)) folder.set(UNREAD, sessionId, !isActive);
        if (!isActive) folder.set(WAITING, sessionId, false);
      }
      this.touch(folder);
    }
  }

  protected summary(): string {
    return `${this.folders.size} workspaces tracked`;
  }

  /** Reports that nothing runs or waits any more, because a killed server could not do so itself. */
  protected override forgetServer(): void {
    this.heardMeanwhile = null;
    for (const folder of this.folders.values()) folder.endAll();
    this.flush();
    this.folders.clear();
  }

  protected read(event: HostEvent): void {
    const { type, directory, sessionID } = event;
    if (!type || !directory) return;
    if (sessionID) this.heardMeanwhile?.add(sessionID);
    const folder = this.folderOf(directory);
    folder.record.totalEvents += 1;
    if (type === 'session.created') this.emit('sessions-list-changed', { directory });
    else if (type === 'server.instance.disposed') folder.endAll();
    else if (sessionID) this.applyToSession(folder, event);
    this.touch(folder);
  }

  private applyToSession(folder: FolderActivity, event: HostEvent): void {
    const { directory, sessionID: sessionId } = event;
    switch (event.type) {
      case 'session.deleted':
        folder.seenBusy.delete(sessionId);
        for (const list of [RUNNING, WAITING, UNREAD] as const) folder.set(list, sessionId, false);
        this.emit('sessions-list-changed', { directory });
        this.emit('session-deleted', { directory, sessionId });
        break;
      case 'session.status':
        this.applyStatus(folder, sessionId, event.properties.status);
        break;
      case 'session.idle':
        folder.set(RUNNING, sessionId, false);
        folder.set(UNREAD, sessionId, true);
        if (event.properties.outcome === 'failed') folder.record.failedSessionIds.push(sessionId);
        if (folder.seenBusy.delete(sessionId) && event.rootSessionID === sessionId) {
          this.emit('session-completed', { directory, sessionId });
        }
        break;
      case 'permission.asked':
      case 'question':
      case 'question.asked':
        folder.set(WAITING, sessionId, true);
        break;
      case 'permission.replied':
      case 'question.replied':
      case 'question.rejected':
        folder.set(WAITING, sessionId, false);
    }
  }

  private applyStatus(folder: FolderActivity, sessionId: string, status: unknown): void {
    const { type } = fieldsOf(status);
    if (type === 'busy') {
      folder.seenBusy.add(sessionId);
      folder.set(RUNNING, sessionId, true);
      folder.set(UNREAD, sessionId, false);
    } else if (type === 'idle') {
      folder.set(RUNNING, sessionId, false);
    } else {
      this.log.warn(`[ActivityStore] session.status with unknown statusType=${JSON.stringify(status)}`);
    }
  }

  private folderOf(directory: string): FolderActivity {
    const folder = this.folders.get(directory) ?? new FolderActivity(directory);
    this.folders.set(directory, folder);
    return folder;
  }

  /** Collects the changes of one turn of the event loop, and so of one read from the stream, into one event. */
  private touch(folder: FolderActivity): void {
    folder.record.lastEventAt = Date.now();
    if (folder.changed.size > 0) this.scheduledFlush ??= setImmediate(() => this.flush());
  }

  private flush(): void {
    clearImmediate(this.scheduledFlush);
    this.scheduledFlush = undefined;
    const deltas = [...this.folders.values()].flatMap((folder) => folder.takeDelta() ?? []);
    if (deltas.length > 0) this.emit('change', deltas);
  }
}

class FolderActivity {
  readonly record: ActivityRecord;
  readonly seenBusy = new Set<string>();
  readonly changed = new Set<ActivityList>();

  constructor(directory: string) {
    const lists = { [RUNNING]: [], [WAITING]: [], [UNREAD]: [], failedSessionIds: [] };
    this.record = { directory, ...lists, totalEvents: 0, lastEventAt: 0 };
  }

  /** Adds a session to a list or removes it. Returns whether the list has changed. */
  set(list: ActivityList, sessionId: string, member: boolean): boolean {
    const ids = this.record[list];
    if (ids.includes(sessionId) === member) return false;
    this.record[list] = member ? [...ids, sessionId] : ids.filter((id) => id !== sessionId);
    if (list === UNREAD) {
      this.record.failedSessionIds = this.record.failedSessionIds.filter((id) => id !== sessionId);
    }
    this.changed.add(list);
    return true;
  }

  endAll(): void {
    for (const list of [RUNNING, WAITING] as const) {
      for (const sessionId of this.record[list]) this.set(list, sessionId, false);
    }
  }

  takeDelta(): ActivityDelta | null {
    if (this.changed.size === 0) return null;
    const changed = [...this.changed];
    this.changed.clear();
    return { directory: this.record.directory, changed, state: structuredClone(this.record) };
  }
}
