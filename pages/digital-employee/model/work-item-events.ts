/*
 * Turns the recorded events of a work item into what a person reads: a label, a short description,
 * a list of milestones and the reason for a block. Events are expected in order of time, oldest
 * first, and the functions search from the end to find the newest. Payloads have no fixed shape,
 * so their fields are read through helpers instead of being trusted to exist. The reason for a
 * block builds on the same description that a single event gets.
 */
import type { WorkItem, WorkItemEvent } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { textList, textOrNone } from '../../shell/base/text-values.ts';
import { i18n, type MessageKey } from '../../shell/base/translation.ts';
import { labelOf } from './work-item-labels.ts';
import { hasEnded } from './work-item-rules.ts';

const MAX_MILESTONES = 12;

/** The event types that the pages show. The others only appear in the log. */
const eventTypeLabels: Readonly<Record<string, MessageKey>> = {
  'work_item.created': 'halden.digitalEmployeeText.text036',
  'work_item.edited': 'halden.digitalEmployeeText.text037',
  'work_item.reopened': 'halden.digitalEmployeeText.text038',
  'status.changed': 'halden.digitalEmployeeText.text039',
  'work_item.session_deleted': 'halden.digitalEmployeeText.text040',
  'work_item.settlement_failed': 'halden.digitalEmployeeText.text041',
  'merge_request.created': 'halden.digitalEmployeeText.text042',
  'merge_request.found': 'halden.digitalEmployeeText.text043',
  'merge_request.status_synced': 'halden.digitalEmployeeText.text044',
  'merge_request.retry_failed': 'halden.digitalEmployeeText.text045',
  'merge_request.sync_failed': 'halden.digitalEmployeeText.text046',
  'work_item.report_completed': 'halden.digitalEmployeeText.text047',
  'session.error': 'halden.digitalEmployeeText.text048',
  'capability.learning_proposed': 'halden.digitalEmployeeLearning.events.proposed',
  'capability.learning_approved': 'halden.digitalEmployeeLearning.events.approved',
  'capability.learning_rejected': 'halden.digitalEmployeeLearning.events.rejected',
  'capability.learning_auto_approved': 'halden.digitalEmployeeLearning.events.auto_approved',
  'capability.learning_revised': 'halden.digitalEmployeeLearning.events.revised',
  'work_item.delivery_accepted': 'halden.digitalEmployeeRelease.accept',
  'feedback_log.downloaded': 'halden.digitalEmployeeText.text049',
  'feedback_log.cache_attached': 'halden.digitalEmployeeText.text050',
  'feedback_log.download_failed': 'halden.digitalEmployeeText.text051',
};

/**
 * Taken from the labels, so giving a type a label also makes it a milestone.
 */
const displayedEventTypes: readonly string[] = Object.keys(eventTypeLabels);

/**
 * A field without an entry here appears under its raw name, as 'dueDate' does.
 */
const editedFieldLabels: Readonly<Record<string, MessageKey>> = {
  title: 'halden.digitalEmployeeText.text194',
  description: 'halden.digitalEmployeeText.text095',
  priority: 'halden.digitalEmployeeText.text134',
  deliveryMode: 'halden.digitalEmployeeText.text136',
};

export const workItemEventLabel = (eventType: string): string => labelOf(eventTypeLabels, eventType);

/** The latest events of the types that the pages show, newest first. */
export function milestonesOf(events: readonly WorkItemEvent[]): WorkItemEvent[] {
  // Filtering comes before the cut, so hidden events take none of the twelve places. The reversal
  // works on the new array and leaves the caller's list in its order.
  return events
    .filter(({ eventType }) => displayedEventTypes.includes(eventType))
    .slice(-MAX_MILESTONES)
    .reverse();
}

/** What an event says beside its label: which fields an edit changed, or why something failed. */
export function describeWorkItemEvent(event: WorkItemEvent | null | undefined): string | null {
  const payload = fieldsOf(event?.payload);
  if (event?.eventType === 'work_item.edited') {
    // The fields ['title', 'dueDate'] become the label of the title and the raw 'dueDate', joined
    // by '、'. An edit that names no fields falls through to the message below.
    const fields = textList(payload.fields).map((field) => labelOf(editedFieldLabels, field));
    const value = fields.filter(Boolean).join('、');
    if (value) return i18n.t('halden.digitalEmployeeText.text195', { value });
  }
  const error = fieldsOf(fieldsOf(payload.properties).error);
  // The payload's own message wins, then the nested one in error.data, then that of the error
  // itself. Only null or undefined passes on to the next; an empty message ends the search and
  // gives null.
  const message = payload.message ?? fieldsOf(error.data).message ?? error.message;
  return textOrNone(message)?.trim() || null;
}

export function isSessionDeleted({ rootSessionId }: WorkItem, events: readonly WorkItemEvent[]): boolean {
  // Only the item's root session counts; the deletion of a session with another id does not.
  return events.some(({ eventType, actorId }) => eventType === 'session.deleted' && actorId === rootSessionId);
}

/** Why an item is blocked: the reason in its own record, or else the one in its events, which are sorted by time. */
export function workItemBlockedReason(
  item: WorkItem | null | undefined,
  events: readonly WorkItemEvent[],
): string | null {
  // An ended item gives no reason, even if an old error is still on its record.
  if (!item || hasEnded(item)) return null;
  const error = textOrNone(item.error)?.trim();
  // An error on the record counts in any status that has not ended, such as READY after a failed
  // start. Without one, only a blocked item is worth a search through its events.
  if (error || item.status !== 'BLOCKED') return error || null;

  const newestFirst = events.toReversed();
  for (const event of newestFirst) {
    const description = describeWorkItemEvent(event);
    if (description) return description;
  }
  // Reached when no event describes itself. The newest move to BLOCKED may still carry a bare
  // reason, such as 'session_missing'.
  const blocking = newestFirst.find(({ toStatus }) => toStatus === 'BLOCKED');
  return textOrNone(fieldsOf(blocking?.payload).reason) ?? null;
}

/** Whether an item is blocked by its regression. The reason is then only what the command has printed. */
export function hasFailedRegression({ status }: WorkItem, events: readonly WorkItemEvent[]): boolean {
  // Only the newest status change decides, so a regression that failed earlier does not explain a
  // later block with another cause.
  const latest = events.findLast(({ eventType }) => eventType === 'status.changed');
  return status === 'BLOCKED' && fieldsOf(latest?.payload).regression === 'failed';
}
