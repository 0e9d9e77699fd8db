import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { createSharingStore } from '../model/workspace-sharing.ts';
import { SharingContext } from './sharing-context.ts';

/**
 * Asks the host which workspaces are shared, whenever the list of workspaces changes and after the host has restored
 * sharing.
 */
export function SharingProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createSharingStore);
  const ready = useHalden(({ status }) => status === 'ready');
  // Joined into one text, which stays equal while the list has the same workspaces.
  const members = useHalden(({ workspaces }) =>
    workspaces
      .map(({ id }) => id)
      .toSorted()
      .join(),
  );
  const workspaceIds = useMemo(() => (members === '' ? [] : members.split(',')), [members]);
  useWindowEvent('halden:sharing-restored', () => void store.getState().refreshRestored(workspaceIds));

  useEffect(() => {
    if (!ready) return;
    const run = new AbortController();
    void store.getState().probeAll(workspaceIds, run.signal);
    return () => run.abort();
  }, [store, ready, workspaceIds]);

  return <SharingContext value={store}>{children}</SharingContext>;
}
