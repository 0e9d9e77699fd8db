/*
 * Shows where a work item's result is and how its merge request and pipeline stand, and offers to
 * remove its worktree. Most facts come from the item itself, while the blocked reason and the
 * regression flag are passed in by the caller. A click on the clean button first fetches the files
 * that would be lost, then puts a question to the user, and calls onCleanWorktree after a yes.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { useTranslation } from '../../shell/base/translation.ts';
import { checkResultLabels, labelOf } from '../model/work-item-labels.ts';
import { canCleanWorktree } from '../model/work-item-rules.ts';
import { ActionButton } from './action-button.tsx';
import { RequestLink } from './request-link.tsx';
import { Fact, Facts, Section } from './sections.tsx';
import { useQuestion } from './use-question.ts';

interface DeliveryFactsProps {
  item: WorkItem;
  blockedReason: string | null;
  /**
   * Only picks the label above the blocked reason, so it has no effect while blockedReason is
   * null.
   */
  regressionFailed: boolean;
  busy: boolean;
  /** The delivered files that are lost with the worktree; null after a failure. */
  readOnlyCopies(): Promise<string[] | null>;
  onCleanWorktree(): void;
}

/** An item's branch, commit, merge request and the reason why it is blocked. Renders nothing without any of them. */
export function DeliveryFacts(props: DeliveryFactsProps) {
  const { item, blockedReason, regressionFailed, busy, readOnlyCopies, onCleanWorktree } = props;
  const { t } = useTranslation();
  const ask = useQuestion();
  const { branchName, latestCommitSha, mrUrl, mrStatus, pipelineStatus } = item;
  // A merge request status or a pipeline status alone does not bring up the section. The clean
  // button is drawn inside it and so disappears with it.
  if (!latestCommitSha && !branchName && !mrUrl && !blockedReason) return null;

  const clean = t('halden.digitalEmployeeText.text104');
  const askToClean = async () => {
    // Read at each click and not while rendering, so the question lists the files as they are
    // reported at that moment.
    const files = await readOnlyCopies();
    // Null ends the action before any question is asked. An empty array is truthy, so it goes on
    // to a question without a file list.
    if (!files) return;
    // The names are joined into the text and split again below, so each file gets a paragraph of
    // its own.
    const warning = t('halden.employeeTaskActions.onlyCopies', { files: files.join('\n') });
    const details = files.length > 0 && (
      <div className="scrollbar-always mt-2 max-h-58 overflow-y-auto text-ink-2 wrap-anywhere">
        {warning.split('\n').map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
    );
    // The button's own label also serves as the label that confirms the question.
    ask(t('halden.digitalEmployeeText.text056'), clean, onCleanWorktree, details);
  };
  return (
    <Section title={t('halden.digitalEmployeeText.text097')}>
      <Facts>
        {blockedReason && (
          <Fact
            wide
            bad
            label={t(
              regressionFailed ? 'halden.employeeManagement.regressionFailed' : 'halden.digitalEmployeeText.text105',
            )}
          >
            {/* After a failed regression, the reason contains the output of all tests. */}
            <span className="block max-h-60 overflow-y-auto">{blockedReason}</span>
          </Fact>
        )}
        {branchName && (
          <Fact wide label={t('halden.digitalEmployeeText.text098')}>
            {branchName}
          </Fact>
        )}
        {latestCommitSha && (
          <Fact label={t('halden.digitalEmployeeText.text099')}>
            <code title={latestCommitSha} className="block truncate">
              {latestCommitSha}
            </code>
          </Fact>
        )}
        {mrUrl && (
          <Fact label="MR">
            <RequestLink url={mrUrl}>{t('halden.digitalEmployeeText.text100')}</RequestLink>
          </Fact>
        )}
        {mrStatus && (
          <Fact label={t('halden.digitalEmployeeText.text101')} bad={mrStatus === 'conflict'}>
            {mrStatus === 'conflict' ? t('halden.digitalEmployeeText.text102') : mrStatus}
          </Fact>
        )}
        {pipelineStatus && (
          <Fact label={t('halden.digitalEmployeeText.text103')} bad={pipelineStatus === 'failed'}>
            {labelOf(checkResultLabels, pipelineStatus)}
          </Fact>
        )}
      </Facts>
      {canCleanWorktree(item) && (
        <ActionButton className="mt-3 enabled:text-bad" busy={busy} onClick={() => void askToClean()}>
          {clean}
        </ActionButton>
      )}
    </Section>
  );
}
