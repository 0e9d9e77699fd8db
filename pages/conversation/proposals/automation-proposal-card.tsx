/*
 * Shows a proposed automation in the conversation as a card, or as a link to the job once one
 * exists. The card looks for a job whose automationProposalId matches, first in the list from
 * useCronJobs, then in the reply to its own creation. Without a job, ProposalChoices calls convert
 * on drawing and again on a click, because the answer depends on the clock. Create sends the
 * resulting input to cronClient, while Adjust hands it to the editor, and both report the job
 * through onCreated, which turns the card into the link.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { CalendarClock, ChevronRight, CircleCheck, CirclePause, Clock, TriangleAlert } from 'lucide-react';
import { type ReactNode, useMemo, useReducer, useState } from 'react';
import type { AutomationPreset } from '../../extensions/model/cron/job-form.ts';
import { cronOfJob } from '../../extensions/model/cron/visual-schedule.ts';
import { cronClient } from '../../extensions/model/cron-client.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import type { AutomationProposal } from './automation-proposal.ts';
import { dismissedProposalIds, rememberDismissal } from './dismissed-proposals.ts';
import {
  buildProposalJobInput,
  cronOfSchedule,
  describeProposalSchedule,
  type ProposalConversion,
  proposalToJobDraft,
} from './proposal-schedule.ts';
import { useCronJobs } from './use-cron-jobs.ts';

const AutomationEditor = lazyView(
  async () => (await import('../../extensions/automations/automation-editor.tsx')).AutomationEditor,
);
const CronText = lazyView(async () => (await import('../../extensions/automations/cron-text.tsx')).CronText);

const CARD = 'w-full max-w-xl shrink-0 overflow-hidden rounded-12 border border-line';
const FOOTER = 'flex flex-wrap items-center justify-end gap-2 border-line border-t bg-surface-2 px-4 py-2.5';
const NOTE = 'min-w-40 flex-1 text-cap';

const openAutomations = () => dispatchWindowEvent('halden:openAutomations');

/** A plan of the agent, which the user creates, adjusts or dismisses. Once it is a job, a link to the job. */
export function AutomationProposalCard({ proposal }: { proposal: AutomationProposal }) {
  const { t, i18n } = useTranslation();
  const { proposalId, name, instructions } = proposal;
  const workspaceId = useHalden((halden) => halden.selectedWsId);
  // The selected id may be missing from the list of workspaces. Then useCronJobs gets undefined
  // and asks for nothing, and convert below refuses the plan.
  const isListed = useHalden((halden) => halden.workspaces.some(({ id }) => id === workspaceId));
  // Also for a plan that can no longer be created: a one-time plan whose time has passed may have its job.
  const { jobs } = useCronJobs(isListed ? workspaceId : undefined);
  // Bridges the time between the reply to a creation and the next refresh of the job list. Without
  // it the card would still offer Create for a plan that has just become a job.
  const [createdJob, setCreatedJob] = useState<CronJob>();
  // Holds the id rather than a flag, so a card that is given another proposal does not stay
  // hidden.
  const [dismissedId, setDismissedId] = useState<string>();
  // Storage is read once per proposal id, not on each drawing. A dismissal made on this card is
  // therefore seen through dismissedId, not here.
  const wasDismissed = useMemo(() => dismissedProposalIds().includes(proposalId), [proposalId]);

  const schedule = describeProposalSchedule(proposal.schedule, i18n.language, t);
  // The listed jobs come first, so once the list holds the job, its current name, schedule and
  // state win over the copy from the reply.
  const job = [...jobs, createdJob].find((each) => each?.automationProposalId === proposalId);
  if (job) {
    const cron = cronOfJob(job);
    // A plan for 09:30 each day gives "30 9 * * *". If its job now runs at 10:00, the two
    // expressions differ and the link shows the job's own time instead of the plan's.
    const isAdjusted = cron !== cronOfSchedule(proposal.schedule);
    return (
      <JobLink name={job.name} schedule={isAdjusted ? <CronText cron={cron} /> : schedule} enabled={job.enabled} />
    );
  }
  // This comes after the search for a job: a dismissed plan that has a job still shows the link.
  // The hooks of this component have run by now, so returning early is allowed.
  if (wasDismissed || dismissedId === proposalId) return null;

  const convert = (): ProposalConversion => {
    const conversion = proposalToJobDraft(proposal, workspaceId);
    // The plan's own reasons take precedence, and an unlisted workspace is reported for a plan
    // that could otherwise run.
    return conversion.supported && !isListed ? { supported: false, reason: 'workspace' } : conversion;
  };
  const dismiss = () => {
    rememberDismissal(proposalId);
    setDismissedId(proposalId);
  };
  return (
    <section aria-label={name} className={CARD}>
      <div className="flex gap-3 p-4">
        <span className="grid size-9 shrink-0 place-items-center rounded-8 bg-accent-soft text-accent-ink">
          <CalendarClock size={20} />
        </span>
        <div className="min-w-0 wrap-anywhere">
          <p className="text-cap text-ink-3">{t('halden.automations.proposal.localLabel')}</p>
          <h3 className="font-semibold text-ui">{name}</h3>
          <p className="mt-1 select-text whitespace-pre-line text-ink-2 text-row">{instructions}</p>
          <p className="mt-2 flex gap-1.5 text-row">
            <Clock size={14} className="mt-0.75 shrink-0 text-ink-2" />
            {schedule}
          </p>
        </div>
      </div>
      <ProposalChoices
        proposal={proposal}
        isNameTaken={jobs.some((each) => each.name === name.trim())}
        convert={convert}
        onCreated={setCreatedJob}
        onDismiss={dismiss}
      />
    </section>
  );
}

interface ProposalChoicesProps {
  proposal: AutomationProposal;
  /** Another job of the workspace has this name, as when the agent proposes a job again with a new time. */
  isNameTaken: boolean;
  /**
   * Must be worked out anew on every call: a one-time plan is supported before its minute and
   * unsupported after it.
   */
  convert(): ProposalConversion;
  onCreated(job: CronJob): void;
  onDismiss(): void;
}

function ProposalChoices({ proposal, isNameTaken, convert, onCreated, onDismiss }: ProposalChoicesProps) {
  const { t } = useTranslation();
  const [progress, setProgress] = useState<'idle' | 'creating' | 'failed'>('idle');
  // Undefined keeps the editor closed. Otherwise it holds the input as it was at the click, so
  // drawing the card again does not change what is passed to the editor.
  const [editing, setEditing] = useState<{ workspaceId: string; preset: AutomationPreset }>();
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const conversion = convert();
  const creating = progress === 'creating';

  /** The time of a one-time plan may have passed since the card was drawn. */
  function jobOfThisMoment() {
    const now = convert();
    if (!now.supported) {
      // The passing of time changes no state, so the buttons on screen may come from an older
      // conversion. Drawing again replaces them with the reason, and the click does nothing else.
      drawAgain();
      return undefined;
    }
    const preset = buildProposalJobInput(proposal, now.draft, t('halden.automations.proposal.description'));
    return { workspaceId: now.draft.workspaceId, preset };
  }

  async function create() {
    const wanted = jobOfThisMoment();
    if (!wanted) return;
    setProgress('creating');
    // A creation can fail in two ways: a rejected promise, which the catch logs and turns into
    // undefined, or a reply without data. Both end as "failed" below.
    const reply = await cronClient
      .createJob(wanted.workspaceId, wanted.preset)
      .catch((error) => void rendererLogger.warn('[Automations] Creating a proposed job failed', error));
    setProgress(reply?.data ? 'idle' : 'failed');
    if (reply?.data) onCreated(reply.data.job);
  }

  return (
    <div className={FOOTER}>
      {conversion.supported ? (
        <div className={NOTE}>
          {progress === 'failed' && (
            <p role="alert" className="text-bad">
              {t(`halden.automations.proposal.${isNameTaken ? 'nameTaken' : 'createFailed'}`)}
            </p>
          )}
          <p className="text-ink-3">{t('halden.automations.proposal.localNotice')}</p>
        </div>
      ) : (
        <p className={`${NOTE} flex gap-1.5 text-warn`}>
          <TriangleAlert size={14} className="mt-0.5 shrink-0" />
          {t(`halden.automations.proposal.unsupported.${conversion.reason}`, { timezone: proposal.schedule.timezone })}
        </p>
      )}
      <Button look="text" size="small" disabled={creating} onClick={onDismiss}>
        {t('halden.automations.proposal.dismiss')}
      </Button>
      {conversion.supported ? (
        <>
          <Button size="small" disabled={creating} onClick={() => setEditing(jobOfThisMoment())}>
            {t('halden.automations.proposal.adjust')}
          </Button>
          <Button look="primary" size="small" busy={creating} onClick={() => void create()}>
            {t(creating ? 'halden.automations.proposal.creating' : 'halden.automations.proposal.create')}
          </Button>
        </>
      ) : (
        <Button size="small" onClick={openAutomations}>
          {t('halden.automations.proposal.openPlans')}
        </Button>
      )}
      {editing && (
        <AutomationEditor
          {...editing}
          open
          mode="create"
          presentation="proposal"
          onSaved={onCreated}
          onClose={() => setEditing(undefined)}
        />
      )}
    </div>
  );
}

/**
 * Gets the name from the job, not the plan, since the user may have renamed it. The schedule is a
 * node because an adjusted one is drawn by CronText and an unchanged one is plain text.
 */
function JobLink({ name, schedule, enabled }: { name: string; schedule: ReactNode; enabled: boolean }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      aria-label={t('halden.automations.proposal.openCreated', { name })}
      onClick={openAutomations}
      className={`${CARD} flex items-center gap-3 px-4 py-2.5 text-left transition-colors hover:bg-hover`}
    >
      {enabled ? <CircleCheck className="shrink-0 text-ok" /> : <CirclePause className="shrink-0 text-ink-3" />}
      <span className="grid min-w-0 flex-1 grid-cols-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium text-ui">{name}</span>
          <span className="shrink-0">
            <Badge tone={enabled ? 'ok' : 'neutral'}>
              {t(enabled ? 'halden.automations.proposal.createdCompact' : 'halden.automations.proposal.pausedCompact')}
            </Badge>
          </span>
        </span>
        <span className="truncate text-cap text-ink-3">{schedule}</span>
      </span>
      <ChevronRight size={14} className="shrink-0 text-ink-3" />
    </button>
  );
}
