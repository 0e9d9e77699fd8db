/*
 * Pins down the rules for single sessions with tables of inputs and results: shown titles, the
 * kind of a session, its last change and which failed reads are retried.
 */
import { expect, test } from 'vitest';
import {
  displaySessionTitle,
  isCronSession,
  isRetriableSessionReadError,
  isRootUserSession,
  sessionUpdatedAt,
  stripLeadingSlashCommand,
} from './session-rules.ts';

// Only the text after the last " - " is tested as a time stamp, so the final row keeps its title
// because "notes" is none. "/review" is empty once the command is removed, and the fallback shows.
test.each([
  [undefined, '新会话'],
  ['New session - 2025-06-01T08:30:00.000Z', '新会话'],
  ['/review', '新会话'],
  [' /review-pr the login ', 'the login'],
  ['Plan - 2025-06-01', 'Plan - 2025-06-01'],
  ['Plan - 2', 'Plan - 2'],
  ['a - 2025-06-01T08:30:00Z - notes', 'a - 2025-06-01T08:30:00Z - notes'],
])('the title %j shows as %j', (title, shown) => {
  expect(displaySessionTitle(title, '新会话')).toBe(shown);
});

test('a path is no command', () => {
  // After "/etc" comes another slash, neither a space nor the end, so the command pattern does not
  // match.
  expect(stripLeadingSlashCommand('/etc/hosts is broken')).toBe('/etc/hosts is broken');
});

// A blank `parentID` counts as none. The last row has a run's title but no `source`, so it is the
// user's own.
test.each([
  [
    { title: 'Mine', parentID: ' ' },
    { cron: false, root: true },
  ],
  [
    { title: 'Mine', parentID: 'ses_1' },
    { cron: false, root: false },
  ],
  [{ source: 'cron' }, { cron: true, root: false }],
  [
    { source: 'cron', isFork: true },
    { cron: false, root: true },
  ],
  [{ title: '定时: 周报' }, { cron: false, root: true }],
])('%j is %j', (session, kind) => {
  expect({ cron: isCronSession(session), root: isRootUserSession(session) }).toEqual(kind);
});

test("a session's last change is the reported one, else its start", () => {
  expect([{ time: { created: 1, updated: 2 } }, { time: { created: 1 } }, {}].map(sessionUpdatedAt)).toEqual([2, 1, 0]);
});

// For a 400 the code alone is not enough, the message must match too. Null has to give false and
// not throw.
test.each([
  [{ status: 502 }, true],
  [{ status: 503 }, false],
  [{ status: 400, code: 'invalid_query', message: 'Zarn rejected the session read request (x)' }, true],
  [{ status: 400, code: 'invalid_query', message: 'limit must be a number' }, false],
  [null, false],
])('a read that fails with %j is tried again: %s', (error, again) => {
  expect(isRetriableSessionReadError(error)).toBe(again);
});
