import type { McpJobBinding } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { EmployeeContexts } from './employee-context.ts';

type Contexts = Pick<EmployeeContexts, 'workItemEmployeeContext'>;

/** The command, or the job of an MCP server, that verifies an item after its merge. */
export interface RegressionConfig {
  command: string;
  /** Relative to the project. */
  cwd: string;
  /** Set when a job of an MCP server takes the command's place. */
  mcp?: McpJobBinding;
}

/** Whether a merged item has to pass a regression. Without a project folder there is none to run. */
export function hasRegression(item: WorkItem, contexts: Contexts): boolean {
  return Boolean(item.workspacePathSnapshot) && regressionConfigFor(item, contexts) !== null;
}

/** The first of these that is set: the project's MCP job, the item's own command, the project's command. */
export function regressionConfigFor(item: WorkItem, contexts: Contexts): RegressionConfig | null {
  const { config } = contexts.workItemEmployeeContext(item);
  const projectFolder = config.regressionWorkingDirectory || '.';
  const job = config.integrations?.regression;
  if (job) return { command: `MCP:${job.name}`, cwd: projectFolder, mcp: job };

  const command = trimmedText(item.detail.regressionCommand);
  if (command) return { command, cwd: trimmedText(item.detail.regressionWorkingDirectory) || '.' };
  return config.regressionCommand ? { command: config.regressionCommand, cwd: projectFolder } : null;
}
