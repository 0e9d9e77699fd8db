import type { ActionResult } from '@velmor/shared/action-message';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { compareTexts } from './compare-texts.ts';
import { digitalEmployeeClient } from './digital-employee-client.ts';

interface Reading {
  items: WorkItem[];
  revision: number;
}

/** The work items of one workspace, for a view that reads them regularly. The host sends only the changes. */
export class ListedWorkItems {
  private latest: Reading | null = null;

  constructor(private readonly workspaceId: string) {}

  /** The whole list, newest first. Without a change it is the same array as before. */
  async read(): Promise<ActionResult<{ items: WorkItem[] }>> {
    const known = this.latest;
    const answer = await digitalEmployeeClient.listWorkItems(this.workspaceId, undefined, known?.revision);
    if (answer.code !== 0 || !answer.data) return { ...answer, data: null };
    const { items: sent, revision, removedIds } = answer.data;
    const items = known && removedIds ? withChanges(known.items, sent, removedIds) : sent;
    // A later read may be answered first.
    if (revision !== undefined && revision >= (this.latest?.revision ?? 0)) this.latest = { items, revision };
    return { ...answer, data: { items } };
  }
}

function withChanges(items: WorkItem[], changed: WorkItem[], removedIds: string[]): WorkItem[] {
  if (changed.length + removedIds.length === 0) return items;
  const listed = new Map(items.map((item) => [item.id, item]));
  for (const id of removedIds) listed.delete(id);
  for (const item of changed) listed.set(item.id, item);
  return [...listed.values()].sort((a, b) => compareTexts(b.createdAt, a.createdAt) || compareTexts(a.id, b.id));
}
