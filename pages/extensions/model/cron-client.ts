import { callHost } from '../../shell/host/page-bridge.ts';

/** The scheduled jobs of a workspace. A refusal shows the host's message and comes back with its code. */
export const cronClient = {
  listJobs: (workspaceId: string) => callHost('cron:listJobs', { workspaceId }),
  /** Newest first. */
  listRuns: (workspaceId: string, id: string, limit: number) => callHost('cron:listRuns', { workspaceId, id, limit }),
};
