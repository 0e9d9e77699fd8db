import type { ActionResult } from '@velmor/shared/action-message';
import type { WorkItem, WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { compareTexts } from './compare-texts.ts';
import { digitalEmployeeClient } from './digital-employee-client.ts';

interface Reading {
  items: WorkItemRow[];
  revision: number;
}

/** The work items of one workspace, for a view that reads them regularly. The host sends only the changes. */
export class ListedWorkItems {
  private latest: Reading | null = null;

  constructor(private readonly workspaceId: string) {}

  /**
   * The whole list, newest first, and the item of that id with all that is shown when it is open. Without a change the
   * list is the same array as before.
   */
  async read(openId: string | null = null): Promise<ActionResult<{ items: WorkItemRow[]; openItem: WorkItem | null }>> {
    const known = this.latest;
    const answer = await digitalEmployeeClient.listWorkItems(this.workspaceId, openId, known?.revision);
    if (answer.code !== 0 || !answer.data) return { ...answer, data: null };
    const { items: sent, revision, removedIds, openItem = null } = answer.data;
    const items = known && removedIds ? withChanges(known.items, sent, removedIds) : sent;
    // A later read may be answered first.
    if (revision !== undefined && revision >= (this.latest?.revision ?? 0)) this.latest = { items, revision };
    return { ...answer, data: { items, openItem } };
  }
}

function withChanges(items: WorkItemRow[], changed: WorkItemRow[], removedIds: string[]): WorkItemRow[] {
  if (changed.length + removedIds.length === 0) return items;
  const listed = new Map(items.map((item) => [item.id, item]));
  for (const id of removedIds) listed.delete(id);
  for (const item of changed) listed.set(item.id, item);
  return [...listed.values()].sort((a, b) => compareTexts(b.createdAt, a.createdAt) || compareTexts(a.id, b.id));
}
