import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { useHalden, waitsForUser } from '../../shell/state/halden-context.ts';
import { workItemStatusClass } from '../model/work-item-labels.ts';

interface WorkItemBadgeProps {
  item: Pick<WorkItemRow, 'status' | 'rootSessionId'>;
  statusName: string;
}

/** The status of a work item. One whose agent has asked the user something does not go on by itself, so it says that. */
export function WorkItemBadge({ item: { status, rootSessionId }, statusName }: WorkItemBadgeProps) {
  const { t } = useTranslation();
  const waiting = useHalden((state) => status === 'RUNNING' && rootSessionId && waitsForUser(state, rootSessionId));
  if (waiting) return <Badge tone="warn">{t('halden.automations.waitingForUser')}</Badge>;
  return <Badge tone={workItemStatusClass(status)}>{statusName}</Badge>;
}
