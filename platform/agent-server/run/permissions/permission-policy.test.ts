/*
 * Tables of rules and verdicts for the policy and its pattern matching, with no server involved.
 * The user's own rules and foreign ones, which may only tighten, are mixed in different orders,
 * because the order decides.
 */
import type { PermissionAction } from '@velmor/shared/agent-server/permission';
import { expect, test } from 'vitest';
import { matchesPattern, PermissionPolicy } from './permission-policy.ts';

const own = (permission: string, pattern: string, action: PermissionAction) => ({ permission, pattern, action });
const foreign = (...rule: Parameters<typeof own>) => ({ ...own(...rule), onlyTightens: true as const });

// In the last case the user's "ask" is kept as a floor: the foreign "deny" raises the verdict to
// "deny", and the foreign "allow" brings it back to "ask", not to "allow".
test.each([
  ['no rule allows', [], 'allow'],
  ['the last match wins', [own('*', '*', 'deny'), own('bash', 'git *', 'ask'), own('read', '*', 'allow')], 'ask'],
  ['a foreign rule tightens', [own('*', '*', 'ask'), foreign('bash', '*', 'deny')], 'deny'],
  ['a foreign rule does not loosen', [own('*', '*', 'ask'), foreign('bash', '*', 'allow')], 'ask'],
  [
    'foreign rules make exceptions to each other',
    [foreign('*', '*', 'deny'), foreign('bash', 'git *', 'allow')],
    'allow',
  ],
  ['but not to the user', [own('*', '*', 'ask'), foreign('*', '*', 'deny'), foreign('bash', 'git *', 'allow')], 'ask'],
])('%s', (_, rules, verdict) => {
  expect(new PermissionPolicy(rules).judge('bash', ['git status'])).toBe(verdict);
});

test.each([
  ['has the rules of that one', [own('*', '*', 'ask'), own('read', '*', 'allow')], 'allow'],
  ['is denied with it', [own('read', '*', 'deny')], 'deny'],
  ["keeps the user's rules for itself", [own('board_look', '*', 'deny'), own('read', '*', 'allow')], 'deny'],
  ['is tightened by a foreign rule', [own('read', '*', 'allow'), foreign('board_look', '*', 'ask')], 'ask'],
  ['is not loosened by one', [own('read', '*', 'ask'), foreign('board_look', '*', 'allow')], 'ask'],
])('a permission that is judged like another %s', (_, rules, verdict) => {
  const policy = new PermissionPolicy(rules);
  expect(policy.judge('board_look', ['*'], 'read')).toBe(verdict);
  expect(policy.deniesAll('board_look', 'read')).toBe(verdict === 'deny');
});

// The patterns serve as samples beside "*". With only "rm *" denied, the sample "*" matches no
// rule and is allowed, so the tool stays visible.
test.each([
  [[own('*', '*', 'deny')], true],
  [[own('bash', 'git *', 'allow'), own('bash', '*', 'deny')], true],
  [[own('bash', '*', 'deny'), foreign('bash', 'git *', 'allow')], true],
  [[own('bash', '*', 'deny'), own('bash', 'git *', 'ask')], false],
  [[own('bash', 'rm *', 'deny')], false],
])('a tool is hidden only when nothing gets through: %j', (rules, hidden) => {
  expect(new PermissionPolicy(rules).deniesAll('bash')).toBe(hidden);
});

// In "ab*bc" the two ends may not share the "b" of "abc". The last pattern would make a
// backtracking matcher try a vast number of splits.
test.each([
  ['/a/**', '/a/b/c', true],
  ['/a/**', '/ab', false],
  ['*', 'two\nlines', true],
  ['a.c', 'abc', false],
  ['ab*bc', 'abc', false],
  [`${'*a'.repeat(50)}*b`, 'a'.repeat(1000), false],
])('the pattern %s', (pattern, text, matches) => {
  expect(matchesPattern(pattern, text)).toBe(matches);
});
