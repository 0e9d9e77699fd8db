/*
 * Maps the stored values of work items, deliveries and learnings to translated texts, badge tones
 * and local times. The tables hold message keys, not texts, so labelOf translates at the moment of
 * the call, in the language then in use. Values that the tables do not know are shown as they are
 * instead of failing. Tables typed by a union must name each of its values, while the looser ones
 * accept any string as a key.
 */
import type { LearningKind, LearningStatus } from '@velmor/shared/digital-employee/capability-learning';
import type {
  DeliveryArtifact,
  DeliveryMode,
  DeliverySection,
  DeliveryStatus,
} from '@velmor/shared/digital-employee/delivery';
import type { WorkItem, WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { i18n, type MessageKey } from '../../shell/base/translation.ts';

/** Value → the key of its text. */
type Labels<Value extends string = string> = Readonly<Record<Value, MessageKey>>;

/** In the order of the status filter. */
export const workItemStatusOrder = [
  'NEW',
  'READY',
  'RUNNING',
  'SETTLING',
  'MR_PENDING',
  'REVIEW_REQUIRED',
  'MERGED',
  'VERIFYING',
  'COMPLETED',
  'CLOSED',
  'BLOCKED',
  'CANCELLED',
] as const satisfies readonly WorkItemStatus[];

/**
 * The type demands an entry for each status, so a new status does not compile until it has a text
 * here.
 */
export const workItemStatusLabels: Labels<WorkItemStatus> = {
  NEW: 'halden.digitalEmployeeText.text001',
  READY: 'halden.digitalEmployeeText.text002',
  RUNNING: 'halden.digitalEmployeeText.text003',
  SETTLING: 'halden.digitalEmployeeText.text004',
  MR_PENDING: 'halden.digitalEmployeeText.text005',
  REVIEW_REQUIRED: 'halden.digitalEmployeeText.text006',
  MERGED: 'halden.digitalEmployeeText.text007',
  VERIFYING: 'halden.digitalEmployeeText.text008',
  COMPLETED: 'halden.digitalEmployeeText.text009',
  CLOSED: 'halden.digitalEmployeeText.text010',
  BLOCKED: 'halden.digitalEmployeeText.text011',
  CANCELLED: 'halden.digitalEmployeeText.text012',
};

/** The keys are the values of `pipelineStatus`. */
export const checkResultLabels: Labels = {
  passed: 'halden.digitalEmployeeText.text013',
  failed: 'halden.digitalEmployeeText.text014',
  running: 'halden.digitalEmployeeText.text015',
};

export const deliveryModeLabels: Labels<DeliveryMode> = {
  AUTO: 'halden.digitalEmployeeText.text016',
  RESEARCH: 'halden.digitalEmployeeText.text017',
  CODE: 'halden.digitalEmployeeText.text018',
};

/**
 * Shares some values with the item statuses but mostly has texts of its own: COMPLETED differs
 * here, while VERIFYING uses the same key in both tables.
 */
export const deliveryOutcomeLabels: Labels<DeliveryStatus> = {
  COMPLETED: 'halden.digitalEmployeeText.text019',
  REVIEW_REQUIRED: 'halden.digitalEmployeeText.text020',
  VERIFYING: 'halden.digitalEmployeeText.text008',
  INCOMPLETE: 'halden.digitalEmployeeText.text021',
  BLOCKED: 'halden.digitalEmployeeText.text022',
};

/** The keys are the values of `role`. */
export const artifactKindLabels: Labels<DeliveryArtifact['role']> = {
  'delivery-report': 'halden.digitalEmployeeText.text023',
  evidence: 'halden.digitalEmployeeText.text024',
  'test-report': 'halden.digitalEmployeeText.text025',
  log: 'halden.digitalEmployeeText.text026',
  package: 'halden.digitalEmployeeText.text027',
  other: 'halden.digitalEmployeeText.text028',
};

export const reportSectionLabels: Labels<DeliverySection> = {
  problem: 'halden.digitalEmployeeText.text029',
  rootCause: 'halden.digitalEmployeeText.text030',
  solution: 'halden.digitalEmployeeText.text031',
  testResult: 'halden.digitalEmployeeText.text032',
};

export const learningKindLabels: Labels<LearningKind> = {
  skill: 'halden.digitalEmployeeLearning.kind.skill',
  workflow: 'halden.digitalEmployeeLearning.kind.workflow',
  tool: 'halden.digitalEmployeeLearning.kind.tool',
};

export const learningStatusLabels: Labels<LearningStatus> = {
  candidate: 'halden.digitalEmployeeRelease.status.candidate',
  approved: 'halden.digitalEmployeeRelease.status.approved',
  rejected: 'halden.digitalEmployeeRelease.status.rejected',
};

/**
 * Keyed by plain strings, since a source may have a value that is not listed. 'import', for
 * example, is then shown unchanged.
 */
const sourceLabels: Labels = {
  feedback: 'halden.digitalEmployeeText.text034',
  manual: 'halden.digitalEmployeeText.text035',
};

/** Translates a value. For a value without a label, returns the fallback or the value itself. */
export function labelOf(labels: Labels, value: string, fallback?: MessageKey): string {
  // Looks only at the table's own keys. A plain lookup of 'constructor' would find the function
  // that every object inherits and pass it on as a message key.
  const key = Object.hasOwn(labels, value) ? labels[value] : fallback;
  return key ? i18n.t(key) : value;
}

export function workItemSourceLabel({ sourceType }: Pick<WorkItem, 'sourceType'>): string {
  // An empty source gets the same text as a missing time, because labelOf would return the empty
  // value itself.
  return sourceType ? labelOf(sourceLabels, sourceType) : i18n.t('halden.digitalEmployeeText.text033');
}

/** The colour of a status, as a tone of the badges. */
export function workItemStatusClass(status: string): 'ok' | 'bad' | 'warn' | 'accent' | 'neutral' {
  // Takes any string, so a status that is not listed gets the neutral tone, as NEW and READY do.
  switch (status) {
    case 'MERGED':
    case 'COMPLETED':
    case 'CLOSED':
      return 'ok';
    // A cancelled item shares the tone of a blocked one, although a closed one counts as 'ok'.
    case 'BLOCKED':
    case 'CANCELLED':
      return 'bad';
    case 'REVIEW_REQUIRED':
      return 'warn';
    case 'RUNNING':
    case 'SETTLING':
    case 'MR_PENDING':
    case 'VERIFYING':
      return 'accent';
    default:
      return 'neutral';
  }
}

/**
 * Formats a stored time for the local time zone and the language of the pages. An invalid time is returned unchanged.
 */
export function formatWorkItemTime(time: string | null | undefined): string {
  // Covers the empty string as well as null and undefined.
  if (!time) return i18n.t('halden.digitalEmployeeText.text033');
  const date = new Date(time);
  // An unreadable time does not make the Date constructor throw; it gives a date whose time is
  // NaN. Without this check 'last week' would appear as 'Invalid Date'. The language is passed on
  // so that the format follows the pages and not the system.
  return Number.isNaN(date.getTime()) ? time : date.toLocaleString(i18n.language);
}
