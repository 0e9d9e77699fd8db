/** What a project says about its digital employee, in ".velmor/digital-employee.json". */

/** The code of an action that is refused until the user allows what the project names. The message is the question. */
export const NEEDS_CONSENT = 428;

/** Name → a text with references like "{env:NAME}" to the host's environment. */
export type McpEnvironmentRefs = Record<string, string>;

export type McpConnection =
  | { type: 'local'; command: string[]; environment?: McpEnvironmentRefs }
  | { type: 'remote'; url: string; headers?: McpEnvironmentRefs };

/**
 * For the user: what a connection starts or calls, and every variable or header that it sets. They are shown whole, because
 * a variable such as NODE_OPTIONS can start a further program.
 */
export function connectionTarget(connection: McpConnection): { target: string; settings: string[] } {
  const isLocal = connection.type === 'local';
  const settings = Object.entries((isLocal ? connection.environment : connection.headers) ?? {});
  return {
    target: isLocal ? connection.command.join(' ') : connection.url,
    settings: settings.map((setting) => setting.join(isLocal ? '=' : ': ')),
  };
}

/** A long-running job of an MCP server, which one tool starts and another reports on. */
export interface McpJobBinding {
  connection: McpConnection;
  name: string;
  runTool: string;
  statusTool: string;
}

export interface FeedbackBinding {
  sourceId?: string;
  connection: McpConnection;
  listTool: string;
  logTool?: string;
}

export interface MergeRequestBinding {
  connection: McpConnection;
  findTool: string;
  createTool: string;
  syncTool?: string;
  contextTool?: string;
}

/** A read-only tool whose result joins the prompt. */
export interface ContextBinding {
  connection: McpConnection;
  label: string;
  tool: string;
  arguments?: Record<string, unknown>;
}

export interface ProjectIntegrations {
  /** The connection for those of the entries below that have none. */
  connection?: McpConnection;
  feedback?: FeedbackBinding;
  mergeRequest?: MergeRequestBinding;
  regression?: McpJobBinding;
  context?: ContextBinding[];
}

export interface ProjectEmployeeConfig {
  version: 1;
  enabled: boolean;
  /** The id of a role. */
  employeeId: string;
  workflowId: string;
  /** How merge requests are pushed and created. */
  mrProvider: 'git-cli' | 'mcp' | 'unconfigured';
  integrations?: ProjectIntegrations;
  regressionCommand?: string;
  /** Relative to the project. */
  regressionWorkingDirectory?: string;
}
