import { type ReactNode, useEffect, useState } from 'react';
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
  const [restorations, setRestorations] = useState(0);
  useWindowEvent('halden:sharing-restored', () => setRestorations((count) => count + 1));

  // biome-ignore lint/correctness/useExhaustiveDependencies: every restoration asks anew
  useEffect(() => {
    if (!ready || members === '') return;
    const run = new AbortController();
    void store.getState().probeAll(members.split(','), run.signal);
    return () => run.abort();
  }, [store, ready, members, restorations]);

  return <SharingContext value={store}>{children}</SharingContext>;
}
