import type {
  AgentDefinition,
  Configuration,
  ConfigurationSource,
  WorkFolder,
} from '../configuration/configuration-contract.ts';
import type { AgentFolders, Variables } from '../environment/server-environment.ts';
import type { SessionJournal } from '../events/session-journal.ts';
import type { ServerLog } from '../log/server-log.ts';
import type { McpServers } from '../mcp/mcp-contract.ts';
import type { ChildProcesses } from '../processes/child-processes.ts';
import type { PromptWishes, SessionRecords } from '../store/session-records.ts';
import type { WorkspaceRegistry } from '../workspaces/workspace-registry.ts';
import type { PermissionPolicy } from './permissions/permission-policy.ts';
import type { UserRequests } from './permissions/user-requests.ts';
import type { ModelEndpoint } from './providers/model-protocol.ts';
import type { SeenFiles } from './tools/files/seen-files.ts';

/** The modules of the server that runs use. */
export interface RunNeeds {
  folders: AgentFolders;
  variables: Variables;
  log: ServerLog;
  children: ChildProcesses;
  configuration: ConfigurationSource;
  store: SessionRecords;
  journal: SessionJournal;
  mcp: McpServers;
  workspaces: Pick<WorkspaceRegistry, 'requireFolder'>;
}

/** A user message and all that is done to answer it. */
interface Turn {
  sessionID: string;
  userMessageID: string;
}

/** The agent, the folder and the rules of a run. They are fixed at its start, even if the configuration changes. */
export interface RunPlan extends Turn {
  workspace: { id: string; directory: string };
  folder: WorkFolder;
  configuration: Configuration;
  agent: AgentDefinition;
  endpoint: ModelEndpoint;
  wishes: PromptWishes;
  policy: PermissionPolicy;
  /** The turn of the user's session to which this run belongs as a sub-agent. */
  parent?: Turn;
}

/** Everything that the pieces of one run share. */
export interface RunScope extends RunPlan, Omit<RunNeeds, 'configuration'> {
  signal: AbortSignal;
  requests: UserRequests;
  seenFiles: SeenFiles;
  withoutSecrets(text: string): string;
  /** Starts a sub-agent in a new session. `answer` is its last text, and rejects when its run does not complete. */
  delegate(task: SubAgentTask): { sessionID: string; answer: Promise<string> };
}

export interface SubAgentTask {
  agent: AgentDefinition;
  title: string;
  prompt: string;
}
