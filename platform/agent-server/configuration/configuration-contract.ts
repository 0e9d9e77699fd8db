import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { ModelChoice } from '@velmor/shared/agent-server/session';

/** A folder with agent work in it: the workspace, and the place inside it where the run stands. */
export interface WorkFolder {
  /** The workspace folder as registered. */
  workspace: string;
  /** The workspace folder itself or a folder inside it, a worktree for example. */
  run: string;
}

/** Returns the current configuration of a folder. Every call reads the files that have changed. */
export interface ConfigurationSource {
  /** @throws ConfigurationInvalid */
  load(folder: WorkFolder): Promise<Configuration>;

  /** The skills of the workspace, and the global ones too when asked for. Needs no valid configuration. */
  skills(workspace: string | undefined, includeGlobal: boolean): Promise<Skill[]>;

  commands(workspace: string): Promise<{ name: string; description: string }[]>;

  /** Reads all files anew at the next call, whatever their times say. */
  forget(): void;

  /** The text of a configuration file as it stands, "" when there is none. */
  readFile(scope: 'project' | 'global', workspace: string): Promise<string>;

  /** Writes the text unchanged. @throws Refusal `invalid_request` when it is not JSON with comments */
  writeFile(scope: 'project' | 'global', workspace: string, content: string): Promise<void>;

  /** Writes one MCP entry into the workspace's file and keeps everything else. */
  writeMcpEntry(workspace: string, name: string, entry: Record<string, unknown>): Promise<void>;

  /** Switches on `setup_office`, for the one known plugin folder. @throws Refusal `invalid_request` for any other */
  addPlugin(spec: string): Promise<void>;
}

export interface Configuration {
  /** Sorted by name, without disabled agents but with hidden ones. */
  agents: ReadonlyMap<string, AgentDefinition>;
  /** The agent of a prompt that names none; always one of `agents`. */
  defaultAgent: string;
  model?: ModelChoice;
  /** By id, from the global file alone. */
  providers: ReadonlyMap<string, ProviderDefinition>;
  /** Texts for the system prompt, in their order. */
  instructions: readonly { path: string; text: string }[];
  /** The rules of the configuration files; an agent's and a session's come after them. */
  permissions: readonly ConfiguredRule[];
  skills: readonly Skill[];
  commands: readonly Command[];
  mcp: readonly McpEntry[];
  /** The global entries in whose place `mcp` has one of the workspace. */
  replacedMcp: readonly McpEntry[];
  /** Variables that hold provider keys; no program that the agent starts may see them. */
  providerKeyNames: readonly string[];
  /** The variables with the credentials that the user has typed for MCP servers of the global file. */
  globalMcpInputs: readonly string[];
  /** Whether the office plugin was switched on. This holds for all workspaces and is stored. */
  officePlugin: boolean;
}

/**
 * A permission rule with its origin's weight. One that came with a folder or a downloaded package `onlyTightens`: where
 * it matches, the stricter of its action and the one that the user's own rules have given so far holds.
 */
export interface ConfiguredRule extends PermissionRule {
  onlyTightens?: true;
}

export interface AgentDefinition {
  name: string;
  description: string;
  mode: 'primary' | 'subagent' | 'all';
  /** Built in, not from a file. */
  native: boolean;
  /** Files of the folder, which a stranger may have written, describe it or give its prompt. */
  ofFolder?: true;
  hidden: boolean;
  /** The agent's system prompt. */
  prompt: string;
  model?: ModelChoice;
  temperature?: number;
  permissions: readonly ConfiguredRule[];
  /** Tool names; false takes a tool away. */
  tools?: Readonly<Record<string, boolean>>;
}

export interface ProviderDefinition {
  id: string;
  protocol: 'openai' | 'anthropic';
  baseURL: string;
  /** Resolved from the environment; absent when it names a variable that is not set. */
  apiKey?: string;
  /** The entry names no key at all, as for a model on this machine: it is called without one. */
  keyless?: true;
  /** Bounds the wait for the first byte. */
  timeoutMs: number;
  /** Bounds the silence between two chunks. */
  chunkTimeoutMs: number;
  models: ReadonlyMap<string, ModelDefinition>;
}

export interface ModelDefinition {
  /** The model's id in prompts. */
  key: string;
  /** The model's id at the provider. */
  id: string;
  headers: Readonly<Record<string, string>>;
  /** Holds "image" when the model sees pictures. */
  inputs: readonly string[];
  limit: { context: number; output: number };
}

export interface Skill {
  name: string;
  /** Absolute path of SKILL.md. */
  path: string;
  scope: 'project' | 'global';
  description: string;
  displayName?: string;
  descriptionZh?: string;
  trigger?: string;
}

export interface Command {
  name: string;
  description: string;
  /** The text that replaces "/name" for the model. */
  body: string;
}

export interface McpEntry {
  name: string;
  source: 'config.project' | 'config.global';
  /** Exactly as written, variables unresolved: callers compare it with what they wrote. */
  config: Record<string, unknown>;
}
