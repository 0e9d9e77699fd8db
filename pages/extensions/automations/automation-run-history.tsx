/*
 * Shows runs in a drawer, either those of an existing job or those known only by their sessions.
 * Both exported components share HistoryDrawer for the frame and RunList for the rows. For an
 * existing job, RunsOfJob stands between them: it gets the runs from useRuns, which loads them
 * from the host and loads again when a run of that job starts or finishes. Opening a session from
 * a row closes the drawer, but only if the session could be opened.
 */
import { type CronJob, type CronRun, NO_SESSION } from '@velmor/shared/actions/cron';
import { Drawer } from 'antd';
import dayjs from 'dayjs';
import { History, Play, X } from 'lucide-react';
import { type MouseEvent, type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useReturnFocus } from '../../shell/kit/return-focus.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import type { SessionSummary } from '../../work-area/model/session-summary.ts';
import { formatRunDuration } from '../model/cron/run-texts.ts';
import { cronClient } from '../model/cron-client.ts';
import { runJobNow } from './job-commands.ts';
import { openRunSession } from './open-run-session.ts';
import { RunStatusBadge } from './run-status-badge.tsx';

/**
 * Sent with each request for runs. The drawer has no control for loading more.
 */
const MAX_RUNS = 50;

/** A run, or only the session that is left of one. */
type ListedRun = Pick<CronRun, 'id' | 'sessionId'> & Partial<CronRun>;

interface AutomationRunHistoryProps {
  open: boolean;
  job: CronJob;
  workspaceId: string;
  onClose(): void;
}

/** A drawer with the recent runs of one job. Each opens its session. */
export function AutomationRunHistory({ open, job, workspaceId, onClose }: AutomationRunHistoryProps) {
  const { t } = useTranslation();
  const [starting, setStarting] = useState(false);
  const runNow = ({ detail }: MouseEvent) => {
    // The second click of a double click would start the job again.
    if (detail > 1) return;
    // The button is busy only until the host has answered the start request. The new run is not
    // added here: it reaches the list through the cron:runStarted event that useRuns follows.
    setStarting(true);
    void runJobNow(workspaceId, job.id).finally(() => setStarting(false));
  };
  const runButton = (
    <Button size="small" icon={<Play size={14} />} busy={starting} onClick={runNow}>
      {t('halden.automations.runNow')}
    </Button>
  );
  // The key makes RunsOfJob start afresh for another job or workspace. Without it, useRuns would
  // go on showing the previous job's runs until the new ones arrive, because it keeps its last
  // list during a load.
  return (
    <HistoryDrawer open={open} name={job.name} action={runButton} onClose={onClose}>
      <RunsOfJob key={`${workspaceId} ${job.id}`} workspaceId={workspaceId} jobId={job.id} onOpened={onClose} />
    </HistoryDrawer>
  );
}

interface PastRunSessionsProps {
  name: string;
  workspaceId: string;
  sessions: SessionSummary[];
  onClose(): void;
}

/** The same drawer for runs whose job was deleted, renamed or moved since: their sessions are all that leads to them. */
export function PastRunSessions({ name, workspaceId, sessions, onClose }: PastRunSessionsProps) {
  // The session id serves as the row's id too, as no run id is left. With no created time the
  // updated one is taken, and with neither the row shows just its link. Status is absent, so
  // RunList leaves out the badge and the duration.
  const runs = sessions.map(({ id, time }) => ({ id, sessionId: id, startedAt: time?.created ?? time?.updated }));
  // Open for as long as it is mounted, so the parent has to stop rendering it in onClose.
  return (
    <HistoryDrawer open name={name} onClose={onClose}>
      <RunList workspaceId={workspaceId} runs={runs} onOpened={onClose} />
    </HistoryDrawer>
  );
}

interface HistoryDrawerProps {
  open: boolean;
  name: string;
  /**
   * Left out for past sessions, where there is no job to start.
   */
  action?: ReactNode;
  children: ReactNode;
  onClose(): void;
}

function HistoryDrawer({ open, name, action, children, onClose }: HistoryDrawerProps) {
  const { t } = useTranslation();
  // The drawer first focuses an element outside its dialog, so Escape would also close the page below.
  useEscape(open, onClose);
  useReturnFocus();
  const buttons = (
    <div className="ml-3 flex items-center gap-2">
      {action}
      <IconButton title={t('common.close')} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  );
  // destroyOnHidden unmounts the children once the drawer is hidden, which ends their event
  // subscriptions and drops the loaded runs. The next opening therefore begins with a fresh load.
  // The drawer's own close icon is off because the buttons in extra include one.
  return (
    <Drawer
      open={open}
      size={480}
      title={t('halden.automations.historyOf', { name })}
      extra={buttons}
      closable={false}
      destroyOnHidden
      mask={{ blur: false }}
      onClose={onClose}
      rootClassName="no-drag"
      classNames={{ section: 'bg-surface', header: 'h-14 flex-none py-0 pr-3 pl-5', title: 'truncate', body: 'p-0' }}
    >
      {children}
    </Drawer>
  );
}

function RunsOfJob({ workspaceId, jobId, onOpened }: { workspaceId: string; jobId: string; onOpened(): void }) {
  const { t } = useTranslation();
  const runs = useRuns(workspaceId, jobId);
  // Null and an empty list mean different things: no answer yet shows the spinner, an answer
  // without runs shows the empty state.
  if (!runs) return <CenteredSpinner />;
  if (runs.length === 0) return <EmptyState icon={History} title={t('halden.automations.noHistory')} />;
  return <RunList workspaceId={workspaceId} runs={runs} onOpened={onOpened} />;
}

function RunList({ workspaceId, runs, onOpened }: { workspaceId: string; runs: ListedRun[]; onOpened(): void }) {
  const { t } = useTranslation();
  const halden = useHaldenStore();
  // Session id of the row being opened. One value for the whole list: while it is set all session
  // buttons are disabled, and only the matching row shows a spinner.
  const [openingId, setOpeningId] = useState<string | null>(null);

  async function openSession(sessionId: string) {
    setOpeningId(sessionId);
    // The id is cleared on success, refusal and error alike, so the buttons become usable again.
    // If the session could not be opened, the drawer stays and the user can try another run.
    if (await openRunSession(halden, workspaceId, sessionId).finally(() => setOpeningId(null))) onOpened();
  }

  // Each part of a row depends on its own data, since a ListedRun guarantees only its ids. The
  // duration needs both a status and a start, and a run that has not finished passes an undefined
  // finishedAt. NO_SESSION is a marker rather than an id, so such a run gets no link.
  return (
    <ul className="divide-y divide-line px-5">
      {runs.map(({ id, status, startedAt, finishedAt, error, sessionId }) => (
        <li key={id} className="grid grid-cols-1 justify-items-start gap-1.5 py-3 text-row">
          <div className="flex w-full items-center gap-2 tabular-nums">
            {status && <RunStatusBadge status={status} sessionId={sessionId} />}
            {startedAt && <span className="flex-1">{dayjs(startedAt).format('YYYY/MM/DD HH:mm:ss')}</span>}
            {status && startedAt && (
              <span className="text-cap text-ink-3">{formatRunDuration(startedAt, finishedAt)}</span>
            )}
          </div>
          {error && (
            <p title={error} className="line-clamp-3 select-text text-bad wrap-anywhere">
              {t('halden.automations.runError', { msg: error })}
            </p>
          )}
          {sessionId && sessionId !== NO_SESSION && (
            <button
              type="button"
              disabled={openingId !== null}
              onClick={() => void openSession(sessionId)}
              className="flex items-center gap-1.5 rounded-4 text-accent-ink enabled:hover:underline disabled:text-off"
            >
              {t('halden.automations.viewSession')}
              {openingId === sessionId && <Spinner size={14} />}
            </button>
          )}
        </li>
      ))}
    </ul>
  );
}

/** Null until the first answer. During a reload, and after one that failed, the last list stays. */
function useRuns(workspaceId: string, jobId: string): CronRun[] | null {
  const [runs, setRuns] = useState<CronRun[] | null>(null);
  // Number of the newest load. It is a ref because changing it must not cause a render.
  const latestLoad = useRef(0);
  const load = useCallback(async () => {
    const thisLoad = ++latestLoad.current;
    const { data } = await cronClient.listRuns(workspaceId, jobId, MAX_RUNS);
    // Drops answers that were overtaken. If load 1 is still waiting when an event starts load 2,
    // and 2 answers first, then 1 arrives with 1 !== 2 and cannot replace the newer list. An
    // answer without data keeps the list from before, or gives an empty one on the first load,
    // which ends the spinner.
    if (thisLoad === latestLoad.current) setRuns((before) => data?.items ?? before ?? []);
  }, [workspaceId, jobId]);
  // Runs on mount and whenever the workspace or job changes, as load changes with them. The void
  // keeps the promise from being returned to React, which expects a cleanup function or nothing.
  useEffect(() => void load(), [load]);

  // Events about other jobs are ignored. The run in the event is not merged into the list. The
  // whole list is loaded again, so its order and length remain the host's decision.
  const follow = ({ run }: { run: CronRun }) => run.jobId === jobId && void load();
  useHubEvent('cron:runStarted', follow);
  useHubEvent('cron:runFinished', follow);
  return runs;
}
