import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { useEffect, useState } from 'react';
import { areSameWorkItems, pollAllWorkItems, type WorkItemPass } from '../model/all-work-items.ts';

interface AllWorkItems extends WorkItemPass {
  loading: boolean;
}

const NOTHING_YET: AllWorkItems = { items: [], incomplete: false, loading: true };

/** The work items of all listed workspaces, updated while the view is shown. */
export function useAllWorkItems(workspaceIds: readonly string[]) {
  const [state, setState] = useState(NOTHING_YET);

  const workspaces = JSON.stringify(workspaceIds);
  useEffect(() => {
    setState(NOTHING_YET);
    return pollAllWorkItems(JSON.parse(workspaces), (pass) =>
      setState((before) => {
        const unchanged = before.incomplete === pass.incomplete && areSameWorkItems(before.items, pass.items);
        return unchanged && !before.loading ? before : { ...pass, loading: false };
      }),
    );
  }, [workspaces]);

  /** Adds a new item before the next read returns it. */
  const add = (item: WorkItemRow) => setState((before) => ({ ...before, items: [item, ...before.items] }));
  return { ...state, add };
}
