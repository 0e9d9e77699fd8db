import type { HubMcpItem, OstrelResult } from '../hub.ts';
import type { PlainRequest, Request } from './action.ts';

/** An entry of the `mcp` map in a file. Users edit these files, so no field has a reliable type. */
export type StoredMcpEntry = Record<string, unknown>;

export type McpSource = 'global' | 'workspace';

/** "none": switched off or without OAuth. "unknown": nothing says yet whether the server wants an authorisation. */
export type McpOAuthState = 'none' | 'authorized' | 'expired' | 'needs-auth' | 'unknown';

export interface McpServerListing {
  name: string;
  config: StoredMcpEntry;
  source: 'global';
  /** True for the Feishu CLI entry. */
  cli: boolean;
  authorization: McpOAuthState;
}

/** An entry that a repair took out of its configuration file. */
export interface PendingMcpItem {
  name: string;
  config: StoredMcpEntry;
  error: string;
  removedAt: string;
  source: McpSource;
}

export interface McpToolInfo {
  name: string;
  title?: string;
  description?: string;
  inputSchema?: unknown;
  outputSchema?: unknown;
  annotations?: object;
}

export interface McpInspection {
  name: string;
  serverInfo?: { name: string; version: string };
  tools: McpToolInfo[];
  toolCount: number;
  /** ISO 8601. */
  checkedAt: string;
}

/** One entry, seen from a workspace. Without the scope "workspace" it is the global entry of that name. */
export interface McpInputTarget {
  name: string;
  workspacePath: string;
  scope?: McpSource;
}

/** A credential that an entry refers to. Its value never leaves the host. */
export interface McpInputField {
  /** The variable as the entry names it now. */
  key: string;
  /** The variable's name before the host managed it. */
  label: string;
  configured: boolean;
  managed: boolean;
}

export interface FeishuAppCredentials {
  appId: string;
  appSecret: string;
}

export interface FeishuCliState {
  phase:
    | 'checking'
    | 'installing'
    | 'needs-credentials'
    | 'authorizing'
    | 'verifying'
    | 'connected'
    | 'failed'
    | 'cancelled';
  message: string;
  authorizationUrl?: string;
  /** In a connection that did not succeed: the application that the user may want to correct. */
  appId?: string;
  toolCount?: number;
}

export interface McpConfigNames {
  workspace: string[];
  global: string[];
}

/** A server of the chat mode's MCP market. */
export interface ClassicMcpItem {
  id: string;
  mcpId?: string;
  name: string;
  logoUrl?: string;
  description?: string;
  author?: string;
  disabled?: boolean;
}

type Named = { name: string };
type Entry = Named & { config: StoredMcpEntry };
type OfWorkspace = { workspacePath: string };

export interface McpActions extends ClassicMcpActions {
  'mcp:listGlobal': Request<undefined, McpServerListing[]>;
  /** Replaces an entry of the same name. */
  'mcp:installGlobal': Request<Entry>;
  'mcp:installWorkspace': Request<OfWorkspace & Entry>;
  /** `loginLeft` is the reason why the login of the Feishu CLI could not be ended. */
  'mcp:removeGlobal': Request<Named, { loginLeft: string } | null>;
  'mcp:removeWorkspace': Request<OfWorkspace & Named, { removed: boolean }>;
  'mcp:listConfigNames': Request<OfWorkspace, McpConfigNames>;
  'mcp:inspectGlobal': Request<Named, McpInspection>;
  'mcp:callGlobalTool': Request<Named & { tool: string; arguments?: unknown }, unknown>;

  // Without a scope or source, these actions use both files.
  'mcp:listPending': Request<OfWorkspace & { scope?: McpSource }, PendingMcpItem[]>;
  'mcp:removePending': Request<OfWorkspace & Named & { source?: McpSource }>;
  'mcp:restorePending': Request<OfWorkspace & Entry & { source?: McpSource }>;

  'mcp:listMarket': PlainRequest<{ cursor?: string }, OstrelResult<HubMcpItem[]>>;
  /** The answer says which dialog has to follow. */
  'mcp:installMarket': Request<{ slug: string; version: string }, { oauth: boolean; cli: boolean }>;
  fetchMcpMarketplace: Request<undefined, unknown[]>;

  'mcp:listInputs': Request<McpInputTarget, McpInputField[]>;
  /** An empty value keeps the stored one. */
  'mcp:saveInputs': Request<McpInputTarget & { values: Record<string, string> }, { restartRequired: true }>;
  'mcp:clearInputs': Request<McpInputTarget, { restartRequired: true }>;
  /** Restarts the agent server, so it is refused while a session works. */
  'mcp:applyInputs': Request<McpInputTarget>;

  /** Answers when the connection has ended, also a failed or cancelled one with its state. */
  'mcp:connectCli': Request<Named & { credentials?: FeishuAppCredentials }, FeishuCliState>;
  'mcp:cliState': Request<undefined, FeishuCliState>;
  'mcp:cancelCli': Request;
  'mcp:disconnectCli': Request<Named, { revoked: true; restartRequired?: true }>;
}

/** The actions of the chat mode's MCP market. This host implements none of them, so its lists stay empty. */
interface ClassicMcpActions {
  getMyMcpList: Request<undefined, ClassicMcpItem[]>;
  installMcp: Request<ClassicMcpItem>;
  removeMcp: Request<ClassicMcpItem>;
  getMcpSetting: Request<undefined, object>;
  updateAllMcp: Request<{ status: boolean }>;
  updateMcp: Request<{ mcpId: string; status: boolean }>;
}
