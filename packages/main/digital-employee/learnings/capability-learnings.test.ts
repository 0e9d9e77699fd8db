import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DeliveryRecord } from '@velmor/shared/digital-employee/delivery';
import type { WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import { expect, it } from 'vitest';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { SkillSnapshots } from '../skills/skill-snapshots.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { emptyStore } from '../testing/empty-store.ts';
import { CapabilityLearnings } from './capability-learnings.ts';

type Patch = Parameters<WorkItemStore['update']>[1];

const MERGED: Patch = { mrUrl: 'https://host/1', mrStatus: 'merged', latestCommitSha: 'abc' };
const REPORT: WorkItemDetail = { resultType: 'report' };
const REGRESSION: WorkItemDetail = { regressionCommand: 'npm test' };
const PASSED: WorkItemDetail = {
  ...REGRESSION,
  regressionResult: { status: 'passed', output: '', exitCode: 0, verifiedCommit: 'def', finishedAt: 'now' },
};

function newEngine() {
  const project = testFolder();
  const { store, contexts } = emptyStore();
  const learnings = new CapabilityLearnings({
    getWorkItemStore: () => store,
    contexts,
    snapshots: new SkillSnapshots(testFolder()),
    log: hostLogger,
  });

  /** An item whose run ended in that status. */
  function finished(
    status: 'COMPLETED' | 'MERGED' | 'REVIEW_REQUIRED',
    patch: Patch,
    missingSections: 'problem'[] = [],
  ) {
    const sourceKey = store.nextBugSourceKey('ws');
    const { id } = store.create({
      workspaceId: 'ws',
      workspacePathSnapshot: project,
      type: 'bug',
      sourceKey,
      title: '登录 Timeout',
    });
    store.createExecution(id, { status });
    const delivery = { acceptance: { missingSections } } as unknown as DeliveryRecord;
    const detail = { reusableCapability: ' 登录 timeout ', problem: 'Slow', delivery, ...patch.detail };
    return store.update(id, { ...patch, detail: { ...store.findById(id)?.detail, ...detail } });
  }
  const eventsOf = (id: string) => store.listEvents(id).map(({ eventType }) => eventType);
  return { store, learnings, finished, eventsOf };
}

it('keeps a report as a candidate until the user accepts the delivery, once', () => {
  const { learnings, finished, eventsOf, store } = newEngine();
  const { id, sourceKey } = finished('COMPLETED', { detail: REPORT });
  expect(learnings.captureCapabilityLearning(id)).toMatchObject({
    title: `方法沉淀 · ${sourceKey}`,
    content: '登录 timeout',
    status: 'candidate',
    evidence: { sourceKey, problem: 'Slow' },
  });
  const { deliveryAcceptedAt } = learnings.acceptDelivery(id).detail;
  expect(deliveryAcceptedAt).toEqual(expect.any(String));
  expect(learnings.acceptDelivery(id).detail.deliveryAcceptedAt).toBe(deliveryAcceptedAt);
  expect(store.learnings.listCapabilityLearnings('ws', 'approved')).toHaveLength(1);
  expect(eventsOf(id)).toEqual([
    'work_item.created',
    'capability.learning_proposed',
    'work_item.delivery_accepted',
    'capability.learning_auto_approved',
  ]);
});

it.each<[string, Patch, 'candidate' | 'approved']>([
  ['merged with a passed pipeline', { ...MERGED, pipelineStatus: 'passed' }, 'approved'],
  ['merged without a pipeline', MERGED, 'candidate'],
  [
    'merged after a rejecting review',
    { ...MERGED, pipelineStatus: 'passed', reviewStatus: 'changes_requested' },
    'candidate',
  ],
  ['merged, its regression not run', { ...MERGED, pipelineStatus: 'passed', detail: REGRESSION }, 'candidate'],
  ['merged with a passed regression', { ...MERGED, detail: PASSED }, 'approved'],
  ['not merged', { ...MERGED, mrStatus: 'open', pipelineStatus: 'passed' }, 'candidate'],
])('judges experience from an item that was %s', (_name, patch, status) => {
  const { learnings, finished } = newEngine();
  expect(learnings.captureCapabilityLearning(finished('MERGED', patch).id)?.status).toBe(status);
});

it('replaces what an item reported before, unless the user has corrected or enabled it', () => {
  const { learnings, finished, store } = newEngine();
  const { id } = finished('COMPLETED', { detail: REPORT });
  const report = (reusableCapability: string | null) => {
    store.update(id, { detail: { ...store.findById(id)?.detail, reusableCapability } });
    return learnings.captureCapabilityLearning(id)?.id ?? '';
  };
  report('accepted');
  learnings.acceptDelivery(id);
  store.update(id, { detail: { ...store.findById(id)?.detail, deliveryAcceptedAt: null } });
  store.learnings.reviseCapabilityLearning(report('revised'), 'ws', 'by hand');
  report('replaced');
  report('last');
  const found = () =>
    Object.fromEntries(store.learnings.listCapabilityLearnings('ws').map(({ content, status }) => [content, status]));
  const kept = { accepted: 'approved', 'by hand': 'candidate', replaced: 'rejected' };
  expect(found()).toEqual({ ...kept, last: 'candidate' });
  report(null);
  expect(found()).toEqual({ ...kept, last: 'rejected' });
});

it('captures nothing from unfinished items, without a reported method, or for an employee without memory', () => {
  const { store, learnings, finished } = newEngine();
  const item = finished('COMPLETED', { detail: REPORT });
  expect(learnings.captureCapabilityLearning(finished('REVIEW_REQUIRED', MERGED).id)).toBeNull();
  expect(
    learnings.captureCapabilityLearning(finished('MERGED', { detail: { reusableCapability: null } }).id),
  ).toBeNull();
  const [employee] = store.employees.list();
  if (!employee) throw new Error('no employee');
  const memory = { enabled: false, limit: 5 };
  store.employees.save({ ...employee, capabilities: { ...employee.capabilities, memory } });
  expect(learnings.captureCapabilityLearning(item.id)).toBeNull();
  expect(store.learnings.listCapabilityLearnings('ws')).toEqual([]);
});

it.each<[string, Parameters<ReturnType<typeof newEngine>['finished']>]>([
  ['任务完成后才能验收交付', ['REVIEW_REQUIRED', MERGED]],
  ['交付信息不完整，请先补齐交付结果', ['COMPLETED', { detail: REPORT }, ['problem']]],
  ['代码交付需在 MR 合并并验证后验收', ['COMPLETED', {}]],
  ['代码交付需在 MR 合并并验证后验收', ['COMPLETED', { ...MERGED, mrStatus: 'open', detail: REPORT }]],
  ['配置的回归尚未通过，请先完成回归验证', ['MERGED', { ...MERGED, detail: REGRESSION }]],
  ['CI 验证失败，请先解决后再验收', ['MERGED', { ...MERGED, pipelineStatus: 'failed' }]],
])('refuses to accept a delivery: %s', (message, item) => {
  const { learnings, finished, store } = newEngine();
  const { id } = finished(...item);
  expect(() => learnings.acceptDelivery(id)).toThrow(message);
  expect(store.findById(id)?.detail.deliveryAcceptedAt).toBeUndefined();
});

it('hands approved experience to the next prompt as a read-only skill', () => {
  const { learnings, finished, store } = newEngine();
  const source = finished('MERGED', { ...MERGED, pipelineStatus: 'passed' });
  const learning = learnings.captureCapabilityLearning(source.id);
  const next = finished('COMPLETED', {});
  const applicable = learnings.applicableLearnings(next);
  expect(applicable).toEqual([learning]);

  learnings.recordLearningReferences(next.id, applicable);
  learnings.countLearningUse(applicable);
  const { memoryReferences, experienceSkill } = store.findById(next.id)?.detail ?? {};
  expect(memoryReferences).toEqual([{ id: learning?.id, version: 1 }]);
  expect(experienceSkill?.id).toMatch(/^project-experience-[0-9a-f]{12}$/);
  expect(store.learnings.listCapabilityLearnings('ws')[0]?.useCount).toBe(1);

  const block = learnings.learningPromptBlock(applicable);
  const entry = JSON.parse(/技能入口：(.*)$/.exec(block)?.[1] ?? '');
  expect(readFileSync(entry, 'utf8')).toBe(experienceSkill?.instruction);
  const experience = JSON.parse(readFileSync(join(dirname(entry), 'references/experience.json'), 'utf8'));
  expect(experience).toMatchObject([{ id: learning?.id, method: '登录 timeout', sourceWorkItemId: source.id }]);
  expect(learnings.learningPromptBlock([])).toBe('');
  const foreign = { ...applicable[0], employeeId: 'other' } as (typeof applicable)[0];
  expect(() => learnings.learningPromptBlock([...applicable, foreign])).toThrow(
    '项目经验技能只能包含同一员工与项目已确认的经验',
  );
});
