import type { AgentEvent } from '../agent-server/event.ts';
import type { Question } from '../agent-server/question.ts';

/** The activity of the agent in one workspace folder. */
export interface ActivityRecord {
  directory: string;
  runningSessionIds: string[];
  /** Sessions that wait for a permission or for the answer to a question. */
  pendingApprovalSessionIds: string[];
  /** Sessions that have finished and that the user has not looked at since. */
  idleUnreadSessionIds: string[];
  /** Those of `idleUnreadSessionIds` whose run has failed. */
  failedSessionIds: string[];
  totalEvents: number;
  lastEventAt: number;
}

export type ActivityList = 'runningSessionIds' | 'pendingApprovalSessionIds' | 'idleUnreadSessionIds';

export interface ActivityDelta {
  directory: string;
  changed: ActivityList[];
  state: ActivityRecord;
}

export interface PendingQuestion {
  id: string;
  sessionID: string;
  questions: Question[];
  tool?: object;
}

export interface PendingQuestionEntry {
  /** "" while no event has named the session's folder. */
  directory: string;
  sessionID: string;
  receivedAt: number;
  question: PendingQuestion;
}

export interface PendingPermission {
  id: string;
  sessionID: string;
  tool?: string;
  title?: string;
  description?: string;
  /** All properties of the event that asked. */
  metadata: Record<string, unknown>;
}

export interface PendingPermissionEntry {
  directory: string;
  /** The session that asks, which may be a sub-agent's. */
  sessionID: string;
  /** Its root session, under which the user sees the request. */
  displaySessionID: string;
  receivedAt: number;
  permission: PendingPermission;
}

/** A page that is loading misses these; it catches up through "app://activity". */
export interface ActivityMessages {
  workspaceActivityChanged: { deltas: ActivityDelta[] };
  workspaceSessionsListChanged: { directory: string };
  workspacePendingQuestionChanged: { directory: string; sessionID: string; question: PendingQuestion | null };
  /** `sessionID` is the root session, `permission` the first request in its queue. */
  workspacePendingPermissionChanged: {
    directory: string;
    sessionID: string;
    permission: PendingPermission | null;
    repliedRequestID?: string;
  };
  /** Only for sessions that a page has subscribed to at "app://session-events". */
  sessionEvent: { sessionID: string; payload: AgentEvent };
  /** Events of these sessions may have been missed: nothing is replayed. */
  sessionEventsReconnected: { sessionIDs: string[] };
}
