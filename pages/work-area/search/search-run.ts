/*
 * Waits for a pause in typing, runs one abortable search, and tags each progress report with the
 * run it came from. A new client, workspace list, query or retry count makes a new run object, and
 * reports of an older run are then ignored by identity.
 */
import { useEffect, useMemo, useState } from 'react';
import {
  groupHits,
  type SearchClient,
  type SearchProgress,
  searchAllWorkspaces,
} from '../model/search/session-search.ts';
import type { Workspace } from '../model/workspace.ts';

const TYPING_PAUSE_MS = 250;

/** Searches when the user stops typing. The returned hits always belong to the current query. */
export function useSearchRun(client: SearchClient, workspaces: Workspace[], query: string) {
  const [retries, setRetries] = useState(0);
  const run = useMemo(() => ({ client, workspaces, query, retries }), [client, workspaces, query, retries]);
  const [reported, setReported] = useState<SearchProgress & { run: object }>();

  useEffect(() => {
    if (!run.query) return;
    const abort = new AbortController();
    const report = (progress: SearchProgress) => setReported({ ...progress, run });
    const start = () => void searchAllWorkspaces(run.client, run.workspaces, run.query, abort.signal, report);
    const timer = setTimeout(start, TYPING_PAUSE_MS);
    return () => {
      clearTimeout(timer);
      abort.abort();
    };
  }, [run]);

  const progress = reported?.run === run ? reported : undefined;
  // Without a report for this run `progress?.pending` is undefined, which is not 0, so `loading`
  // is already true during the typing pause.
  return {
    groups: useMemo(() => groupHits(progress?.hits ?? [], workspaces), [progress, workspaces]),
    loading: query !== '' && progress?.pending !== 0,
    failed: progress?.failed ?? 0,
    retry: () => setRetries(retries + 1),
  };
}
