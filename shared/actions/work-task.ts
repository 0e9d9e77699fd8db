import type { Request } from './action.ts';
import type { PendingPermission, PendingQuestion } from './activity.ts';

/** "pending" is a task that waits: for its first run, or for the user's answer to a request. */
export type WorkTaskStatus = 'pending' | 'running' | 'completed' | 'failed' | 'cancelled' | 'paused';

export interface WorkTaskMessage {
  /** Unique within its task. */
  id: string;
  role: 'user' | 'assistant' | 'tool' | 'system';
  /** Markdown in an assistant's message. */
  content: string;
  thinkContent?: string;
  /** Milliseconds, like every time here. */
  timestamp: number;
  toolName?: string;
  /** Whether the tool call has failed. Missing while it runs. */
  isError?: boolean;
}

/** An agent session that was started from the task pages. */
export interface WorkTask {
  /** The session's id. */
  id: string;
  title: string;
  /** The user's first prompt. */
  prompt: string;
  status: WorkTaskStatus;
  /** Oldest first. A list of tasks comes without them. */
  messages: WorkTaskMessage[];
  createdAt: number;
  updatedAt: number;
  completedAt?: number;
  /** Why it failed. */
  error?: string;
  progress?: unknown;
}

/** How many of the agent's own steps are done. */
export interface WorkTaskProgress {
  completed: number;
  total: number;
}

export interface WorkTaskWorkspace {
  id: string;
  name: string;
  /** The folder that its tasks work in. */
  path: string;
  description?: string;
  /** The default workspace, which the program creates itself. It cannot be deleted. */
  isDefault: boolean;
}

type OfTask = { taskId: string };

/** What the task waits for. The session that asks may be a sub-agent's. */
export type WorkTaskPermission = PendingPermission & OfTask;
export type WorkTaskQuestion = PendingQuestion & OfTask;

/** One list of texts for each question, or a refusal to answer. */
export type WorkTaskAnswer = { answers: string[][] } | { rejected: true };

type WorkspaceText = { name: string; description?: string };

export interface WorkTaskActions {
  /** Without a workspace the task runs in the default one. */
  'work:startTask': Request<
    { prompt: string; workingDir?: string; workspaceId?: string },
    { taskId: string; task: WorkTask }
  >;
  'work:cancelTask': Request<OfTask>;
  'work:sendMessage': Request<OfTask & { message: string }>;
  /** The newest comes first. */
  'work:getTaskList': Request<{ page: number; pageSize: number; workspaceId?: string }, { tasks: WorkTask[] }>;
  'work:getTask': Request<OfTask, { task: WorkTask }>;
  /** Deletes the session too. */
  'work:deleteTask': Request<OfTask>;
  'work:respondPermission': Request<{ requestId: string; granted: boolean; remember: boolean }>;
  'work:respondQuestion': Request<{ requestId: string } & WorkTaskAnswer>;

  'work:createWorkspace': Request<WorkspaceText & { path: string }, WorkTaskWorkspace>;
  'work:getWorkspaces': Request<undefined, WorkTaskWorkspace[]>;
  'work:updateWorkspace': Request<{ id: string; updates: WorkspaceText }, WorkTaskWorkspace>;
  /** Takes the workspace off the list. Its folder stays. */
  'work:deleteWorkspace': Request<{ id: string }>;
}

export type WorkEvent =
  | { type: 'work:taskCreated'; task: WorkTask }
  | { type: 'work:taskUpdated'; taskId: string; updates: Partial<WorkTask> }
  | { type: 'work:taskCompleted'; taskId: string }
  | { type: 'work:taskFailed'; taskId: string; error: string }
  | { type: 'work:taskCancelled'; taskId: string }
  /** Here, in another window or in the work area. */
  | { type: 'work:taskDeleted'; taskId: string }
  | { type: 'work:messageAdded'; taskId: string; message: WorkTaskMessage }
  | { type: 'work:messagesAdded'; taskId: string; messages: WorkTaskMessage[] }
  | {
      type: 'work:messageUpdated';
      taskId: string;
      messageId: string;
      content: string;
      thinkContent?: string;
      isError?: boolean;
    }
  /** What the task on show waits for, or null. Of the others the pages learn only that they wait. */
  | { type: 'work:permissionRequested'; request: WorkTaskPermission | null }
  | { type: 'work:questionRequested'; question: WorkTaskQuestion | null }
  | { type: 'work:progressUpdated'; taskId: string; progress: WorkTaskProgress };

export interface WorkTaskMessages {
  workEvent: WorkEvent;
  /** A task's run has failed. */
  workError: { taskId: string; error: string };
}
