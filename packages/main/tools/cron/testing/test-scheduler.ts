/*
 * Builds a `CronScheduler` on the given folders, with an agent server that exists in memory only.
 * What the scheduler sends out is collected in `seen`, while the server's answers are read from
 * `agent` at each call, so a test can change those fields between two runs. An override replaces a
 * whole need: one for `pages`, for example, ends the recording in `seen.events`.
 */
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { isAway } from '@velmor/shared/away-folder';
import type { Logger } from '../../../core/base/host-logger.ts';
import { CronScheduler, type SchedulerNeeds } from '../cron-scheduler.ts';

/** The real scheduler on real folders, by workspace id. `finish` decides how the sessions end. */
export function testScheduler(folders: Record<string, string>, log: Logger, overrides: Partial<SchedulerNeeds> = {}) {
  const seen = {
    sessions: [] as { workspaceId: string; title: string; at: number }[],
    prompts: [] as string[],
    events: [] as { action: string; params: unknown }[],
    notices: [] as string[],
  };
  const agent = {
    refusal: '',
    /** The folders that were mounted when the server registered them. */
    drives: [] as string[],
    error: undefined as string | undefined,
    outcome: undefined as AgentSession['outcome'],
    /** Ends the run as a server does that is stopping, and then answers no more. */
    stopping: false,
    /** Resolves to whether the session became idle. */
    finish: async () => true,
  };
  const scheduler = new CronScheduler({
    service: {
      waitForReady: async () => null,
      ensureWorkspacesFresh: async () => {},
      // A folder counts as mounted at registration when the test has put it into `agent.drives`.
      isAway: (folder) => isAway(folder, agent.drives.includes(folder)),
      getWorkspaceDirectory: (id) => folders[id],
      listWorkspaceBasics: () => Object.entries(folders).map(([id, directory]) => ({ id, name: id, directory })),
    },
    sessions: {
      async createSession(workspaceId, title) {
        if (agent.refusal) throw new Error(agent.refusal);
        // `push` returns the new length, so the first session is "ses_1" and stands at index 0 of
        // `seen.sessions`.
        return { id: `ses_${seen.sessions.push({ workspaceId, title, at: Date.now() })}` } as AgentSession;
      },
      sendPrompt: async (_workspace, _session, text) => void seen.prompts.push(text),
      async waitForSessionIdle(_workspace, _session, _limit, startRun) {
        // The run starts before `finish` is asked, so a test that holds `finish` back keeps a
        // started run open.
        await startRun?.();
        // While the server is stopping, the session still becomes idle but does not count as
        // completed. A `finish` that gives false stands for a timeout.
        return (await agent.finish()) ? { idle: true, completed: !agent.stopping } : { idle: false, timedOut: true };
      },
      async getSession(_workspace, id) {
        if (agent.stopping) throw new Error('The agent server is stopping');
        return { id, error: agent.error, outcome: agent.outcome } as AgentSession;
      },
    },
    isListed: () => true,
    isSignedOut: () => false,
    consentStore: new Map(),
    pages: { broadcastToWindows: (action, params) => void seen.events.push({ action, params }) },
    notifyFailure: (job, text) => void seen.notices.push(`${job.name}: ${text}`),
    notifySkip: (job, text) => void seen.notices.push(`${job.name}: ${text}`),
    // Resolves at once, so tests do not sit through the scheduler's pauses.
    pause: async () => {},
    uptime: () => 0,
    log,
    ...overrides,
  });
  return { scheduler, seen, agent };
}
