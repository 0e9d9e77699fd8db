import { useEffect, useSyncExternalStore } from 'react';
import { eventHub } from '../../shell/host/event-hub.ts';
import { toast, toastInSlot } from '../../shell/kit/toast.ts';
import { UpdaterStore } from '../model/updater-store.ts';

const store = new UpdaterStore(eventHub, { ...toast, inSlot: toastInSlot });

/** The page's one update state, and what the user can do about it. Its first use schedules the first check. */
export function useUpdater() {
  const state = useSyncExternalStore(store.subscribe, store.getState);
  useEffect(() => {
    store.initUpdaterEvents();
    // A function for each user, so that one that unmounts does not remove the listener of the others.
    const resume = () => store.resumeIfPaused();
    window.addEventListener('online', resume);
    return () => window.removeEventListener('online', resume);
  }, []);
  const { checkForUpdate, confirmStartupUpdate, installUpdate, retryDownload } = store;
  return { ...state, checkForUpdate, confirmStartupUpdate, installUpdate, retryDownload };
}
