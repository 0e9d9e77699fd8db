/*
 * Shows a timeline of the events that milestonesOf picks from an item's history. The outer
 * component chooses between the spinner and the list, and each entry gets its label, new status,
 * description and time from the event and the model's helpers.
 */
import type { WorkItemEvent } from '@velmor/shared/digital-employee/work-item';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { describeWorkItemEvent, milestonesOf, workItemEventLabel } from '../model/work-item-events.ts';
import { formatWorkItemTime, labelOf, workItemStatusLabels } from '../model/work-item-labels.ts';
import { Section } from './sections.tsx';

/** The latest events of an item that matter to the user. Null while they are being read. */
export function MilestoneList({ events }: { events: readonly WorkItemEvent[] | null }) {
  // Null and an empty array differ here: null shows the spinner, an empty array the text that
  // there is nothing to list.
  const { t } = useTranslation();
  return (
    <Section title={t('halden.digitalEmployeeText.text128')} aside={t('halden.digitalEmployeeText.text129')}>
      {events ? <Milestones milestones={milestonesOf(events)} /> : <CenteredSpinner />}
    </Section>
  );
}

function Milestones({ milestones }: { milestones: readonly WorkItemEvent[] }) {
  const { t } = useTranslation();
  // Tests the picked events, so the text also appears when events exist but none of them was
  // picked.
  if (milestones.length === 0) return <p className="text-ink-3 text-row">{t('halden.digitalEmployeeText.text130')}</p>;
  return (
    <ol className="select-text text-row">
      {milestones.map((event) => (
        <Milestone key={event.id} event={event} />
      ))}
    </ol>
  );
}

function Milestone({ event }: { event: WorkItemEvent }) {
  const { eventType, toStatus, createdAt } = event;
  // May be empty, and then the paragraph is left out. The description of an edit is shown in a
  // neutral colour, that of any other event as an error.
  const description = describeWorkItemEvent(event);
  // The dot and the line to the next entry are pseudo-elements; the last entry hides its line.
  return (
    <li
      className={cn(
        'relative pb-3 pl-5 last:pb-0 before:absolute before:top-1.75 before:left-0.5 before:size-1.75 before:rounded-full before:bg-control',
        'after:absolute after:top-4.5 after:-bottom-1 after:left-1.25 after:w-px after:bg-line-2 last:after:hidden',
      )}
    >
      <p>
        {workItemEventLabel(eventType)}
        {toStatus && ` · ${labelOf(workItemStatusLabels, toStatus)}`}
      </p>
      {description && (
        <p
          className={cn(
            'whitespace-pre-line wrap-anywhere',
            eventType === 'work_item.edited' ? 'text-ink-2' : 'text-bad',
          )}
        >
          {description}
        </p>
      )}
      <p className="text-cap text-ink-3 tabular-nums">{formatWorkItemTime(createdAt)}</p>
    </li>
  );
}
