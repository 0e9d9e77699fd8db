/*
 * Looks up a work item's configuration on each call and returns the provider that it selects. One
 * git provider is built up front and shared: it either serves the item itself or is handed to a
 * new MCP provider.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { EmployeeContexts } from '../context/employee-context.ts';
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
    const { mrProvider, integrations } = this.contexts.workItemEmployeeContext(item).config;
    if (mrProvider === 'unconfigured') return unconfiguredProvider;
    // Git is the fallback, so a project that names no provider gets it too. Past this line the
    // choice is MCP, which cannot work without its settings.
    if (mrProvider !== 'mcp') return this.git;
    if (!integrations?.mergeRequest) throw new Error('缺少 MR MCP 配置');
    return new McpMergeRequests(integrations.mergeRequest, this.git);
  }
}
