import type { MessageInfo, MessagePart } from './message.ts';
import type { PermissionRule } from './permission.ts';
import type { Todo } from './todo.ts';

/** A model by its provider's name and its key in that provider's list. */
export interface ModelChoice {
  providerID: string;
  modelID: string;
}

export interface SessionActivity {
  type: 'idle' | 'busy';
}

/** How the last run of a session ended. */
export type RunOutcome = 'completed' | 'failed' | 'interrupted';

/** One conversation with the agent. */
export interface AgentSession {
  id: string;
  /** "" while the session has none. */
  title: string;
  /** The folder that the agent works in: the workspace folder or one inside it. */
  directory: string;
  /** The session that this one was started by (sub-agent) or copied from (fork). */
  parentID?: string;
  /** The user copied the session from another one. Set even when that is gone, or when an event leaves it out. */
  isFork?: true;
  /** Who made the session when it was not the user: "cron", "digital-employee", "agent-team". */
  source?: string;
  /** The user has gone on with the session of a scheduled run. Only search results say so. */
  continued?: true;
  /** The agent of the last prompt; in a fork, until its first one, that of the original. */
  agent?: string;
  model?: ModelChoice;
  permission: PermissionRule[];
  time: {
    created: number;
    /** Moves with every message. */
    updated: number;
    /** End of the last run. */
    completed?: number;
  };
  /** Absent before the first prompt, because "idle" would mean that the work is done. */
  status?: SessionActivity;
  outcome?: RunOutcome;
  /** Why the last run failed or was interrupted. */
  error?: string;
}

export interface SessionMessage {
  info: MessageInfo;
  parts: MessagePart[];
}

/** The data that a page needs to show a session. */
export interface SessionSnapshot {
  session: AgentSession;
  /** `nextAttempt` as in "session.error", while the turn waits for that attempt. */
  status: SessionActivity & { nextAttempt?: number };
  /** The last messages, oldest first. */
  messages: SessionMessage[];
  todos: Todo[];
}
