/*
 * Lists the runs of a work item, each as a card with its number, status, links and branches. The
 * list takes the executions in the order in which the caller passes them and marks the one whose
 * id the item names as current. A click on a card's session button hands the root session id up
 * through onOpenSession, so opening the session is left to the caller.
 */
import type { WorkItem, WorkItemExecution } from '@velmor/shared/digital-employee/work-item';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { labelOf, workItemStatusClass, workItemStatusLabels } from '../model/work-item-labels.ts';
import { RequestLink } from './request-link.tsx';
import { Section } from './sections.tsx';

interface ExecutionHistoryProps {
  item: WorkItem;
  executions: readonly WorkItemExecution[];
  /**
   * Receives the root session id of the execution, not the id of the execution.
   */
  onOpenSession(sessionId: string): void;
}

/**
 * The item is needed only for its currentExecutionId; everything else on the cards comes from the
 * executions.
 */
export function ExecutionHistory({ item, executions, onOpenSession }: ExecutionHistoryProps) {
  const { t } = useTranslation();
  // An item that has not run yet gets no section at all, not even a title with a count of 0.
  if (executions.length === 0) return null;
  return (
    <Section
      title={t('halden.digitalEmployeeText.text118')}
      aside={`${t('halden.digitalEmployeeText.text119')} ${executions.length} ${t('halden.digitalEmployeeText.text120')}`}
    >
      <ol className="divide-y divide-line rounded-12 border border-line">
        {executions.map((execution) => (
          <ExecutionCard
            key={execution.id}
            execution={execution}
            current={execution.id === item.currentExecutionId}
            onOpenSession={onOpenSession}
          />
        ))}
      </ol>
    </Section>
  );
}

interface ExecutionCardProps {
  execution: WorkItemExecution;
  /**
   * Found by comparing ids, so no card is marked while the item's currentExecutionId is null.
   */
  current: boolean;
  onOpenSession(sessionId: string): void;
}

/**
 * The link and the session button appear independently of each other, each only if the execution
 * has the value it needs. RequestLink shows an address that does not start with http or https as
 * plain text.
 */
function ExecutionCard({ execution, current, onOpenSession }: ExecutionCardProps) {
  const { t } = useTranslation();
  const { executionNumber, status, reopenReason, sourceBranch, branchName, targetBranch, rootSessionId, mrUrl } =
    execution;
  // Pairs of label and branch name. A pair without a branch is skipped below, so an execution with
  // only a target branch shows one line.
  const branches = [
    [t('halden.digitalEmployeeText.text124'), sourceBranch],
    [t('halden.digitalEmployeeText.text125'), branchName],
    [t('halden.digitalEmployeeText.text126'), targetBranch],
  ] as const;
  return (
    <li className="px-4 py-3 text-row">
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <span className="tabular-nums">
          {t('halden.digitalEmployeeText.text121')} {executionNumber}{' '}
          {/* The English text is the plural that follows the total. */}
          <span className="en:hidden">{t('halden.digitalEmployeeText.text120')}</span>
        </span>
        <Badge tone={workItemStatusClass(status)}>{labelOf(workItemStatusLabels, status)}</Badge>
        {current && <span className="text-cap text-ink-3">{t('halden.digitalEmployeeText.text122')}</span>}
        <span className="ml-auto flex items-center gap-3">
          {mrUrl && <RequestLink url={mrUrl}>{t('halden.digitalEmployeeText.text075')}</RequestLink>}
          {rootSessionId && (
            <Button size="small" onClick={() => onOpenSession(rootSessionId)}>
              {t('halden.digitalEmployeeText.text127')}
            </Button>
          )}
        </span>
      </div>
      <div className="select-text text-ink-2 wrap-anywhere">
        {reopenReason && (
          <p className="mt-1 whitespace-pre-line">
            <span className="en:mr-1">{t('halden.digitalEmployeeText.text123')}</span>
            {reopenReason}
          </p>
        )}
        {branches.map(
          ([label, branch]) =>
            branch && (
              <p key={label} className="text-cap text-ink-3">
                <span className="en:mr-1">{label}</span>
                {branch}
              </p>
            ),
        )}
      </div>
    </li>
  );
}
