/*
 * Keeps one activity record per folder and derives the sessions' lights from them. A snapshot
 * fills in folders that are still unknown, deltas replace whole records, and marking a session as
 * read edits a record locally before telling the host. All three paths write through `put`, which
 * recomputes the lights and the activity flag together with the records, so the three cannot
 * disagree.
 */
import type { ActivityDelta, ActivityRecord } from '@velmor/shared/actions/activity';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { rendererLogger } from '../../shell/host/page-logger.ts';

/** The state that a session's status light shows. An idle session has none. */
export type SessionLight = 'running' | 'unread' | 'failed';

type Activities = ReadonlyMap<string, ActivityRecord>;

export interface ActivityState {
  /** By folder, with the path as the host reports it. */
  activities: Activities;
  /**
   * Also true when sessions merely wait for approval, which gives them no entry in
   * `sessionStatusById`.
   */
  hasAnyActivity: boolean;
  sessionStatusById: ReadonlyMap<string, SessionLight>;
  markRead(directory: string, sessionId: string): Promise<void>;
  /**
   * A failed request is logged and not thrown, so callers need no error handling; the records stay
   * as they were.
   */
  loadSnapshot(signal: AbortSignal): Promise<void>;
  applyDeltas(deltas: ActivityDelta[]): void;
}

export type ActivityStore = StoreApi<ActivityState>;

/** The page's copy of the host's records about running, waiting and unread sessions. */
export function createActivityStore(): ActivityStore {
  return createStore<ActivityState>((set, get) => {
    // Merges by folder: an entry replaces that folder's record as a whole, and the last one wins
    // if a folder occurs twice.
    const put = (entries: Iterable<readonly [string, ActivityRecord]>) => {
      // A new map is built each time, so subscribers that compare by identity notice the change.
      const next = derive(new Map([...get().activities, ...entries]));
      logLights(next.sessionStatusById);
      set(next);
    };

    return {
      ...derive(new Map()),

      async loadSnapshot(signal) {
        try {
          const response = await fetch('app://activity/snapshot');
          if (!response.ok) return;
          const { activities = [] }: { activities?: ActivityRecord[] } = await response.json();
          // Checked after the last await, so a load cancelled while the body was being read
          // changes nothing.
          if (signal.aborted) return;
          // A change contains the whole record, so one that arrived before the snapshot is never older than it.
          const unknown = activities.filter(({ directory }) => !get().activities.has(directory));
          // Nothing is awaited between the filter and this write, so no delta can slip in between
          // and be overwritten.
          put(unknown.map((record) => [record.directory, record]));
          rendererLogger.info('[Activity] initial snapshot loaded', { count: activities.length });
        } catch (error) {
          rendererLogger.warn('[Activity] snapshot fetch failed:', error);
        }
      },

      applyDeltas(deltas) {
        if (deltas.length === 0) return;
        rendererLogger.info('[Activity] delta received', { count: deltas.length, dirs: deltas.map(summaryOf) });
        put(deltas.map(({ directory, state }) => [directory, state]));
      },

      async markRead(directory, sessionId) {
        const record = get().activities.get(directory);
        // For an unknown folder or a session that is not unread the state stays untouched, but the
        // host is still told.
        if (record?.idleUnreadSessionIds.includes(sessionId)) {
          const idleUnreadSessionIds = record.idleUnreadSessionIds.filter((id) => id !== sessionId);
          // The record is copied, not changed in place, because earlier states still refer to it.
          put([[directory, { ...record, idleUnreadSessionIds }]]);
        }
        try {
          await fetch('app://activity/mark-read', {
            method: 'POST',
            headers: { 'Content-Type': 'application/json' },
            body: JSON.stringify({ directory, sessionId }),
          });
        } catch (error) {
          // The local change is not rolled back, so the light stays off until a later record for
          // the folder says otherwise.
          rendererLogger.warn('[Activity] mark-read failed:', error);
        }
      },
    };
  });
}

function derive(activities: Activities) {
  const sessionStatusById = new Map<string, SessionLight>();
  let anyWaiting = false;
  for (const record of activities.values()) {
    for (const id of record.runningSessionIds) sessionStatusById.set(id, 'running');
    // Runs after the loop for running sessions, so an id in both lists ends as unread or failed. A
    // failed id gets a light just while it is unread too: with unread `a`, `b` and failed `b`,
    // `c`, the result is `a` unread, `b` failed and nothing for `c`.
    for (const id of record.idleUnreadSessionIds) {
      sessionStatusById.set(id, record.failedSessionIds.includes(id) ? 'failed' : 'unread');
    }
    anyWaiting ||= record.pendingApprovalSessionIds.length > 0;
  }
  return { activities, sessionStatusById, hasAnyActivity: anyWaiting || sessionStatusById.size > 0 };
}

function logLights(lights: ReadonlyMap<string, SessionLight>): void {
  if (lights.size === 0) return;
  const idsWith = (light: SessionLight) => [...lights.keys()].filter((id) => lights.get(id) === light);
  // Failed sessions are logged among the unread ones, so the log does not tell the two apart.
  const unread = [...idsWith('unread'), ...idsWith('failed')];
  rendererLogger.info('[Activity] traffic lights', { running: idsWith('running'), unread });
}

/**
 * Reduces a delta to counts and the last part of its path for the log: `/work/app` becomes `app`.
 */
function summaryOf({ directory, changed, state }: ActivityDelta) {
  return {
    dir: directory.split('/').at(-1),
    changed,
    running: state.runningSessionIds.length,
    unread: state.idleUnreadSessionIds.length,
  };
}
