/*
 * Checks how a finished run is classified and what the prompt asks the final reply to contain. The
 * table combines mode, clean flag and commits, while the second test goes from a task type to its
 * template and the resulting wording.
 */
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import { expect, it } from 'vitest';
import { classifyDelivery, deliveryTemplateFor, deliveryTemplateInstructions } from './delivery-templates.ts';

/**
 * One row has this state and no base commit as well, so the check for uncommitted changes must
 * come first.
 */
const DIRTY = '任务 Worktree 仍有未提交修改';

it.each<[DeliveryMode, boolean, string | undefined, string, string]>([
  ['AUTO', true, 'a', 'a', 'REPORT'],
  ['RESEARCH', true, 'a', 'a', 'REPORT'],
  ['CODE', true, 'a', 'a', '代码交付任务没有产生新提交'],
  ['AUTO', true, 'a', 'b', 'CODE'],
  ['CODE', true, 'a', 'b', 'CODE'],
  ['RESEARCH', true, 'a', 'b', '仅调研任务不应产生代码提交'],
  ['CODE', false, undefined, 'b', DIRTY],
  ['RESEARCH', false, 'a', 'a', DIRTY],
  ['CODE', true, undefined, 'b', '任务缺少基线提交，无法判断交付结果'],
])('classifies %s, clean %s, %s → %s as %s', (deliveryMode, clean, baseCommit, currentCommit, expected) => {
  const result = classifyDelivery({ deliveryMode, clean, baseCommit, currentCommit });
  // A blocked result is compared by its message, so a run that is blocked for the wrong reason
  // fails too.
  expect(result.kind === 'BLOCKED' ? result.message : result.kind).toBe(expected);
});

it('chooses the template by type, unless the task is research', () => {
  expect(deliveryTemplateFor(' Bug ', 'AUTO').key).toBe('bug-fix');
  expect(deliveryTemplateFor('feature', 'RESEARCH').key).toBe('research');
  expect(deliveryTemplateFor('anything', 'CODE').key).toBe('generic');
  expect(deliveryTemplateInstructions('bug', 'AUTO')).toContain(
    '最终回复必须包含：问题、问题定位/根因、解决方案、验证结果。有真实代码提交时补充“提交 SHA”。',
  );
  expect(deliveryTemplateInstructions('bug', 'RESEARCH')).not.toContain('提交 SHA');
});
