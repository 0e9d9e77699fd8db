import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { createSharingStore } from '../model/workspace-sharing.ts';
import { SharingContext } from './sharing-context.ts';

/** Asks the host which workspaces are shared: for every new list of workspaces, and after it has restored sharing. */
export function SharingProvider({ children }: { children: ReactNode }) {
  const [store] = useState(createSharingStore);
  const ready = useHalden(({ status }) => status === 'ready');
  // As one text, which stays the same while the list has the same members.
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
