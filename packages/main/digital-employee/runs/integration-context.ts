/*
 * Collects outside information about a work item and stores it in the item's detail. The state of
 * its merge request comes first, then the answers of the configured MCP tools, one after another
 * in their configured order. A failed call or too long a result rejects before anything is stored.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { callMcpTool } from '../project/mcp-tool-call.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';

const LONGEST_CONTEXT = 24_000;

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
}

/** Reads what the project's own systems say about an item, for its next prompt. */
export class IntegrationContext {
  constructor(private readonly needs: Needs) {}

  /** Returns the item with what was read in its detail. */
  async readIntegrationContext(item: WorkItem): Promise<WorkItem> {
    const { getWorkItemStore, contexts, mergeRequests } = this.needs;
    const entries = contexts.workItemEmployeeContext(item).config.integrations?.context ?? [];
    const integrationContext: { label: string; content: unknown }[] = [];
    if (item.mrUrl) {
      // A provider without readContext yields undefined, which adds no entry.
      const review = await mergeRequests.mergeRequestProviderFor(item).readContext?.(item);
      if (review !== undefined && review !== null) {
        integrationContext.push({ label: '当前 MR 审核与 CI', content: review });
      }
    }
    for (const { connection, label, tool, arguments: configured } of entries) {
      const cwd = executionDirectory(item);
      // A directory is needed only for tools, so an item without configured entries gets by
      // without one.
      if (!cwd) throw new Error('上下文 MCP 缺少任务执行目录');
      // The task comes last and so replaces a configured argument of the same name.
      const parameters = { ...configured, task: taskOf(item) };
      const content = await callMcpTool({ connection, tool }, parameters, { cwd, readOnly: true });
      integrationContext.push({ label, content });
    }
    // Measures the whole list as JSON, labels and punctuation included. Too long a result is
    // refused, not cut.
    if (JSON.stringify(integrationContext).length > LONGEST_CONTEXT) {
      throw new Error('外部上下文超过 24000 字符，请收窄查询范围');
    }
    const store = getWorkItemStore();
    // Read again after the calls above, so that changes made to the detail in the meantime are
    // kept.
    const detail = store.findById(item.id)?.detail;
    const integrationContextReadAt = new Date().toISOString();
    return store.update(item.id, { detail: { ...detail, integrationContext, integrationContextReadAt } });
  }
}

function taskOf({ id, sourceKey, type, title, description, branchName, targetBranch, mrId }: WorkItem) {
  const branches = { sourceBranch: branchName, targetBranch };
  return { id, sourceKey, type, title, description, ...branches, mergeRequestId: mrId };
}
