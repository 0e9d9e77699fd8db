/*
 * Finds an automation proposal in the output of a tool call and checks it field by field.
 * proposalFromToolPart accepts the automation.propose tool alone and caches the answer for the
 * part. findAutomationProposal walks down through lists, result fields and JSON texts, and
 * validateAutomationProposal turns a fitting candidate into a trimmed, typed copy. The input is
 * untyped, so unsuitable values give null or an omitted field rather than an exception.
 */
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';

/** Days count from 0 for Sunday. */
export type ProposalSchedule = { timezone: string } & (
  | { kind: 'once'; at: number }
  | { kind: 'daily'; hour: number; minute: number }
  | { kind: 'weekly'; daysOfWeek: number[]; hour: number; minute: number }
  | { kind: 'interval'; everyHours: number; daysOfWeek?: number[]; startHour: number; endHour: number }
  | { kind: 'calendar' }
);

/** A scheduled job that the agent suggests. */
export interface AutomationProposal {
  /**
   * Empty after validation when the input gave none; proposalFromToolPart then puts in an id built
   * from the session and the part.
   */
  proposalId: string;
  name: string;
  instructions: string;
  schedule: ProposalSchedule;
  workspaceId?: string;
  executionTarget?: 'desktop' | 'cloud';
  model?: { providerId: string; modelId: string; variant?: string | null };
}

const TOOL = 'automation.propose';
const KIND = 'automation-proposal';
const MAX_DEPTH = 8;
/** The fields in which tools and MCP servers return their results. */
const RESULT_KEYS = ['result', 'output', 'structuredContent', 'content', 'text', 'data'];

/** A turn is read again at every token. Its unchanged parts keep their identity, and so do their proposals. */
const proposalsByPart = new WeakMap<MessagePart, AutomationProposal | null>();

export function proposalFromToolPart(part: MessagePart): AutomationProposal | null {
  // Any other tool may only repeat what a file or a website says.
  if (part.type !== 'tool' || part.tool !== TOOL) return null;
  // Asks has, not get, because null is a cached answer too: a part without a proposal is not
  // searched again.
  if (!proposalsByPart.has(part)) {
    const found = findAutomationProposal(part.state?.output);
    const legacyId = `legacy:${part.sessionID}:${part.id}`;
    proposalsByPart.set(part, found && { ...found, proposalId: found.proposalId || legacyId });
  }
  return proposalsByPart.get(part) ?? null;
}

export function findAutomationProposal(value: unknown, depth = 0): AutomationProposal | null {
  // Depth 0 is the value passed in, so levels 0 to 8 are searched and deeper nesting is ignored.
  if (depth > MAX_DEPTH) return null;
  const { kind, proposal } = fieldsOf(value);
  const own = validateAutomationProposal(proposal);
  // A marked object with an invalid proposal ends the search of its own branch, so nothing nested
  // beside it is taken instead.
  if (own || (kind === KIND && isRecord(proposal))) return own;
  for (const child of childrenOf(value)) {
    const found = findAutomationProposal(child, depth + 1);
    if (found) return found;
  }
  return null;
}

export function validateAutomationProposal(candidate: unknown): AutomationProposal | null {
  const fields = fieldsOf(candidate);
  const name = textOf(fields.name);
  const instructions = textOf(fields.instructions);
  const schedule = scheduleOf(fieldsOf(fields.schedule));
  // Undefined means that no model was named, which is fine. Null means a malformed one, which
  // rejects the whole proposal below.
  const model = fields.model === undefined ? undefined : modelOf(fieldsOf(fields.model));
  if (!name || !instructions || !schedule || model === null) return null;
  return {
    proposalId: textOf(fields.proposalId),
    name,
    instructions,
    schedule,
    workspaceId: textOf(fields.workspaceId) || undefined,
    executionTarget: (['desktop', 'cloud'] as const).find((target) => target === fields.executionTarget),
    model,
  };
}

/** The values one level deeper: the elements of a list, the results of an object, the value of a JSON text. */
function childrenOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  if (isRecord(value)) return RESULT_KEYS.map((key) => value[key]);
  if (typeof value !== 'string' || !/^\s*[{[]/.test(value)) return [];
  try {
    // Wrapped in a list, so the parsed value counts as one child, a level deeper than its text.
    return [JSON.parse(value)];
  } catch {
    return [];
  }
}

function scheduleOf(fields: Record<string, unknown>): ProposalSchedule | null {
  const { kind, at, hour, minute, everyHours, startHour = 0, endHour = 24 } = fields;
  const timezone = textOf(fields.timezone);
  if (!timezone) return null;
  const daysOfWeek = daysOf(fields.daysOfWeek);
  const time = isWhole(hour, 0, 23) && isWhole(minute, 0, 59) ? { hour, minute } : null;
  switch (kind) {
    case 'once':
      return isWhole(at, 0, Number.MAX_SAFE_INTEGER) ? { kind, timezone, at } : null;
    case 'daily':
      return time && { kind, timezone, ...time };
    case 'weekly':
      return time && daysOfWeek ? { kind, timezone, daysOfWeek, ...time } : null;
    case 'interval':
      // Absent days mean every day, but days that are present and invalid, such as an empty list,
      // must not widen the plan to the whole week.
      if (!daysOfWeek && fields.daysOfWeek !== undefined) return null;
      // The window needs at least an hour and cannot cross midnight: 9 to 18 passes, 18 to 9 does
      // not.
      return isWhole(everyHours, 1, 24) && isWhole(startHour, 0, 23) && isWhole(endHour, startHour + 1, 24)
        ? { kind, timezone, everyHours, daysOfWeek, startHour, endHour }
        : null;
    case 'calendar':
      return { kind, timezone };
    default:
      return null;
  }
}

function modelOf({ providerId, modelId, variant }: Record<string, unknown>): AutomationProposal['model'] | null {
  if (typeof providerId !== 'string' || typeof modelId !== 'string') return null;
  return { providerId, modelId, ...((typeof variant === 'string' || variant === null) && { variant }) };
}

function daysOf(value: unknown): number[] | undefined {
  const isValid = Array.isArray(value) && value.length > 0 && value.every((day) => isWhole(day, 0, 6));
  // [5, 1, 3, 1] becomes [1, 3, 5]. The default sort compares as text, which is enough for single
  // digits.
  return isValid ? [...new Set(value)].sort() : undefined;
}

function isWhole(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
