import type { AgentWorkspace } from '@velmor/shared/agent-server/workspace';

/**
 * A workspace in a server's list. Remote workspaces also have the optional fields, which the pages pass on unchanged.
 */
export interface ServerWorkspace extends Pick<AgentWorkspace, 'id' | 'name' | 'preset'> {
  displayName?: string | null;
  path?: string;
  directory?: string;
  workspaceType: 'local' | 'remote';
  remoteType?: string;
  baseUrl?: string;
  haldenToken?: string;
  haldenWorkspaceName?: string;
  permissionMode?: string;
  sandboxBackend?: string;
  sandboxRunId?: string;
  sandboxContainerName?: string;
}

export interface ServerStatus {
  version: string;
  uptimeMs: number;
  server: { host: string; port: number };
  readOnly: boolean;
  approval: { mode: string; timeoutMs: number };
  workspaceCount: number;
  tokenSource: { client: string; host: string };
}

export interface ServerCapabilities
  extends Record<'skills' | 'plugins' | 'mcp' | 'commands' | 'config', { read: boolean; write: boolean }> {
  sandbox?: { enabled: boolean; backend: string };
  session?: { deleteMessage?: boolean };
}

export interface AgentInfo {
  name: string;
  mode: 'primary' | 'subagent' | 'all';
  description?: string;
  native?: boolean;
  hidden?: boolean;
}

export interface SkillInfo {
  name: string;
  /** The absolute path of its SKILL.md. */
  path: string;
  scope: 'project' | 'global';
  description: string;
  displayName?: string;
  descriptionZh?: string;
  trigger?: string;
}

export interface CommandInfo {
  name: string;
  description?: string;
}

export interface McpServerInfo {
  name: string;
  source: 'config.project' | 'config.global';
  /** The entry as it is written in the configuration file. */
  config: { enabled?: boolean } & Record<string, unknown>;
  status?: string;
  /**
   * "needs_consent": the entry came with the folder, and the user has not connected it yet. "starting": a local server
   * has not answered yet.
   */
  statusCode?: string;
  statusError?: string;
}

export interface McpServerStatus {
  name: string;
  /** "connected" when its tools can be used. */
  status: { status: string };
}

export interface BatchFile {
  path: string;
  ok: boolean;
  content?: string;
  contentBase64?: string;
}
