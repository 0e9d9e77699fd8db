import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { AgentSession, SessionMessage } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';

/** The functions of the store for a run. It changes sessions through the journal, except for these few. */
export interface SessionRecords {
  session(sessionID: string): AgentSession | undefined;

  /** The workspace that the session belongs to: its folder as registered. */
  workspaceOf(sessionID: string): { id: string; directory: string } | undefined;

  /** Oldest first: all of them, the last `limit`, or those on one side of a message. */
  messages(sessionID: string, range?: MessageRange): SessionMessage[];

  message(sessionID: string, messageID: string): SessionMessage | undefined;

  lastUserMessageID(sessionID: string): string | undefined;

  /** The agent's own list. The list for the pages has no open todos when the session is idle. */
  todos(sessionID: string): Todo[];

  /** Keeps how a published user message wants to be answered, for a later retry. */
  recordPrompt(sessionID: string, messageID: string, wishes: PromptWishes): void;

  promptWishes(sessionID: string, messageID: string): PromptWishes | undefined;

  /**
   * Notes what a file tool did, for the diff of the turn. `before` null means a new file, `after` null a deleted one.
   * What a sub-agent changes belongs to its parent's turn as well: note it there too.
   */
  recordFileChange(sessionID: string, change: FileChange): void;

  modelData(sessionID: string, messageID: string): ModelData | undefined;

  setModelData(sessionID: string, messageID: string, data: ModelData): void;

  /** The summary that replaces the older messages in a request to the model. */
  summary(sessionID: string): ContextSummary | undefined;

  setSummary(sessionID: string, summary: ContextSummary): void;
}

export interface MessageRange {
  limit?: number;
  /** The id of the message after which to begin. */
  after?: string;
  /** The id of the message before which to end. */
  before?: string;
}

export interface PromptWishes extends Pick<PromptBody, 'model' | 'agent' | 'system' | 'tools'> {
  /** Whether the prompt came with the host token. */
  trusted: boolean;
}

export interface FileChange {
  /** The user message whose turn this is. */
  userMessageID: string;
  /** Absolute path. */
  file: string;
  before: string | null;
  after: string | null;
}

export interface ContextSummary {
  /** The last message that the summary covers. */
  lastMessageID: string;
  text: string;
  /** Answers of the user, skills and sub-agent reports from the covered messages, verbatim and oldest first. */
  keptResults?: string[];
}

export type Image = { mime: string; base64: string } | { url: string };

/** What later requests need of a message beyond its parts. The pages never get it. */
export interface ModelData {
  /** A user message as it was first sent: its attachments and its command may have changed on disk since. */
  content?: { text: string; images: readonly Image[]; forImageModel: boolean };
  /** Signatures and the like that the provider wants back. Present once the answer has arrived completely. */
  echoes?: readonly unknown[];
  /** The images that each call returned, in the order of the calls. */
  images?: readonly (readonly Image[])[];
  /** The calls whose images were dropped, by index. */
  imagesRemoved?: number[];
  outputsRemoved?: true;
  /** The stream failed before the answer was complete. */
  broken?: true;
}
