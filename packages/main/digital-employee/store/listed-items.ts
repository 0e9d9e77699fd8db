import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** Some kilobytes each. */
const MAX_ITEMS = 20_000;

/** What listings have read, because the pages ask again every few seconds. A change of an item makes it forget that one. */
export class ListedItems {
  /** Workspace → its items in order; null for those to be read again. */
  private readonly workspaces = new Map<string, Map<string, WorkItem | null>>();

  get(workspaceId: string): Map<string, WorkItem | null> | undefined {
    return this.workspaces.get(workspaceId);
  }

  set(workspaceId: string, items: WorkItem[]): Map<string, WorkItem | null> {
    const known = [...this.workspaces.values()].reduce((sum, { size }) => sum + size, 0);
    if (known + items.length > MAX_ITEMS) this.workspaces.clear();
    const listed = new Map(items.map((item) => [item.id, item]));
    this.workspaces.set(workspaceId, listed);
    return listed;
  }

  /** For a changed item. */
  forget(id: string): void {
    for (const items of this.workspaces.values()) if (items.has(id)) items.set(id, null);
  }

  /** For an item that comes or goes. */
  forgetWorkspace(workspaceId: string): void {
    this.workspaces.delete(workspaceId);
  }
}
