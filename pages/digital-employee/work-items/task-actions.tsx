/*
 * Turns the actions that workItemActions allows for a task into buttons. The rules decide which
 * buttons appear and in what order, and a table connects each action to the caller's callback.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { useTranslation } from '../../shell/base/translation.ts';
import { type WorkItemAction, workItemActions } from '../model/work-item-rules.ts';
import { ActionButton } from './action-button.tsx';

interface TaskActionsProps {
  task: WorkItem;
  busy: boolean;
  onStart(id: string): void;
  onContinue(id: string): void;
  onRetry(id: string): void;
  onReopen(): void;
  onStatus(id: string, status: 'READY' | 'CANCELLED'): void;
  /**
   * Counts as true when the caller leaves it out.
   */
  gitRepository?: boolean;
  sessionDeleted?: boolean;
}

/** The actions that are possible for an item at the moment. */
export function TaskActions(props: TaskActionsProps) {
  const { task, busy, onStart, onContinue, onRetry, onReopen, onStatus, gitRepository = true, sessionDeleted } = props;
  const { t } = useTranslation();
  // The Record type requires an entry for each WorkItemAction, so a new action does not compile
  // without a handler here.
  const run: Record<WorkItemAction, () => void> = {
    execute: () => onStart(task.id),
    continue: () => onContinue(task.id),
    retry: () => onRetry(task.id),
    reopen: onReopen,
    ready: () => onStatus(task.id, 'READY'),
    // Cancelling is a change of status like ready and goes through the same callback.
    cancelTask: () => onStatus(task.id, 'CANCELLED'),
  };
  // The action's name also forms the translation key: retry reads
  // halden.employeeTaskActions.retry. A new action therefore needs a text under its own name.
  return (
    <div className="flex flex-wrap gap-2 empty:hidden">
      {workItemActions(task, gitRepository, sessionDeleted).map((action) => (
        <ActionButton
          key={action}
          size="normal"
          look={action === 'execute' || action === 'continue' ? 'primary' : 'plain'}
          className={action === 'cancelTask' ? 'enabled:text-bad' : undefined}
          busy={busy}
          onClick={run[action]}
        >
          {t(`halden.employeeTaskActions.${action}`)}
        </ActionButton>
      ))}
    </div>
  );
}
