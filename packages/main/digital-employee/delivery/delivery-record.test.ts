/*
 * Checks how presented files become artifacts, and how a run's answer and links become a delivery
 * record. Two small builders imitate an agent's session: one makes a tool call with JSON output,
 * the other puts each part into an assistant message of its own. The artifact tests need real
 * files in a test folder, because size and availability are read from disk, while the record test
 * passes plain objects.
 */
import { join } from 'node:path';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { expect, it } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { buildDeliveryRecord, collectDeliveryArtifacts } from './delivery-record.ts';

/**
 * `state` is spread after `output`, so a test can add an `error` or replace the output, and then
 * `files` has no effect.
 */
function presented(files: unknown[], state: object = {}) {
  const output = JSON.stringify({ type: 'present_files_result', version: 1, files });
  return { type: 'tool', tool: 'velmor-artifacts_present_files', callID: 'call', state: { output, ...state } };
}

function conversation(...parts: object[]): SessionMessage[] {
  return parts.map((part) => ({ info: { role: 'assistant' }, parts: [part] }) as unknown as SessionMessage);
}

it('records the files of the last successful presentation', async () => {
  const folder = testFolder(['docs/报告.md', 'out/unit-test.json']);
  // The blank entry is dropped, while the file that does not exist stays in the list as
  // unavailable with size 0.
  const files = [join(folder, 'docs/报告.md'), join(folder, 'out/unit-test.json'), '/elsewhere/app.log', ' '];
  const wrapped = { content: [{ type: 'text', text: presented(files).state.output }] };
  // The order matters: the wrapped output displaces `old.md`, but the failed call and the broken
  // JSON after it must not displace the wrapped one.
  const messages = conversation(
    presented([join(folder, 'old.md')]),
    presented([], { output: wrapped }),
    presented(['/failed.md'], { error: 'failed' }),
    presented([], { output: '{broken}' }),
  );
  const shared = { source: 'present-files', presentationId: 'call' };
  expect(await collectDeliveryArtifacts(messages, folder)).toEqual([
    {
      ...shared,
      path: 'docs/报告.md',
      kind: 'document',
      role: 'delivery-report',
      primary: true,
      presentationIndex: 0,
      size: Buffer.byteLength('docs/报告.md'),
      available: true,
    },
    {
      ...shared,
      path: 'out/unit-test.json',
      kind: 'data',
      role: 'test-report',
      primary: false,
      presentationIndex: 1,
      size: 18,
      available: true,
    },
    {
      ...shared,
      path: '/elsewhere/app.log',
      kind: 'other',
      role: 'log',
      primary: false,
      presentationIndex: 2,
      size: 0,
      available: false,
    },
  ]);
  expect(await collectDeliveryArtifacts(conversation({ type: 'text', text: 'done' }), folder)).toEqual([]);
});

it('tells the role of a file by its place in the run, not by where the project lies', async () => {
  // The folder's name contains both "log" and "test", so matching the absolute path would make
  // `b.json` a log or a test report instead of `other`.
  const project = join(testFolder(['blog-tests/a.md', 'blog-tests/b.json']), 'blog-tests');
  const files = ['a.md', 'b.json'].map((file) => join(project, file));
  const artifacts = await collectDeliveryArtifacts(conversation(presented(files)), project);
  expect(artifacts.map(({ role }) => role)).toEqual(['delivery-report', 'other']);
});

it('says what a delivery lacks', () => {
  // The blank description is passed over, so the title becomes the problem section.
  const item = { type: 'bug', deliveryMode: 'AUTO', title: 'Crash', description: ' ' } as WorkItem;
  const bare = buildDeliveryRecord({
    item,
    result: { raw: 'Done.' },
    status: 'COMPLETED',
    now: '2026-01-01T00:00:00Z',
  });
  expect(bare).toMatchObject({
    template: 'bug-fix',
    summary: 'Done.',
    sections: { problem: 'Crash' },
    references: [],
    acceptance: {
      status: 'manual_review',
      missingSections: ['rootCause', 'solution', 'testResult'],
      checks: ['问题修复模板已应用', '0 个文件产物已登记', '未产生代码提交', '未关联 MR'],
    },
    createdAt: '2026-01-01T00:00:00Z',
  });
  // BLOCKED outranks the missing sections, which alone would give `manual_review`.
  expect(buildDeliveryRecord({ item, result: {}, status: 'BLOCKED' }).acceptance.status).toBe('blocked');

  const result = { rootCause: 'r', solution: 's', testResult: 't' };
  const links = { sessionId: 'session', branchName: 'velmor/a', mrUrl: 'https://x/1', commit: 'abc' };
  // With every required section filled, acceptance passes although the run's own status is still
  // REVIEW_REQUIRED.
  const whole = buildDeliveryRecord({ item, result, status: 'REVIEW_REQUIRED', ...links });
  expect(whole.acceptance.status).toBe('passed');
  expect(whole.references.map(({ kind }) => kind)).toEqual(['commit', 'mr', 'branch', 'session']);
});
