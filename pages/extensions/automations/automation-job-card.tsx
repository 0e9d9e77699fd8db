/*
 * Renders one scheduled job as a list row with its schedule, workspace, output and last run, plus
 * the controls that act on it. The card hands its props on to JobControls, which sends switch,
 * start and delete to the job commands and leaves editing and history to the parent through
 * callbacks. The row holds no copy of the job: after a successful switch or deletion it calls
 * onChanged, and the new state arrives through the job prop. Memoization by content keeps
 * unchanged rows from rendering again when the list is reloaded.
 */
import { Switch } from 'antd';
import { CirclePlay, Clock, History, SquarePen, Trash2 } from 'lucide-react';
import { type MouseEvent, memo, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { cronToText, formatLastRunTime, outputOfJob } from '../model/cron/run-texts.ts';
import { cronOfJob } from '../model/cron/visual-schedule.ts';
import { deleteJob, runJobNow, toggleJob } from './job-commands.ts';
import { RunStatusBadge } from './run-status-badge.tsx';
import type { ListedJob } from './use-automation-jobs.ts';

interface AutomationJobCardProps {
  job: ListedJob;
  /**
   * Not compared by showsTheSame, so a card may go on calling the function of an earlier render.
   * It has to work from the job it is given and must not read changing state of the parent.
   */
  onEdit(job: ListedJob): void;
  onShowHistory(job: ListedJob): void;
  /** Resolves when the list shows the change. */
  onChanged(): Promise<void>;
}

export const AutomationJobCard = memo(function AutomationJobCard(props: AutomationJobCardProps) {
  const { job } = props;
  const { t } = useTranslation();
  // With content-visibility the browser skips layout and painting of rows outside the viewport.
  // The intrinsic size of 6.5rem stands in for the height of a row that was not rendered yet,
  // which keeps the scrollbar roughly right.
  return (
    <li className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-2 px-4 py-3 [contain-intrinsic-size:auto_6.5rem] [content-visibility:auto]">
      <Clock className={cn('mt-1.5', job.enabled ? 'text-ink-2' : 'text-off')} />
      <div className={cn('grid grid-cols-1 gap-1', job.enabled ? 'text-ink-2' : 'text-ink-3')}>
        <div className="flex items-center gap-2 max-sm:flex-wrap">
          <h2
            title={job.name}
            className={cn('truncate font-medium text-ui max-sm:w-full', job.enabled && 'text-ink-1')}
          >
            {job.name}
          </h2>
          {job.lastRunStatus && <RunStatusBadge status={job.lastRunStatus} sessionId={job.lastRunSessionId} />}
          <JobControls {...props} />
        </div>
        <p className="line-clamp-2 text-row wrap-anywhere">{job.prompt}</p>
        <p className="flex flex-wrap gap-x-4 text-cap text-ink-3 wrap-anywhere">
          <span>{cronToText(cronOfJob(job))}</span>
          <span>{`${t('halden.automations.workspaceLabel')}: ${job.workspaceName}`}</span>
          <span>{`${t('halden.automations.outputLabel')}: ${outputOfJob(job)}`}</span>
          {job.lastRunAt !== undefined && (
            <span className="tabular-nums">{`${t('halden.automations.lastRunLabel')}: ${formatLastRunTime(job.lastRunAt)}`}</span>
          )}
        </p>
      </div>
    </li>
  );
}, showsTheSame);

/** Every refresh creates new objects for all jobs, so they are compared by content. */
function showsTheSame(a: AutomationJobCardProps, b: AutomationJobCardProps): boolean {
  // The page passes new onEdit and onShowHistory arrows on each render, so comparing them would
  // make the memo useless. onChanged is compared by identity, so rows are skipped only while the
  // parent keeps passing the same function.
  return a.onChanged === b.onChanged && JSON.stringify(a.job) === JSON.stringify(b.job);
}

function JobControls({ job, onEdit, onShowHistory, onChanged }: AutomationJobCardProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  // Two separate flags, since a switch and a start can be under way at once and each must end only
  // its own busy display.
  const [switching, setSwitching] = useState(false);
  const [starting, setStarting] = useState(false);

  const toggle = (enabled: boolean) => {
    setSwitching(true);
    // The switch is controlled by job.enabled, so it moves only once the reloaded job arrives.
    // Waiting for onChanged keeps it in its loading state until then. A refused or failed toggle
    // resolves to false, skips the reload and leaves the switch where it was.
    void toggleJob(job, enabled)
      .then((done) => (done ? onChanged() : undefined))
      .finally(() => setSwitching(false));
  };
  const runNow = ({ detail }: MouseEvent) => {
    // The job often starts before the second click of a double click, which would start it again on the same files.
    if (detail > 1) return;
    // A click by keyboard has detail 0 and a first mouse click 1, so both get here. While starting
    // is true the button has no click handler.
    setStarting(true);
    void runJobNow(job.workspaceId, job.id).finally(() => setStarting(false));
  };
  // The list mixes the jobs of several workspaces, so the name alone may not tell which job is
  // about to go.
  const place = `${t('halden.automations.workspaceLabel')}: ${job.workspaceName}`;
  const askToDelete = () =>
    confirm({
      danger: true,
      title: t('halden.automations.deleteJob'),
      description: t('halden.automations.deleteConfirm', { name: job.name }),
      details: <p className="mt-2 text-ink-2 wrap-anywhere">{place}</p>,
      confirmText: t('common.delete'),
      async onConfirm() {
        // The confirm dialog is given the outcome of the deletion. The reload is started but not
        // awaited, so the dialog's answer does not depend on how long the list takes.
        const deleted = await deleteJob(job);
        if (deleted) void onChanged();
        return deleted;
      },
    });

  return (
    <div className="-mr-1.5 ml-auto flex shrink-0 items-center gap-0.5">
      <Switch
        size="small"
        className="mr-2"
        aria-label={`${t('common.enable')} ${job.name}`}
        checked={job.enabled}
        loading={switching}
        onChange={toggle}
      />
      <IconButton size={28} title={t('common.edit')} onClick={() => onEdit(job)}>
        <SquarePen size={14} />
      </IconButton>
      <IconButton size={28} title={t('halden.automations.runHistory')} onClick={() => onShowHistory(job)}>
        <History size={14} />
      </IconButton>
      <IconButton
        size={28}
        title={t('halden.automations.runNow')}
        // Not disabled: that would take the keyboard's focus away.
        aria-busy={starting}
        onClick={starting ? undefined : runNow}
      >
        {starting ? <Spinner size={14} /> : <CirclePlay size={14} />}
      </IconButton>
      <IconButton size={28} title={t('common.delete')} className="enabled:hover:text-bad" onClick={askToDelete}>
        <Trash2 size={14} />
      </IconButton>
    </div>
  );
}
