/*
 * Loads the jobs of all workspaces into one list and keeps it current. A refresh runs on mount,
 * when the workspaces or the translation change, on request, and shortly after a hub event about a
 * job or a run. It asks the workspaces in parallel and publishes one combined state when all have
 * answered. A counter identifies the latest refresh, so that a slow older one cannot overwrite its
 * result.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { type Translate, useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { distinctWorkspaceName } from '../../work-area/model/workspace-labels.ts';
import { cronClient } from '../model/cron-client.ts';

/** Jobs that fire together send many events, and each refresh asks every workspace. */
const EVENT_BATCH_MS = 50;

export type ListedJob = CronJob & { workspaceName: string };

/** The jobs of all workspaces. A workspace that fails to answer keeps the jobs that it had, and adds a line to `error`. */
export function useAutomationJobs() {
  const { t } = useTranslation();
  const workspaces = useHalden((halden) => halden.workspaces);
  const [state, setState] = useState({ jobs: [] as ListedJob[], loading: true, error: '' });
  const generation = useRef(0);

  const refresh = useCallback(async () => {
    const thisGeneration = ++generation.current;
    setState((before) => ({ ...before, loading: true }));
    // `jobsOf` turns a rejected request into a `failure` text, so one workspace cannot make the
    // whole refresh reject.
    const lists = await Promise.all(workspaces.map((workspace) => jobsOf(workspace, workspaces, t)));
    // A stale refresh also leaves `loading` alone, which now belongs to the newer one.
    if (thisGeneration !== generation.current) return;
    const failed = lists.filter(({ failure }) => failure);
    // Only workspaces in this refresh can have failed, so the jobs of a removed workspace
    // disappear.
    setState(({ jobs: before }) => ({
      jobs: [
        ...lists.flatMap(({ jobs }) => jobs),
        ...before.filter((job) => failed.some(({ workspaceId }) => workspaceId === job.workspaceId)),
      ],
      loading: false,
      error: failed.map(({ failure }) => failure).join('\n'),
    }));
  }, [workspaces, t]);

  const batch = useRef<number | undefined>(undefined);
  useEffect(() => {
    void refresh();
    return () => {
      // Makes a refresh that is still under way stale, so it sets nothing after an unmount or for
      // the old workspaces.
      generation.current += 1;
      clearTimeout(batch.current);
      // With the old id left here, `??=` would never start another timer.
      batch.current = undefined;
    };
  }, [refresh]);

  const refreshSoon = () => {
    // Later events join the running timer without extending it: events at 0, 20 and 40 ms give one
    // refresh at about 50 ms.
    batch.current ??= window.setTimeout(() => {
      batch.current = undefined;
      void refresh();
    }, EVENT_BATCH_MS);
  };
  useHubEvent('cron:jobChanged', refreshSoon);
  useHubEvent('cron:runStarted', refreshSoon);
  useHubEvent('cron:runFinished', refreshSoon);
  return { ...state, refresh };
}

async function jobsOf(workspace: Workspace, all: Workspace[], t: Translate) {
  const workspaceId = workspace.id;
  const workspaceName = distinctWorkspaceName(workspace, all, t);
  const { data, msg } = await cronClient
    .listJobs(workspaceId)
    .catch((error) => ({ data: null, msg: messageOf(error) }));
  // An empty list is a success; only missing data leaves `jobs` undefined and counts as a failure.
  const jobs = data?.items.map((job): ListedJob => ({ ...job, workspaceId, workspaceName }));
  const failure = jobs ? '' : `${workspaceName}: ${msg || t('halden.automations.loadFailed')}`;
  return { workspaceId, jobs: jobs ?? [], failure };
}
