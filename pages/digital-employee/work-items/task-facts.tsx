/*
 * Shows where a task came from, when it was created and what it asks for. Tasks from feedback get
 * more facts and, if a log file belongs to them, a button that opens the log through the board.
 * The board also supplies the busy state that disables this button.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { useStore } from 'zustand';
import { textOrNone } from '../../shell/base/text-values.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { formatWorkItemTime, workItemSourceLabel } from '../model/work-item-labels.ts';
import { hasCachedFeedbackLog } from '../model/work-item-rules.ts';
import { ActionButton } from './action-button.tsx';
import { Fact, Facts, Section } from './sections.tsx';

/** The source and the description of a task. */
export function TaskFacts({ item, board }: { item: WorkItem; board: WorkItemBoard }) {
  const { t } = useTranslation();
  // The feedback fields are read from detail only when sourceType is feedback. The id is compared
  // with null, so an id of 0 is still shown, and a fileKey of mere spaces is trimmed to nothing
  // and brings up no log button.
  const { createdAt, description, detail, sourceType } = item;
  return (
    <>
      <Section title={t('halden.digitalEmployeeText.text088')}>
        <Facts>
          <Fact label={t('halden.digitalEmployeeText.text089')}>{workItemSourceLabel(item)}</Fact>
          <Fact label={t('halden.digitalEmployeeText.text090')}>{formatWorkItemTime(createdAt)}</Fact>
          {sourceType === 'feedback' && (
            <>
              <Fact label={t('halden.digitalEmployeeText.text091')}>
                {formatWorkItemTime(detail.feedbackCreateTime)}
              </Fact>
              {detail.feedbackId != null && (
                <Fact label={t('halden.digitalEmployeeText.text092')}>{detail.feedbackId}</Fact>
              )}
            </>
          )}
        </Facts>
        {sourceType === 'feedback' && textOrNone(detail.fileKey)?.trim() && <FeedbackLog item={item} board={board} />}
      </Section>
      <Section title={t('halden.digitalEmployeeText.text095')}>
        <p className="select-text whitespace-pre-wrap text-row wrap-anywhere">
          {description || <span className="text-ink-3">{t('halden.digitalEmployeeText.text096')}</span>}
        </p>
      </Section>
    </>
  );
}

function FeedbackLog({ item, board }: { item: WorkItem; board: WorkItemBoard }) {
  const { t } = useTranslation();
  // Selects the one field it needs, so other changes to the board's view do not render the button
  // again.
  const busy = useStore(board.view, (view) => view.busy);
  // Decides the button's text and whether the log's path is shown below it. The click makes the
  // same call in both cases.
  const cached = hasCachedFeedbackLog(item);
  return (
    <div className="mt-3">
      <ActionButton
        look="text"
        className="-ml-2.5 enabled:text-accent-ink"
        busy={busy}
        onClick={() => void board.openFeedbackLog(item.id)}
      >
        {t(cached ? 'halden.digitalEmployeeText.text093' : 'halden.digitalEmployeeText.text094')}
      </ActionButton>
      {cached && (
        <code className="block select-text text-cap text-ink-3 wrap-anywhere">{item.detail.feedbackLogPath}</code>
      )}
    </div>
  );
}
