/*
 * Turns a schedule that the model has put together into a JSON proposal, and stores or starts
 * nothing itself. The input shape checks each field alone; `scheduleOf` then checks what depends
 * on the kind and passes on only the fields which that kind uses. A schedule that fails there
 * throws an error that says what to correct.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { defineTool } from './tool.ts';

/**
 * Both ends are included: `whole(0, 23)` takes 0 and 23, but neither 24 nor 7.5.
 */
const whole = (least: number, most: number) => z.int().min(least).max(most);

/** One flat object: not every provider takes a choice between shapes. */
const Schedule = z.object({
  kind: z.enum(['once', 'daily', 'weekly', 'interval']),
  at: z.string().optional().describe('once: local date and time, such as "2031-03-14T09:05"'),
  hour: whole(0, 23).optional().describe('daily, weekly'),
  minute: whole(0, 59).optional().describe('daily, weekly: 0 by default'),
  daysOfWeek: z.array(whole(0, 6)).min(1).optional().describe('weekly, and optional for interval: 0 is Sunday'),
  everyHours: whole(1, 24).optional().describe('interval'),
  startHour: whole(0, 23).optional().describe('interval: 0 by default'),
  endHour: whole(1, 24).optional().describe('interval: 24 by default'),
});

export const automationTool = defineTool({
  name: 'automation.propose',
  // A run with a `parent` is a sub-agent's, and it doesn't get this tool.
  isOffered: ({ parent }) => !parent,
  description:
    'Proposes a scheduled job, when the user wants something done later or regularly. The user sees a card and decides ' +
    'there: nothing is scheduled by this call. It cannot change or delete a job that the user has already created, and a ' +
    'second job of the same name is refused: the user changes a job on the page "计划" ("Schedules" in English). ' +
    'Times are local times of this computer.',
  input: z.object({
    name: z.string().trim().min(1).describe('A short name for the job'),
    instructions: z.string().trim().min(1).describe('The prompt of each run, which knows nothing of this conversation'),
    schedule: Schedule,
  }),
  async run({ name, instructions, schedule: wanted }, { workspace }) {
    // An hour and a minute don't say in which zone they hold, so the zone of this computer goes
    // with them.
    const schedule = { ...scheduleOf(wanted), timezone: Intl.DateTimeFormat().resolvedOptions().timeZone };
    const proposal = { proposalId: randomUUID(), name, instructions, schedule, workspaceId: workspace.id };
    return { output: JSON.stringify({ kind: 'automation-proposal', proposal }) };
  },
});

/** The pages show no card for an incomplete schedule, so the model gets the error here. */
function scheduleOf(wanted: z.infer<typeof Schedule>): object {
  // With these defaults `{ kind: 'daily', hour: 9 }` means 9:00, and an interval without hours
  // covers the whole day, 0 to 24.
  const { kind, minute = 0, daysOfWeek, startHour = 0, endHour = 24 } = wanted;
  const needed = (field: keyof typeof wanted) => {
    // Compared with `undefined` because 0 is a real value: `hour: 0` is midnight and must pass.
    if (wanted[field] === undefined) throw new Error(`A schedule of the kind "${kind}" needs "${field}"`);
    return wanted[field];
  };
  switch (kind) {
    case 'once': {
      // A date and time without a zone is read as local time. Unreadable text gives NaN, which is
      // not greater than any number, so it ends in the same error as a time in the past.
      const at = Date.parse(String(needed('at')));
      if (at > Date.now()) return { kind, at };
      throw new Error(`"at" must be a date and time in the future; now it is ${new Date()}`);
    }
    case 'daily':
      return { kind, hour: needed('hour'), minute };
    case 'weekly':
      return { kind, daysOfWeek: needed('daysOfWeek'), hour: needed('hour'), minute };
    case 'interval':
      // The hours must lie within one day: 22 to 24 passes, while 22 to 6 and 8 to 8 are refused.
      if (endHour <= startHour) throw new Error('"endHour" must be greater than "startHour"');
      return { kind, everyHours: needed('everyHours'), daysOfWeek, startHour, endHour };
  }
}
