import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** Some kilobytes each. */
const MAX_ITEMS = 20_000;

/** What listings have read, because the pages ask again every few seconds. A change of an item makes it forget that one. */
export class ListedItems {
  /** Workspace → its items by id; null for those that are still to be read. */
  private readonly workspaces = new Map<string, Map<string, WorkItem | null>>();

  get(workspaceId: string): Map<string, WorkItem | null> | undefined {
    return this.workspaces.get(workspaceId);
  }

  set(workspaceId: string, ids: string[]): Map<string, WorkItem | null> {
    const known = [...this.workspaces.values()].reduce((sum, { size }) => sum + size, 0);
    if (known + ids.length > MAX_ITEMS) this.workspaces.clear();
    const listed = new Map(ids.map((id) => [id, null]));
    this.workspaces.set(workspaceId, listed);
    return listed;
  }

  /** For a new item. */
  add(workspaceId: string, id: string): void {
    this.workspaces.get(workspaceId)?.set(id, null);
  }

  /** For an item that was changed or deleted. */
  forget(id: string): void {
    for (const items of this.workspaces.values()) if (items.has(id)) items.set(id, null);
  }
}
