import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';
import type { ExecutionAgent, WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { MessagePart, RunTiming, SessionMessage, SessionStatus } from './message-model.ts';

/** What the views show of the selected session. A value keeps its identity until it changes. */
export interface RuntimeState {
  session: AgentSession | null;
  /** The session was selected because the user has just sent its first prompt. */
  startedHere: boolean;
  /** Sorted by creation time. A message and its parts keep their identity until they change. */
  messages: readonly SessionMessage[];
  status: SessionStatus;
  /** The assistant message that last received output in the current run. */
  streamingMessageId: string | null;
  runTiming: RunTiming;
  /** True from the first render of a newly selected session until its snapshot is there, and during every reload. */
  loading: boolean;
  /** The message of the last failed snapshot load. */
  error: string | null;
  compactedHint: string | null;
  todos: readonly Todo[];
  digitalEmployeeWorkItem: SessionWorkItem | null;
  /** False until the host has said whether the session belongs to a work item. */
  workItemRead: boolean;
  corruptedRecovery: CorruptedRecovery | null;
  /** A question tool in the conversation still waits for its answer. */
  questionWaiting: boolean;
}

export const IDLE: SessionStatus = { type: 'idle' };
export const BUSY: SessionStatus = { type: 'busy' };
export const NO_RUN: RunTiming = { active: false, durationMs: 0, messageIds: [] };

export const EMPTY_STATE: RuntimeState = {
  session: null,
  startedHere: false,
  messages: [],
  status: IDLE,
  streamingMessageId: null,
  runTiming: NO_RUN,
  loading: false,
  error: null,
  compactedHint: null,
  todos: [],
  digitalEmployeeWorkItem: null,
  workItemRead: false,
  corruptedRecovery: null,
  questionWaiting: false,
};

/** The fields of a digital employee's work item that the session area reads. */
export type SessionWorkItem = Pick<
  WorkItem,
  | 'id'
  | 'workspaceId'
  | 'sourceKey'
  | 'status'
  | 'isCurrentExecution'
  | 'deliveryMode'
  | 'branchName'
  | 'worktreePath'
  | 'mrId'
  | 'mrUrl'
  | 'mrStatus'
  | 'error'
> & { executionAgent: ExecutionAgent };

/** The offer to restart the engine after three empty runs, with the prompt to send again. */
export interface CorruptedRecovery {
  payload: Omit<PromptBody, 'messageID'>;
  workspaceId: string;
  sessionId: string;
}

export interface PendingRequests {
  permission: PendingPermission | null;
  question: PendingQuestion | null;
}

/** What the views can do. Every operation acts on the session that is selected when it is called. */
export interface RuntimeOperations {
  /** Rejects when the prompt was not accepted; the conversation is then as it was before. */
  sendPrompt(body: PromptBody): Promise<void>;
  /** For a prompt that is not ready yet: gives a `sendPrompt` for this session, also after the user has left it. */
  holdSession(): (body: PromptBody) => Promise<void>;
  injectOptimisticUserMessage(parts: readonly MessagePart[]): void;
  /** Call before selecting a session whose first prompt was just posted. If that prompt has failed, it is retried. */
  noteFirstPrompt(sessionId: string): void;
  /** Does nothing unless the status is running. Rejects when the stop request fails. */
  abort(): Promise<void>;
  replyPermission(requestId: string, response: PermissionResponse, metadata?: Record<string, unknown>): Promise<void>;
  replyQuestion(questionId: string, answers: string[][], sessionId: string): Promise<void>;
  rejectQuestion(questionId: string, sessionId: string): Promise<void>;
  clearError(): void;
  clearCompactedHint(): void;
  clearCorruptedRecovery(): void;
  /** Reloads the snapshot. Never rejects. */
  refresh(): Promise<void>;
  /** Never rejects. If the server refuses, the message is restored. */
  deleteMessage(messageId: string): Promise<void>;
}
