import type { PermissionAction } from '@velmor/shared/agent-server/permission';
import { expect, test } from 'vitest';
import { matchesPattern, PermissionPolicy } from './permission-policy.ts';

const own = (permission: string, pattern: string, action: PermissionAction) => ({ permission, pattern, action });
const foreign = (...rule: Parameters<typeof own>) => ({ ...own(...rule), onlyTightens: true as const });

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
  [[own('*', '*', 'deny')], true],
  [[own('bash', 'git *', 'allow'), own('bash', '*', 'deny')], true],
  [[own('bash', '*', 'deny'), foreign('bash', 'git *', 'allow')], true],
  [[own('bash', '*', 'deny'), own('bash', 'git *', 'ask')], false],
  [[own('bash', 'rm *', 'deny')], false],
])('a tool is hidden only when nothing gets through: %j', (rules, hidden) => {
  expect(new PermissionPolicy(rules).deniesAll('bash')).toBe(hidden);
});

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
