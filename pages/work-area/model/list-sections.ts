import { isCronSession, SCHEDULED_RUN_PREFIX } from '../../shell/agent-server/session-rules.ts';
import type { Translate } from '../../shell/base/translation.ts';
import { formatRelativeTime } from './relative-time.ts';
import type { SessionSummary } from './session-summary.ts';

/** The runs of one scheduled job. */
export interface ScheduledRuns {
  name: string;
  /** The first of `sessions`, which is the newest run. The row opens it. */
  latest: SessionSummary;
  sessions: SessionSummary[];
}

/** Larger values are milliseconds, smaller ones are seconds. */
const LARGEST_TIME_IN_SECONDS = 1e12;

/**
 * The rows of a workspace: one for each scheduled job, and the sessions whose parent is not in the list. Sessions that a
 * run has started have no row. The user's fork of a run has one, because it stays when the job's runs are deleted.
 */
export function listSections(sessions: SessionSummary[]): { scheduled: ScheduledRuns[]; topLevel: SessionSummary[] } {
  const byId = new Map(sessions.map((session) => [session.id, session]));
  const parentOf = ({ parentID }: SessionSummary) => byId.get(parentID?.trim() ?? '');
  const isPartOfRun = (session: SessionSummary): boolean => {
    const parent = parentOf(session);
    return isCronSession(session) || (parent !== undefined && !session.isFork && isPartOfRun(parent));
  };
  const runsByJob = new Map<string, ScheduledRuns>();
  const topLevel: SessionSummary[] = [];
  for (const session of sessions) {
    if (isCronSession(session)) {
      const name = jobNameOf(session);
      const runs = runsByJob.get(name) ?? { name, latest: session, sessions: [] };
      runs.sessions.push(session);
      runsByJob.set(name, runs);
      continue;
    }
    const parent = parentOf(session);
    if (!parent || (session.isFork && isPartOfRun(parent))) topLevel.push(session);
  }
  return { scheduled: [...runsByJob.values()], topLevel };
}

/** How long ago a run was; "" when its time is unknown or in the future. */
export function runAge(updated: number | undefined, now: number, t: Translate): string {
  if (!updated || updated < 0) return '';
  const time = updated > LARGEST_TIME_IN_SECONDS ? updated : updated * 1000;
  return time > now ? '' : formatRelativeTime(time, t, now);
}

function jobNameOf(session: SessionSummary): string {
  const title = session.title.trim();
  return title.startsWith(SCHEDULED_RUN_PREFIX) ? title.slice(SCHEDULED_RUN_PREFIX.length) : title;
}
