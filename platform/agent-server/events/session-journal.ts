import type { SessionEventProperties } from '@velmor/shared/agent-server/event';
import type { AgentError } from '@velmor/shared/agent-server/message';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { AgentSession, ModelChoice, RunOutcome } from '@velmor/shared/agent-server/session';

/** The events that a run publishes itself. The others follow from the journal's own operations. */
export type PublishedEventType = Exclude<
  keyof SessionEventProperties,
  'session.created' | 'session.updated' | 'session.deleted' | 'session.status' | 'session.idle'
>;

export interface SessionDraft {
  workspace: { id: string; directory: string };
  /** The folder that the agent works in. */
  directory: string;
  title?: string;
  source?: string;
  model?: ModelChoice;
  permission?: PermissionRule[];
  /** The session whose run starts this one as a sub-agent. */
  parentID?: string;
}

/**
 * The one way in which a session changes: what happens is written to the store first and told to the listeners after,
 * so whoever hears of an event finds it in the store, and a killed process has lost nothing that anybody heard of.
 * Calls are synchronous; events go out in the order of the calls.
 */
export interface SessionJournal {
  createSession(draft: SessionDraft): AgentSession;

  /**
   * Stores the event and sends it, `sessionID` and `directory` added. "message.updated" and "message.part.updated"
   * write the whole record, whether new or known.
   *
   * "message.part.delta" adds to the text of a part that was published before. Deltas are joined to at most one per
   * part in 30 ms; whatever else happens in the session sends the waiting ones first. Put the first text of a part
   * into its "message.part.updated", which goes out at once.
   */
  publish<Type extends PublishedEventType>(
    sessionID: string,
    type: Type,
    properties: SessionEventProperties[Type],
  ): void;

  /** Everything published inside is stored together or not at all, and sent when it is stored. */
  together<Result>(work: () => Result): Result;

  /** Opens a run: the session is busy from here on. Must come before everything else that the run publishes. */
  beginRun(sessionID: string, choice: { agent: string; model?: ModelChoice }): void;

  /**
   * Closes a run: "session.updated", "session.status", "session.idle". Nothing of the run may come after it. Answer the
   * open requests, settle the open tool parts and publish "session.error" before.
   */
  endRun(sessionID: string, end: { outcome: RunOutcome; error?: AgentError }): void;

  /** A time for a new message of this session: now, but always later than that of its last message. */
  nextMessageTime(sessionID: string): number;
}
