import type { FileDiff } from './file-diff.ts';
import type { AgentError, MessageInfo, MessagePart } from './message.ts';
import type { PermissionRequest, PermissionResponse } from './permission.ts';
import type { QuestionRequest } from './question.ts';
import type { AgentSession, RunOutcome } from './session.ts';
import type { Todo } from './todo.ts';

/** Every event about a session, with what it says in addition to `sessionID` and `directory`. */
export interface SessionEventProperties {
  'session.created': { info: AgentSession };
  'session.updated': { info: AgentSession };
  'session.deleted': { info: AgentSession };
  'session.status': { status: { type: 'busy' } } | { status: { type: 'idle' }; outcome: RunOutcome };
  /** The last event of every run. */
  'session.idle': { outcome: RunOutcome };
  /**
   * `nextAttempt` is the number of the attempt that the server will make after a pause; null when the turn has failed for
   * good. Until then the session stays busy.
   */
  'session.error': { error: AgentError; nextAttempt: number | null };
  /** Old messages were summarised for the model. */
  'session.compacted': Record<never, never>;
  'session.diff': { diff: FileDiff[] };
  'message.updated': { info: MessageInfo };
  'message.removed': { messageID: string };
  'message.part.updated': { part: MessagePart };
  'message.part.delta': { messageID: string; partID: string; field: 'text'; delta: string };
  'message.part.removed': { messageID: string; partID: string };
  'permission.asked': Omit<PermissionRequest, 'sessionID'> & { requestID: string };
  'permission.replied': { requestID: string; response: PermissionResponse };
  'question.asked': Omit<QuestionRequest, 'sessionID'>;
  'question.replied': { requestID: string };
  'question.rejected': { requestID: string };
  'todo.updated': { todos: Todo[] };
  'file.edited': { file: string };
  'file.watcher.updated': { file: string; event: 'add' | 'change' | 'unlink' };
}

export type SessionEventType = keyof SessionEventProperties;

/** An event about a session as it travels. `directory` is the workspace folder exactly as registered. */
export type SessionEvent = {
  [Type in SessionEventType]: {
    type: Type;
    properties: SessionEventProperties[Type] & { sessionID: string; directory: string };
  };
}[SessionEventType];

/** An event about the server or a whole folder. */
export type ServerEvent =
  | { type: 'server.connected'; properties: Record<never, never> }
  | { type: 'server.heartbeat'; properties: Record<never, never> }
  /** Everything that ran or waited in this folder has ended. */
  | { type: 'server.instance.disposed'; properties: { directory: string } };

export type AgentEvent = SessionEvent | ServerEvent;

/** One block of the stream with the events of all workspaces. */
export interface GlobalEventEnvelope {
  /** The session's own folder, which may be a worktree inside the workspace. Absent on the server's own events. */
  directory?: string;
  payload: AgentEvent;
}
