/*
 * Turns the session's status into a small pill, with an icon for idle and a spinner for work in
 * progress. The text is visible only while the session is stopping; otherwise it is there for
 * screen readers and as a tooltip.
 */
import { Check } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import type { SessionStatus } from '../model/runtime/message-model.ts';

/**
 * The minimum width equals the height, so a lone icon gets a circle, and text stretches it to a
 * pill.
 */
const PILL = 'flex h-5.5 min-w-5.5 shrink-0 items-center justify-center gap-1 rounded-full text-cap';

/** Whether the session is idle, working or stopping. A retry shows in the conversation instead. */
export function SessionStatusBadge({ status }: { status?: SessionStatus | null }) {
  const { t } = useTranslation();
  // A missing status counts as idle.
  switch (status?.type ?? 'idle') {
    case 'idle':
      return (
        <span role="status" title={t('halden.idle')} className={cn(PILL, 'bg-ok-soft text-ok')}>
          <Check size={14} />
          <span className="sr-only">{t('halden.idle')}</span>
        </span>
      );
    case 'busy':
    case 'preparing':
      return (
        <span role="status" title={t('statusLabel.working')} className={cn(PILL, 'bg-accent-soft')}>
          <Spinner size={12} />
          <span className="sr-only">{t('statusLabel.working')}</span>
        </span>
      );
    case 'aborting':
      return (
        <span role="status" className={cn(PILL, 'bg-warn-soft px-2 text-warn')}>
          <Spinner size={12} className="text-current" />
          {t('statusLabel.aborting')}
        </span>
      );
    case 'retry':
      return null;
  }
}
