import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { type ActivityStore, createActivityStore } from '../model/activity-store.ts';
import { workspaceFolder } from '../model/workspace.ts';
import { ActivityContext } from './activity-context.ts';

/** Keeps the page's activity records up to date with the host's. Needs `HaldenProvider` around it. */
export function ActivityProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createActivityStore);

  useHubEvent('workspaceActivityChanged', ({ deltas }) => {
    if (Array.isArray(deltas)) store.getState().applyDeltas(deltas);
  });
  useEffect(() => {
    const mounted = new AbortController();
    void store.getState().loadSnapshot(mounted.signal);
    return () => mounted.abort();
  }, [store]);
  useReadOnOpen(store);

  return <ActivityContext value={store}>{children}</ActivityContext>;
}

/** Marks the selected session as read when it is opened, and when its run ends while it is shown. */
function useReadOnOpen(store: ActivityStore): void {
  const sessionId = useHalden(({ selectedSessionId }) => selectedSessionId);
  const folder = useHalden(({ workspaces, selectedWsId }) =>
    workspaceFolder(workspaces.find(({ id }) => id === selectedWsId)),
  );
  const unreadIds = useStore(store, ({ activities }) => activities.get(folder)?.idleUnreadSessionIds);

  useEffect(() => {
    if (sessionId && unreadIds?.includes(sessionId)) void store.getState().markRead(folder, sessionId);
  }, [store, folder, sessionId, unreadIds]);
}
