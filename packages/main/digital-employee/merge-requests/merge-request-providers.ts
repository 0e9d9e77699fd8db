import type { ProjectEmployeeConfig } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { readProjectEmployeeConfig } from '../project/project-config.ts';
import { GitMergeRequests } from './merge-request-git.ts';
import { McpMergeRequests } from './merge-request-mcp.ts';
import { type MergeRequestProvider, unconfiguredProvider } from './merge-request-provider.ts';

interface Needs {
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  env?: NodeJS.ProcessEnv;
}

/** Chooses how the merge requests of a work item are made. */
export class MergeRequestProviders {
  private readonly contexts: Needs['contexts'];
  private readonly git: MergeRequestProvider;

  constructor({ contexts, env = process.env }: Needs) {
    this.contexts = contexts;
    this.git = new GitMergeRequests(env);
  }

  /** By the project's configuration as it was when the run began. */
  mergeRequestProviderFor(item: WorkItem): MergeRequestProvider {
    const { mrProvider, integrations } = this.configOf(item);
    if (mrProvider === 'unconfigured') return unconfiguredProvider;
    if (mrProvider !== 'mcp') return this.git;
    if (!integrations?.mergeRequest) throw new Error('缺少 MR MCP 配置');
    return new McpMergeRequests(integrations.mergeRequest, this.git);
  }

  /** A delivery that waits for a provider goes on as soon as the project names one. */
  private configOf(item: WorkItem): ProjectEmployeeConfig {
    const { config } = this.contexts.workItemEmployeeContext(item);
    if (config.mrProvider !== 'unconfigured' || !item.workspacePathSnapshot) return config;
    const now = readProjectEmployeeConfig(item.workspacePathSnapshot);
    // A branch without the file does not say which provider the project wants.
    return now.source === 'project' && now.warnings.length === 0 ? now.config : config;
  }
}
