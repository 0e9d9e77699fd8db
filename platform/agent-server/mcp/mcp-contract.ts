import type { McpEntry, WorkFolder } from '../configuration/configuration-contract.ts';

type McpStatus = 'connected' | 'disabled' | 'disconnected' | 'failed' | 'needs_auth' | 'needs_client_registration';

export interface McpServerState extends McpEntry {
  status: McpStatus;
  /** For a text of this server's own, which the pages translate. */
  statusCode?: 'needs_consent' | 'starting';
  /** For a server that is starting: what it has printed last. */
  statusError?: string;
}

/** A tool of a connected server as a model is offered it. */
export interface McpTool {
  /** The name under which the model and the permission rules know it. */
  id: string;
  server: string;
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** The tool only reads or shows something. Never true of a server that is no part of this program. */
  isReadOnly: boolean;
}

export interface McpResult {
  /** The text entries unchanged, and every other entry except images as text. */
  text: string;
  isError: boolean;
  images: { mime: string; base64: string }[];
}

/**
 * Who has made a call. The server is told, so that it knows what the agent can have seen: a model has decided on all calls of
 * a message before it got the result of any.
 */
export interface McpCaller {
  sessionID: string;
  messageID: string;
  seesImages: boolean;
}

/** The MCP servers of all folders: one connection per folder in use and entry, started when first needed. */
export interface McpServers {
  /**
   * Keeps the servers of a folder until the returned function is called, however long they are not used. They may hold
   * what the run needs, such as an open page, while it waits for an answer of the user.
   */
  keepForRun(folder: WorkFolder): () => void;

  /**
   * Connects what may be connected on its own and lists its tools. A server that fails is left out.
   * @param isPatient Whether to wait up to a minute longer for a server that starts slowly, and not leave it out soon.
   */
  tools(folder: WorkFolder, signal: AbortSignal, isPatient?: boolean): Promise<McpTool[]>;

  /**
   * Rejects with the server's own message when the call fails, and with the signal's reason when it is aborted.
   */
  call(
    folder: WorkFolder,
    tool: McpTool,
    input: Record<string, unknown>,
    signal: AbortSignal,
    caller?: McpCaller,
  ): Promise<McpResult>;

  /**
   * How every configured entry stands in this folder. Asking counts as use: the pages offer only connected servers, so
   * what may be connected on its own is, as far as that goes quickly.
   * @throws ConfigurationInvalid
   */
  states(folder: WorkFolder): Promise<McpServerState[]>;

  /** Connects anew what changed and may connect on its own, and resolves when each first attempt has settled. */
  sync(folder: WorkFolder): Promise<void>;

  /**
   * Connects on the user's word, which from then on also covers exactly this entry of this workspace. A slow start goes
   * on after the answer, and the next call waits for it again.
   * @param shown The entry's configuration as the user saw it.
   * @throws Refusal `mcp_not_found`, `mcp_disabled`, `mcp_changed`
   */
  connect(folder: WorkFolder, name: string, shown?: Record<string, unknown>): Promise<boolean>;

  disconnect(folder: WorkFolder, name: string): Promise<void>;

  /** Whether at least one tool is listed, waiting up to 30 seconds. @throws Refusal `mcp_tools_not_ready` */
  waitForTools(folder: WorkFolder, name: string): Promise<boolean>;

  /** The tool ids of one server, none while it is not connected. */
  toolIds(folder: WorkFolder, name: string): Promise<string[]>;

  /** Ends the servers of a workspace and its worktrees. */
  closeWorkspace(workspace: string): Promise<void>;

  /** Ends every server with its descendants, all at once. */
  stop(): Promise<void>;
}
