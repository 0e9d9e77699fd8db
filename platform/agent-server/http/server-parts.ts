import type { ConfigurationSource } from '../configuration/configuration-contract.ts';
import type { ServerSettings } from '../environment/server-settings.ts';
import type { SessionJournal } from '../events/session-journal.ts';
import type { LineLog } from '../log/line-log.ts';
import type { McpServers } from '../mcp/mcp-contract.ts';
import type { RunManager } from '../run/run-contract.ts';
import type { SessionStore } from '../store/session-store.ts';
import type { WorkspaceRegistry } from '../workspaces/workspace-registry.ts';
import type { EventStreams } from './event-streams.ts';

/** The parts that run the agent. */
export interface Engine {
  runs: RunManager;
  mcp: McpServers;
}

/** Everything that the routes stand on. */
export interface ServerParts {
  settings: ServerSettings;
  log: LineLog;
  workspaces: WorkspaceRegistry;
  store: SessionStore;
  journal: SessionJournal;
  streams: EventStreams;
  configuration: ConfigurationSource;
  /** Created by the first call that needs it, so that the start does not wait for it. */
  engine(): Promise<Engine>;
  /** Aborted when the server begins to stop. */
  stopping: AbortSignal;
}
