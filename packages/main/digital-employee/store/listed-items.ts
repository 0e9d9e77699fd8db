import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** Some kilobytes each. */
const MAX_ITEMS = 20_000;

/** The items of one workspace. */
interface Listing {
  /** By id; null for those that are still to be read. */
  items: Map<string, WorkItem | null>;
  /** Changes up to this one are in the items as they were first read. */
  firstRevision: number;
  /** The later changes: the last one of each item, also of those that have been deleted. */
  changes: Map<string, number>;
}

/** What listings have read, because the pages ask again every few seconds. A change of an item makes it forget that one. */
export class ListedItems {
  private readonly workspaces = new Map<string, Listing>();
  /** Counts the changes of all workspaces, beginning above whatever an earlier process has counted. */
  private latestRevision = Date.now() * 1000;

  get revision(): number {
    return this.latestRevision;
  }

  get(workspaceId: string): Map<string, WorkItem | null> | undefined {
    return this.workspaces.get(workspaceId)?.items;
  }

  set(workspaceId: string, ids: string[]): Map<string, WorkItem | null> {
    const known = [...this.workspaces.values()].reduce((sum, { items }) => sum + items.size, 0);
    if (known + ids.length > MAX_ITEMS) this.workspaces.clear();
    const items = new Map(ids.map((id) => [id, null]));
    // A new one: changes were not counted while the workspace was not listed.
    this.workspaces.set(workspaceId, { items, firstRevision: ++this.latestRevision, changes: new Map() });
    return items;
  }

  /** The items that changed after a revision, deleted ones included. Null when that is not known any more. */
  changedSince(workspaceId: string, revision: number): string[] | null {
    const listing = this.workspaces.get(workspaceId);
    if (!listing || revision < listing.firstRevision || revision > this.latestRevision) return null;
    return [...listing.changes].filter(([, changedIn]) => changedIn > revision).map(([id]) => id);
  }

  /** For a new item. */
  add(workspaceId: string, id: string): void {
    const listing = this.workspaces.get(workspaceId);
    if (listing) this.change(listing, id);
  }

  /** For an item that was changed or deleted. */
  forget(id: string): void {
    for (const listing of this.workspaces.values()) if (listing.items.has(id)) this.change(listing, id);
  }

  private change({ items, changes }: Listing, id: string): void {
    items.set(id, null);
    changes.set(id, ++this.latestRevision);
  }
}
