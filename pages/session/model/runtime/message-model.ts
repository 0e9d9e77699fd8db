/*
 * A session's messages as the pages hold them: the agent server's records, plus the fields that begin with an
 * underscore, which only the pages set. No record is ever changed in place, so views can compare by identity.
 */
import type { TokenUsage } from '@velmor/shared/agent-server/message';
import type { Todo } from '@velmor/shared/agent-server/todo';

export interface SessionMessage {
  readonly info: MessageInfo;
  /** In the order in which the parts were added. */
  readonly parts: readonly MessagePart[];
}

export interface MessageInfo {
  id: string;
  sessionID: string;
  role: 'user' | 'assistant' | 'system';
  /** On an assistant message: the user message that it answers. */
  parentID?: string;
  time?: { created?: number; updated?: number; completed?: number };
  agent?: string;
  error?: SessionError | string | null;
  tokens?: TokenUsage;
  cost?: number;
  providerID?: string;
  modelID?: string;
  /** A user message that is shown before the agent server has echoed it. */
  _optimistic?: true;
}

export interface SessionError {
  name?: string;
  message?: string;
  data?: { message?: string; responseBody?: string; statusCode?: number | string; metadata?: { url?: string } };
}

interface PartBase {
  id: string;
  messageID: string;
  sessionID: string;
  synthetic?: boolean;
  ignored?: boolean;
  _optimistic?: true;
}

export interface TextPart extends PartBase {
  type: 'text';
  text: string;
  /** The part is an error card or a stop card. */
  _error?: 'error' | 'aborted';
  _errorCode?: string;
  _errorConcernsKey?: boolean;
  _errorDescription?: string;
}

export interface ReasoningPart extends PartBase {
  type: 'reasoning';
  text: string;
}

export interface FilePart extends PartBase {
  type: 'file';
  url?: string;
  filename?: string;
  mime?: string;
  source?: { path?: string; uri?: string };
}

interface AgentPart extends PartBase {
  type: 'agent';
  name: string;
}

export interface ToolPart extends PartBase {
  type: 'tool';
  tool: string;
  callID?: string;
  state?: ToolState;
}

/** Views check the fields and not `status`: with an `error` the call has failed, with an `output` it is complete. */
export interface ToolState {
  status?: 'pending' | 'running' | 'completed' | 'error' | 'input-streaming' | 'input-available';
  input?: unknown;
  output?: unknown;
  error?: unknown;
  title?: string;
  metadata?: Record<string, unknown>;
}

export interface VisualWidgetPart extends PartBase {
  type: 'visual_widget';
  title?: string;
  content?: string;
  status?: string;
  error?: string;
}

interface StepPart extends PartBase {
  type: 'step-start' | 'step-finish';
}

/** The files that a turn changed. The pages make this part, at most one for each assistant message. */
export interface SessionDiffPart extends PartBase {
  type: 'session-diff';
  synthetic: true;
  diffs: SessionDiffEntry[];
  receivedAt: number;
}

export type MessagePart =
  TextPart | ReasoningPart | FilePart | AgentPart | ToolPart | VisualWidgetPart | StepPart | SessionDiffPart;

export interface SessionDiffEntry {
  /** Relative to the workspace root. */
  path: string;
  patch?: string;
  deleted: boolean;
  additions: number;
  deletions: number;
  /** `before` and `after` are empty when the entry is `truncated`. */
  before: string;
  after: string;
  truncated: boolean;
}

export type SessionStatus =
  | { type: 'idle' | 'busy' | 'preparing' | 'aborting' }
  /** `next` is the time of the next attempt, in milliseconds since the epoch. */
  | { type: 'retry'; attempt: number; message: string; next: number };

/** The current or last run of a session. */
export interface RunTiming {
  active: boolean;
  durationMs: number;
  /** The assistant messages that produced output during the run. */
  messageIds: readonly string[];
}

export function isRunningStatus({ type }: { type: string }): boolean {
  return type === 'busy' || type === 'preparing' || type === 'retry';
}

export function isOpenTodo({ status }: Todo): boolean {
  return status === 'pending' || status === 'in_progress';
}

export function toolPartState({ state }: ToolPart): 'running' | 'error' | 'done' {
  if (state?.error) return 'error';
  return state?.output === undefined || state.output === null ? 'running' : 'done';
}

/** Whether the tool ran a command that ended with an error code or was killed. Its call is "done" all the same. */
export function hasFailedCommand({ state }: ToolPart): boolean {
  const exit = state?.metadata?.exit;
  return exit !== undefined && exit !== 0;
}
