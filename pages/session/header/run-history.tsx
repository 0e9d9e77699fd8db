/*
 * Lists the runs of a scheduled job in a header dropdown and opens the session of the chosen run.
 * The job is known only through the session title, so its name is derived from that and looked up
 * among the jobs of the workspace. If this yields no run that can be opened, the list is built
 * from the sessions that are grouped with the open one. RunList mounts with the dropdown, so the
 * runs are loaded anew on each opening.
 */
import type { CronRun } from '@velmor/shared/actions/cron';
import dayjs from 'dayjs';
import { History } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cronClient } from '../../extensions/model/cron-client.ts';
import { SCHEDULED_RUN_PREFIX } from '../../shell/agent-server/session-rules.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { listSections } from '../../work-area/model/list-sections.ts';
import type { SessionSummary } from '../../work-area/model/session-summary.ts';
import { DROPDOWN_NOTE, DROPDOWN_ROW, HeaderDropdown } from './header-dropdown.tsx';

/**
 * Limits both sources: the records requested from the client and the sessions used in their place.
 */
const MAX_RUNS = 20;
/**
 * Starts with Sunday because day() of dayjs returns 0 for it. A run on a Wednesday gives 3, and so
 * the text key "sessionHeader.wed".
 */
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] as const;

interface RunHistoryProps {
  workspaceId: string;
  /** The title of the open session, which holds its job's name. */
  title: string;
  /** Runs whose session is not among these cannot be opened and are left out. */
  sessionIds?: ReadonlySet<string>;
}

/** Lists the other runs of the scheduled job that the open session belongs to. */
export function RunHistory(props: RunHistoryProps) {
  const { t } = useTranslation();
  return (
    <HeaderDropdown icon={History} title={t('sessionHeader.cronHistory')}>
      {(close) => (
        <>
          <h2 className="px-3 pt-2 text-cap text-ink-3">{t('sessionHeader.cronHistory')}</h2>
          <div className="overflow-y-auto p-1">
            <RunList key={`${props.workspaceId} ${props.title}`} {...props} onOpened={close} />
          </div>
        </>
      )}
    </HeaderDropdown>
  );
}

function RunList(props: RunHistoryProps & { onOpened(): void }) {
  const { workspaceId, title, sessionIds, onOpened } = props;
  const { t } = useTranslation();
  const sessions = useHalden(
    ({ workspaceGroups }) => workspaceGroups.find(({ workspace }) => workspace.id === workspaceId)?.sessions,
  );
  // Null means still loading; an empty array means that nothing was found or that loading failed.
  // The key set by RunHistory creates a new RunList for another workspace or title, so rows of the
  // previous job are never shown under it.
  const [runs, setRuns] = useState<CronRun[] | null>(null);
  useEffect(() => {
    loadRuns(workspaceId, title).then(setRuns, (error) => {
      rendererLogger.warn('[SessionHeader] Loading the run history failed', error);
      setRuns([]);
    });
  }, [workspaceId, title]);

  if (!runs) return <Spinner className="mx-auto my-4" />;
  // Drops runs that have no session to open. Without sessionIds, each run with a real session id
  // is kept.
  const recorded = runs.flatMap(({ sessionId, startedAt }) =>
    sessionId && sessionId !== 'no-session' && (sessionIds?.has(sessionId) ?? true)
      ? { sessionId, start: dayjs(startedAt) }
      : [],
  );
  // The records of a job that was deleted, renamed or moved since cannot be found.
  const rows = recorded.length > 0 ? recorded : startsOf(runsWithTitle(title, sessions ?? []));
  // Reached with no rows only if the records and the grouped sessions both gave nothing.
  if (rows.length === 0) return <p className={DROPDOWN_NOTE}>{t('sessionHeader.noRunRecords')}</p>;
  return rows.map(({ sessionId, start }) => (
    <button
      key={`${sessionId} ${start.valueOf()}`}
      type="button"
      className={`${DROPDOWN_ROW} tabular-nums`}
      onClick={() => {
        dispatchWindowEvent('cron-run:open', sessionId);
        onOpened();
      }}
    >
      {`${t(`sessionHeader.${WEEKDAYS[start.day()]}`)} ${start.format('YYYY/MM/DD HH:mm:ss')}`}
    </button>
  ));
}

/**
 * Returns an empty list when the job is unknown or a reply has a code other than 0. A rejected
 * call is passed on to RunList, which logs it and then shows the same fallback.
 */
async function loadRuns(workspaceId: string, title: string): Promise<CronRun[]> {
  const name = title.startsWith(SCHEDULED_RUN_PREFIX) ? title.slice(SCHEDULED_RUN_PREFIX.length) : title;
  const jobs = await cronClient.listJobs(workspaceId);
  // The name has to match exactly, and the first job that bears it wins.
  const job = jobs.code === 0 ? jobs.data?.items.find((each) => each.name === name) : undefined;
  if (!job) return [];
  const runs = await cronClient.listRuns(workspaceId, job.id, MAX_RUNS);
  return (runs.code === 0 && runs.data?.items) || [];
}

/**
 * Compares the full title, prefix included, and returns all runs of the group that contains it,
 * even those with a different title.
 */
function runsWithTitle(title: string, sessions: SessionSummary[]): SessionSummary[] {
  const { scheduled } = listSections(sessions);
  return scheduled.find((job) => job.sessions.some((run) => run.title === title))?.sessions ?? [];
}

/** Newest first. The list that they come from has the session first in which the user wrote last. */
function startsOf(sessions: readonly SessionSummary[]) {
  // Sorting comes before cutting: of 35 sessions the 20 newest remain, not the first 20 of the
  // given order. The sort works on the new array from map, so the sessions passed in keep their
  // order.
  return sessions
    .map(({ id, time }) => ({ sessionId: id, start: dayjs(time?.created ?? time?.updated) }))
    .sort((a, b) => b.start.valueOf() - a.start.valueOf())
    .slice(0, MAX_RUNS);
}
