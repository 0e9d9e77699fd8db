/*
 * Runs report texts through the summary parser and checks which sections come out. Most cases go
 * straight from text to parsed fields; the capability cases continue into the detail that is
 * stored with a work item, and the last test starts from session messages. Because headings differ
 * in language, numbering, bold and emoji, the cases cover both what must end a section and what
 * must stay inside one.
 */
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { expect, test } from 'vitest';
import { parseSummary, summaryDetail, summaryTextOf } from './summary-sections.ts';

test('the sections of a summary are found under any of their headings, and each ends at the next one', () => {
  // The CRLF joins show that section text comes back with plain line feeds. The commit heading
  // also has a job here: it ends the test result, which would otherwise run on.
  const summary = [
    'Some words before.',
    '## 问题',
    'It fails.',
    '- twice',
    '**根因**：a race',
    '### Notes, which are no heading of ours',
    'in the cache',
    '修复方案: lock it',
    '测试结果',
    '全部通过',
    '提交 SHA：`0a1b2c3d4e`',
    'MR：https://example.com/-/merge_requests/7）。',
    '可复用能力：[工作流] 先锁后读',
  ].join('\r\n');
  expect(parseSummary(summary)).toMatchObject({
    problem: 'It fails.\n- twice',
    rootCause: 'a race\n### Notes, which are no heading of ours\nin the cache',
    solution: 'lock it',
    testResult: '全部通过',
    commitSha: '0a1b2c3d4e',
    reusableCapability: '先锁后读',
    reusableCapabilityKind: 'workflow',
  });
  // With no heading for the cause alone, this one label fills both fields.
  expect(parseSummary('问题定位：slow')).toMatchObject({ problem: 'slow', rootCause: 'slow' });
  // Only the first tag is cut off, so the second bracket stays as text.
  expect(
    parseSummary('**问题：** slow\n### **解决方案：**\n**cache** it\n**可复用能力：** [工具]【rg】'),
  ).toMatchObject({
    problem: 'slow',
    solution: '**cache** it',
    reusableCapability: '【rg】',
  });
  expect(parseSummary('问题：**very** slow').problem).toBe('**very** slow');
  expect(parseSummary('MR URL https://example.com/7)]，。').mrUrl).toBe('https://example.com/7');
});

// Each solution holds "1. 原因：b", whose label is a heading elsewhere. A numbered label with text
// after it, but without hashes or stars, counts as a list entry and must not cut the solution
// short.
test.each([
  ['### 1. 问题\nslow\n### 2. 根因：a race\n### 3、解决方案\n1. 原因：b\n2. lock\n### 4) **验证结果**\n- all passed'],
  ['- **问题**：slow\n- **根因：** a race\n* **解决方案：** 1. 原因：b\n2. lock\n+ **验证结果**: - all passed'],
  ['一、问题\nslow\n二、根因：\na race\n（三）解决方案\n1. 原因：b\n2. lock\n**四、验证结果**\n- all passed'],
  ['## 🐞 问题\nslow\n## 🔍 根因\na race\n**🛠️ 解决方案：** 1. 原因：b\n2. lock\n✅ 验证结果：- all passed'],
  [
    '## Problem\nslow\n## Root cause\na race\n## Solution\n1. 原因：b\n2. lock\n## Verification\n- all passed\nCommit SHA: 0a1b2c3',
  ],
  ['Problem: slow\nRoot cause: a race\nSolution: 1. 原因：b\n2. lock\nTest results: - all passed\nCommit: 0a1b2c3'],
  [
    '1. **Issue:** slow\n2. **Diagnosis / Root Cause:** a race\n3. **Fix:** 1. 原因：b\n2. lock\n4. **Tests:** - all passed',
  ],
])('a report in the form "%s" is complete', (report) => {
  const sections = {
    problem: 'slow',
    rootCause: 'a race',
    solution: '1. 原因：b\n2. lock',
    testResult: '- all passed',
  };
  expect(parseSummary(report)).toMatchObject(sections);
});

test('words that could also begin a sentence of an English section do not end it', () => {
  // "Fix" and "Tests" with text after them need hashes or stars to be headings; "## Tests" has
  // them.
  const solution = 'It took two steps.\nFix: a lock\nTests: two new ones';
  expect(parseSummary(`## Solution\n${solution}\n## Tests\npassed`)).toMatchObject({ solution, testResult: 'passed' });
});

// Null differs from a missing field: it survives the filter in summaryDetail, so it can replace a
// capability stored earlier.
test.each([
  ['无', null, null],
  ['[工具] 无。', null, null],
  ['【工具】 rg -n', 'rg -n', 'tool'],
  ['just text', 'just text', 'skill'],
  ['None.', null, null],
  ['[Workflow] lock first', 'lock first', 'workflow'],
])('the reusable capability "%s" is read as %s (%s)', (text, reusableCapability, reusableCapabilityKind) => {
  expect(summaryDetail(parseSummary(`可复用能力：${text}`))).toMatchObject({
    reusableCapability,
    reusableCapabilityKind,
  });
});

test('the summary is the text of the last answer that has one', () => {
  const message = (role: string, ...parts: object[]) => ({ info: { role }, parts }) as unknown as SessionMessage;
  // The part without a type counts as text, while the reasoning part is dropped. The later tool
  // call yields no text, so the search falls back to this answer.
  const messages = [
    message('assistant', { type: 'text', text: 'Earlier' }),
    message('assistant', { type: 'text', text: 'Done.' }, { type: 'reasoning', text: 'Hm' }, { text: 'All of it.' }),
    message('assistant', { type: 'tool', tool: 'bash' }),
    message('user', { type: 'text', text: 'Thanks' }),
  ];
  expect(summaryTextOf(messages)).toBe('Done.\nAll of it.');
  // No messages give an empty detail, which leaves stored sections untouched when merged.
  expect(summaryDetail(parseSummary(summaryTextOf([])))).toEqual({});
});
