/*
 * Checks parsing and applying together, from the text of a patch to the text of the file. The
 * first table holds patches that fit, the second those that must be refused.
 */
import { expect, test } from 'vitest';
import { applyHunks, parseUnifiedDiff } from './unified-diff.ts';

const applied = (text: string, hunks: string) =>
  parseUnifiedDiff(`diff --git a/f b/f\n--- a/f\n+++ b/f\n${hunks}\n`).reduce(applyHunks, text);

test.each([
  ['wrong line numbers', 'a\nb\nc\n', '@@ -40,9 +40,1 @@\n a\n-b\n+B', 'a\nB\nc\n'],
  ['the line number chooses among equal places', 'x\nx\n', '@@ -2 +2 @@\n-x\n+y', 'x\ny\n'],
  ['two hunks, one with a bare empty line', 'a\n\nb\nc\n', '@@\n-a\n\n@@\n c\n+d', '\nb\nc\nd\n'],
  ['lines that look like a header', '-- a\nb\n', '@@\n--- a\n+++ a\n b', '++ a\nb\n'],
  ['a missing last line end stays missing', 'a\nb', '@@\n-a\n+A', 'A\nb'],
  ['a last line end is added', 'a', '@@\n-a\n\\ No newline at end of file\n+a', 'a\n'],
  ['and taken away', 'a\n', '@@\n-a\n+a\n\\ No newline at end of file', 'a'],
])('%s', (_, text, hunks, result) => {
  expect(applied(text, hunks)).toBe(result);
});

test.each([
  ['@@\n-z\n+y', /does not match/],
  ['@@\n-x\n+y', /several places/],
  ['@@\nx', /Line 5/],
])('%j is refused', (hunks, complaint) => {
  expect(() => applied('x\nx\n', hunks)).toThrow(complaint);
});
