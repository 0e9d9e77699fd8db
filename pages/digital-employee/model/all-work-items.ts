import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { compareTexts } from './compare-texts.ts';
import { ListedWorkItems } from './listed-work-items.ts';
import { dataOf } from './reply-data.ts';

const INTERVAL_MS = 5000;

export interface WorkItemPass {
  /** Newest first. */
  items: WorkItemRow[];
  /** At least one workspace could not be read. */
  incomplete: boolean;
}

/** Reads the work items of these workspaces now and every five seconds, until the returned function is called. */
export function pollAllWorkItems(workspaceIds: readonly string[], onPass: (pass: WorkItemPass) => void): () => void {
  const workspaces = workspaceIds.map((workspaceId) => ({ workspaceId, listed: new ListedWorkItems(workspaceId) }));
  let started = 0;
  let newestShown = 0;
  const pass = async () => {
    const own = ++started;
    const lists = await Promise.allSettled(
      workspaces.map(async ({ workspaceId, listed }) => {
        const { items } = dataOf(await listed.read());
        return items.map((item) => ({ ...item, workspaceId }));
      }),
    );
    // On a busy machine a reading may take longer than the interval. It still counts, unless a newer one was faster.
    if (own < newestShown) return;
    newestShown = own;
    const items = lists.flatMap((list) => (list.status === 'fulfilled' ? list.value : []));
    onPass({
      items: items.sort((a, b) => compareTexts(b.createdAt, a.createdAt)),
      incomplete: lists.some(({ status }) => status === 'rejected'),
    });
  };
  void pass();
  const timer = setInterval(() => void pass(), INTERVAL_MS);
  return () => {
    newestShown = Number.POSITIVE_INFINITY;
    clearInterval(timer);
  };
}

/** Every write of an item gives it a new time. Comparing these is much cheaper than drawing hundreds of rows again. */
export function areSameWorkItems(before: readonly WorkItemRow[], now: readonly WorkItemRow[]): boolean {
  return (
    before.length === now.length &&
    before.every(({ id, updatedAt, status }, index) => {
      const item = now[index];
      return id === item?.id && updatedAt === item.updatedAt && status === item.status;
    })
  );
}
