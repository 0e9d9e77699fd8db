import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** Each item takes some kilobytes of memory. */
const MAX_ITEMS = 20_000;

/** The items of one workspace. */
interface Listing {
  /** The items by id; null for an item that has not been read yet. */
  items: Map<string, WorkItem | null>;
  /** The first read of the items contains the changes up to this revision. */
  firstRevision: number;
  /** The revision of each item's last change after that, deleted items included. */
  changes: Map<string, number>;
}

/** Caches the items of listings, because the pages ask for them every few seconds. A changed item is read again. */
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
    // Start a new revision, because changes were not counted while the workspace was not listed.
    this.workspaces.set(workspaceId, { items, firstRevision: ++this.latestRevision, changes: new Map() });
    return items;
  }

  /** The items that have changed since a revision, deleted ones included. Null when this is no longer known. */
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
