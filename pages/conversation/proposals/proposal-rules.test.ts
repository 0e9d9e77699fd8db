/*
 * Checks the path from raw tool output to a proposal and on to a job draft or a reason for
 * refusal. Valid schedules are followed through validation, cron expression and Chinese
 * description. The other tests cover refused plans, rejected candidates, the depth of the search
 * and the tools whose output counts.
 */
import { expect, test } from 'vitest';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';
import { i18n } from '../../shell/base/translation.ts';
import { findAutomationProposal, proposalFromToolPart, validateAutomationProposal } from './automation-proposal.ts';
import { describeProposalSchedule, proposalToJobDraft } from './proposal-schedule.ts';

/**
 * Passed as the local zone, so the comparison does not depend on the zone of the machine.
 */
const ZONE = 'Asia/Shanghai';
const DAILY = { kind: 'daily', hour: 9, minute: 30 };
const FUTURE = Date.parse('2099-03-14T09:05');
/**
 * The spaces around the name must be gone in the expected draft.
 */
const candidate = (schedule: object = DAILY, fields: object = {}) => ({
  name: ' 日报 ',
  instructions: '写日报',
  schedule: { timezone: ZONE, ...schedule },
  ...fields,
});
const marked = { kind: 'automation-proposal', proposal: candidate() };

function valid(schedule?: object, fields?: object) {
  const proposal = validateAutomationProposal(candidate(schedule, fields));
  if (!proposal) throw new Error('The proposal is not valid.');
  return proposal;
}

test.for([
  [DAILY, '30 9 * * *', '每天 09:30'],
  [{ kind: 'weekly', daysOfWeek: [5, 1, 3, 1], hour: 18, minute: 0 }, '0 18 * * 1,3,5', '每周周一、周三、周五 18:00'],
  [{ kind: 'interval', everyHours: 3, startHour: 9, endHour: 18 }, '0 9,12,15 * * *', '每天 09:00–18:00，每3小时'],
  [{ kind: 'interval', everyHours: 24, daysOfWeek: [0] }, '0 0 * * 0', '每周周日 00:00–24:00，每24小时'],
  [{ kind: 'once', at: FUTURE }, '5 9 14 3 *', '2099年3月14日 09:05'],
] as const)('%j becomes a job', ([schedule, cron, text]) => {
  const proposal = valid(schedule);
  // For other kinds this is false, and spreading false adds no keys to the draft. A one-time plan
  // gets a window of 60,000 ms on either side.
  const dates = schedule.kind === 'once' && { validFrom: FUTURE - 60_000, validUntil: FUTURE + 60_000 };
  const draft = { workspaceId: 'ws', name: '日报', prompt: '写日报', cron, ...dates };
  expect(proposalToJobDraft(proposal, 'ws', ZONE)).toEqual({ supported: true, draft });
  expect(describeProposalSchedule(proposal.schedule, 'zh', i18n.t)).toBe(text);
});

// Checks run in a fixed order, so the cloud row, also a calendar, reports the cloud. The largest
// safe integer is beyond the range of Date, so it counts as not ahead.
test.for([
  ['cloud', { kind: 'calendar' }, { executionTarget: 'cloud' }],
  ['calendar', { kind: 'calendar' }, {}],
  ['timezone', { ...DAILY, timezone: 'Asia/Taipei' }, {}],
  ['model', DAILY, { model: { providerId: 'a', modelId: 'b' } }],
  ['workspace', DAILY, { workspaceId: 'other' }],
  ['schedule', { kind: 'once', at: 1 }, { workspaceId: 'ws' }],
  ['schedule', { kind: 'once', at: Number.MAX_SAFE_INTEGER }, {}],
] as const)('is unsupported because of its %s', ([reason, schedule, fields]) => {
  expect(proposalToJobDraft(valid(schedule, fields), 'ws', ZONE)).toEqual({ supported: false, reason });
});

test.for([
  candidate({ kind: 'weekly', daysOfWeek: [7], hour: 9, minute: 0 }),
  candidate({ kind: 'interval', everyHours: 3, startHour: 18, endHour: 9 }),
  candidate({ kind: 'interval', everyHours: 3, daysOfWeek: [] }),
  candidate({ ...DAILY, minute: 0.5 }),
  candidate(DAILY, { model: { providerId: 'a' } }),
  candidate(DAILY, { instructions: ' ' }),
])('%j is no proposal', (value) => expect(validateAutomationProposal(value)).toBeNull());

test('a proposal is found eight levels deep, and not nine', () => {
  const nested = (levels: number): unknown => (levels === 0 ? marked : { result: nested(levels - 1) });
  // The list is level 0, the text 1 and the parsed object 2; six more results put the marked
  // object at level 8.
  expect(findAutomationProposal([JSON.stringify(nested(6))])?.name).toBe('日报');
  expect(findAutomationProposal([JSON.stringify(nested(7))])).toBeNull();
});

test.for([
  ['automation.propose', {}, { proposal: candidate() }, true],
  ['files_read', { id: 'automation.propose' }, marked, false],
  ['execute', {}, marked, false],
] as const)('the tool %s with the input %j and the output %j', ([tool, input, output, yields]) => {
  // The candidates have no proposalId, so a proposal that is found gets the one built from session
  // s and part p.
  const part = { type: 'tool', id: 'p', sessionID: 's', tool, state: { input, output: JSON.stringify(output) } };
  expect(proposalFromToolPart(part as MessagePart)?.proposalId).toBe(yields ? 'legacy:s:p' : undefined);
});
