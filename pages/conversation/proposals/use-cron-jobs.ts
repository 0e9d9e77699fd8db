/*
 * Loads the jobs of a workspace and loads them again when the hub reports a changed job or a
 * finished run there. A failed request ends up in the error text, not as an exception.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { useCallback, useEffect, useRef, useState } from 'react';
import { cronClient } from '../../extensions/model/cron-client.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';

const NO_JOBS = { jobs: [] as CronJob[], loading: false, error: '' };

/** The jobs of one workspace, kept up to date. Without a workspace there are none. */
export function useCronJobs(workspaceId: string | undefined) {
  const [state, setState] = useState(NO_JOBS);
  const latestRequest = useRef(0);
  const refresh = useCallback(async () => {
    // Counted before the check for a workspace, so a reply still on its way for the previous one
    // is dropped below.
    const request = ++latestRequest.current;
    if (!workspaceId) return setState(NO_JOBS);
    // Keeps the old jobs visible during a reload.
    setState(({ jobs }) => ({ jobs, loading: true, error: '' }));
    const { data, msg } = await cronClient
      .listJobs(workspaceId)
      .catch((error) => ({ data: null, msg: messageOf(error) }));
    if (request !== latestRequest.current) return;
    const error = data ? '' : msg || i18n.t('halden.automations.loadFailed');
    setState({ jobs: data?.items ?? [], loading: false, error });
  }, [workspaceId]);

  // A new workspaceId gives refresh a new identity, which makes this run again.
  useEffect(() => void refresh(), [refresh]);
  useHubEvent('cron:jobChanged', (change) => change.workspaceId === workspaceId && void refresh());
  useHubEvent('cron:runFinished', ({ run }) => run.workspaceId === workspaceId && void refresh());
  return { ...state, refresh };
}
