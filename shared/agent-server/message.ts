/** An error in the form that pages classify by name, status and text. It has no `message` field on purpose. */
export interface AgentError {
  name: 'MessageAbortedError' | 'ProviderAuthError' | 'APIError' | 'ContextOverflowError' | 'UnknownError';
  data: {
    /** The provider's own message, if there is one. */
    message: string;
    statusCode?: number;
    responseBody?: string;
    metadata?: { url: string };
  };
}

export interface TokenUsage {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write: number };
}

interface MessageBase {
  id: string;
  sessionID: string;
  time: {
    /** Never goes backwards within a session: pages sort by it. */
    created: number;
    updated?: number;
    completed?: number;
  };
  agent: string;
}

export interface UserMessageInfo extends MessageBase {
  role: 'user';
}

export interface AssistantMessageInfo extends MessageBase {
  role: 'assistant';
  /** The user message that this one answers. */
  parentID: string;
  providerID: string;
  modelID: string;
  tokens: TokenUsage;
  /** US dollars, 0 when unknown. */
  cost: number;
  /** Pages keep a field that a later info lacks, so a settled error is sent as null. */
  error?: AgentError | null;
}

export type MessageInfo = UserMessageInfo | AssistantMessageInfo;

/**
 * Where a tool call stands. Views judge by the fields, not by `status`: an `error` means failed, an `output` means done.
 */
export type ToolState =
  | { status: 'pending'; input: Record<string, unknown>; title?: string; metadata?: ToolMetadata }
  | { status: 'running'; input: Record<string, unknown>; title?: string; metadata?: ToolMetadata }
  | { status: 'completed'; input: Record<string, unknown>; title?: string; metadata?: ToolMetadata; output: string }
  | { status: 'error'; input: Record<string, unknown>; title?: string; metadata?: ToolMetadata; error: string };

/** Extra facts about a tool call; the output of a command that still runs is its `output`. */
export type ToolMetadata = Record<string, unknown> & { output?: string };

interface PartBase {
  id: string;
  messageID: string;
  sessionID: string;
  /** Meant for the model only; views leave it out. */
  synthetic?: true;
}

export interface TextPart extends PartBase {
  type: 'text' | 'reasoning';
  text: string;
}

export interface FilePart extends PartBase {
  type: 'file';
  url: string;
  filename: string;
  mime: string;
}

/** A sub-agent that the user wants used. */
export interface AgentPart extends PartBase {
  type: 'agent';
  name: string;
}

export interface ToolPart extends PartBase {
  type: 'tool';
  tool: string;
  callID: string;
  state: ToolState;
}

export type MessagePart = TextPart | FilePart | AgentPart | ToolPart;
