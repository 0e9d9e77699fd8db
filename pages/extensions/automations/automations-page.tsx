/*
 * Shows the jobs in a page with a title bar, a list and at most one overlay on top.
 * useAutomationJobs supplies the jobs, the loading and error state and refresh, which the toolbar,
 * the cards and the editor all use to bring the list up to date. Creating a job passes through two
 * overlays: the templates dialog sets a preset, or none for a custom job, and the editor then
 * takes its place. JobList chooses between the loading, failed, empty and filled views.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { CircleAlert, Clock, Plus, RefreshCw } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import type { AutomationPreset } from '../model/cron/job-form.ts';
import { AutomationEditor } from './automation-editor.tsx';
import { AutomationJobCard } from './automation-job-card.tsx';
import { AutomationRunHistory } from './automation-run-history.tsx';
import { AutomationTemplatesModal } from './automation-templates-modal.tsx';
import { useAutomationJobs } from './use-automation-jobs.ts';

/**
 * One value for all overlays, so two can never be open together and changing from one to the next
 * is a single update. The job of an edit or history overlay is the object from the moment of the
 * click. A later refresh of the list does not replace it.
 */
type Overlay =
  { kind: 'templates' } | { kind: 'create'; preset?: AutomationPreset } | { kind: 'edit' | 'history'; job: CronJob };

interface AutomationsPageProps {
  /** @public No control of the page calls it. */
  onClose?(): void;
}

/** The scheduled jobs of all workspaces, as a full page of the work mode. The work shell closes it. */
export function AutomationsPage(_: AutomationsPageProps) {
  const { t } = useTranslation();
  // refresh is split off because the rest is spread into JobList, which receives it under the name
  // onChanged.
  const { refresh, ...list } = useAutomationJobs();
  const [overlay, setOverlay] = useState<Overlay | null>(null);
  const close = () => setOverlay(null);
  // Shared by creating and editing. A save reloads the list in the background, and the editor does
  // not wait for that.
  const editor = { open: true, workspaceId: '', onClose: close, onSaved: () => void refresh() };

  return (
    <section aria-label={t('halden.automations.title')} className="flex h-full flex-col">
      <TitleBar className="border-line border-b">
        <h1 className="min-w-0 flex-1 truncate font-semibold text-ui">{t('halden.automations.title')}</h1>
        <Button
          className="no-drag"
          icon={<RefreshCw size={14} className={cn(list.loading && 'animate-spin')} />}
          disabled={list.loading}
          onClick={() => void refresh()}
        >
          {t('halden.automations.refresh')}
        </Button>
        <Button
          look="primary"
          className="no-drag"
          icon={<Plus size={14} />}
          onClick={() => setOverlay({ kind: 'templates' })}
        >
          {t('halden.automations.newJob')}
        </Button>
      </TitleBar>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <JobList
          {...list}
          onEdit={(job) => setOverlay({ kind: 'edit', job })}
          onShowHistory={(job) => setOverlay({ kind: 'history', job })}
          onChanged={refresh}
        />
      </div>

      <AutomationTemplatesModal
        open={overlay?.kind === 'templates'}
        onClose={close}
        onSelectTemplate={(preset) => setOverlay({ kind: 'create', preset })}
        onSelectCustom={() => setOverlay({ kind: 'create' })}
      />
      {overlay?.kind === 'create' && <AutomationEditor {...editor} mode="create" preset={overlay.preset} />}
      {overlay?.kind === 'edit' && <AutomationEditor {...editor} mode="edit" initial={overlay.job} />}
      {overlay?.kind === 'history' && (
        <AutomationRunHistory open job={overlay.job} workspaceId={overlay.job.workspaceId} onClose={close} />
      )}
    </section>
  );
}

/**
 * Derived from the hook's result and the card's props, so a change to either shows up here as a
 * type error instead of a silent mismatch. The job is left out because JobList supplies it for
 * each card.
 */
type JobListProps = Omit<ReturnType<typeof useAutomationJobs>, 'refresh'> &
  Omit<ComponentProps<typeof AutomationJobCard>, 'job'>;

function JobList({ jobs, loading, error, ...handlers }: JobListProps) {
  const { t } = useTranslation();
  // Only a load with nothing to show takes over the area. During a refresh the existing list
  // stays, and the spinning icon in the title bar is the sign of it.
  if (jobs.length === 0 && loading) {
    return (
      <div role="status" className="flex h-full items-center justify-center gap-2 text-ink-3 text-row">
        <Spinner />
        {t('common.loading')}
      </div>
    );
  }
  // An error has to be checked before the empty state, or a failed load would look as if there
  // were no jobs.
  if (jobs.length === 0) {
    return error ? (
      <EmptyState failed icon={CircleAlert} title={t('halden.automations.loadFailed')} description={error} />
    ) : (
      <EmptyState
        icon={Clock}
        title={t('halden.automations.noJobs')}
        description={t('halden.automations.noJobsDesc')}
      />
    );
  }
  // Here an error appears above the jobs instead of replacing them, so what was loaded remains
  // usable. The newest job comes first: createdAt 200 stands before 100. toSorted works on a copy,
  // which leaves the hook's array as it is. The key joins workspace and slug, so equal slugs in
  // two workspaces do not clash.
  return (
    <div className="mx-auto w-full max-w-4xl p-4 sm:p-6">
      {error && (
        <p
          role="alert"
          className="mb-4 select-text whitespace-pre-line rounded-8 bg-bad-soft px-3 py-2 text-bad text-row"
        >
          {error}
        </p>
      )}
      <ul className="divide-y divide-line rounded-12 border border-line">
        {jobs
          .toSorted((a, b) => b.createdAt - a.createdAt)
          .map((job) => (
            <AutomationJobCard key={`${job.workspaceId} ${job.slug}`} job={job} {...handlers} />
          ))}
      </ul>
      <p className="mt-3 text-cap text-ink-3">
        {t('halden.automations.onlyWhileOpen', {
          setting: t('settings.closeBehavior.label'),
          choice: t('settings.closeBehavior.tray'),
        })}
      </p>
    </div>
  );
}
