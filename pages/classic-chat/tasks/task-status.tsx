/*
 * Gives each task status a label, badge colours and an icon, and draws them either as a bare mark
 * in lists or as a badge with text. Both components read the same table, so a status has the same
 * name in either form. The icon is a function of the place because some statuses look different in
 * the sidebar, the search and the badge. The `Record` type makes a status without an entry a
 * compile error.
 */
import type { WorkTaskStatus } from '@velmor/shared/actions/work-task';
import { CircleAlert, CircleCheck, CircleX, Clock, Pause, Square } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';

type Place = 'row' | 'search' | 'badge';

interface StatusLook {
  label: Extract<MessageKey, `work.taskStatus.${string}`>;
  /** The colours of the badge in the task's header. */
  badge: string;
  /**
   * May give null. The mark then has no icon, yet its element keeps the label and the tooltip.
   */
  mark(place: Place): ReactNode;
}

const STATUS_LOOKS: Record<WorkTaskStatus, StatusLook> = {
  pending: {
    label: 'work.taskStatus.pending',
    badge: 'bg-warn-soft text-warn',
    // In the badge neither condition holds, so the icon brings no colour of its own and takes that
    // of the badge.
    mark: (place) => <Clock className={cn(place === 'row' && 'text-dot-run', place === 'search' && 'text-ink-3')} />,
  },
  running: {
    label: 'work.taskStatus.running',
    badge: 'bg-accent-soft text-accent-ink',
    mark: () => <Spinner size={14} />,
  },
  completed: {
    label: 'work.taskStatus.completed',
    badge: 'bg-ok-soft text-ok',
    mark: () => <CircleCheck className="text-ok" />,
  },
  failed: {
    label: 'work.taskStatus.failed',
    badge: 'bg-bad-soft text-bad',
    mark: () => <CircleX className="text-bad" />,
  },
  cancelled: {
    label: 'work.taskStatus.stopped',
    badge: 'bg-surface-3 text-ink-2',
    mark: (place) => (place === 'search' ? <CircleAlert className="text-warn" /> : <Square className="text-ink-3" />),
  },
  paused: {
    label: 'work.taskStatus.stopped',
    badge: 'bg-surface-3 text-ink-2',
    // Shares its label with the cancelled status, so in the sidebar only the icon tells the two
    // apart: a pause sign here, a square there. In the badge they look the same.
    mark: (place) =>
      ({ row: <Pause className="text-ink-3" />, badge: <Square className="text-ink-3" />, search: null })[place],
  },
};

/** A task's state as an icon, with its name for screen readers. */
export function TaskStatusMark({ status, place }: { status: WorkTaskStatus; place: Exclude<Place, 'badge'> }) {
  const { t } = useTranslation();
  const { label, mark } = STATUS_LOOKS[status];
  return (
    <span role="img" aria-label={t(label)} title={t(label)} className="shrink-0 [&>svg]:size-3.5">
      {mark(place)}
    </span>
  );
}

/**
 * The child selectors outweigh the classes on the icon itself, so the check mark of a completed
 * task takes the badge's size and text colour. The role lets screen readers announce a change of
 * status.
 */
export function TaskStatusBadge({ status }: { status: WorkTaskStatus }) {
  const { t } = useTranslation();
  const { label, badge, mark } = STATUS_LOOKS[status];
  return (
    <span
      role="status"
      className={cn(
        'flex h-5.5 shrink-0 items-center gap-1 rounded-full px-2 text-cap [&>svg]:size-3 [&>svg]:text-current',
        badge,
      )}
    >
      {mark('badge')}
      {t(label)}
    </span>
  );
}
