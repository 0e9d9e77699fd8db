/*
 * Tests the employee store against a real database file and a catalogue without skill folders, so
 * only official skills can be configured. Each test opens its own store and goes through the
 * public methods, covering first-time binding, saving, refused input and the checks before work is
 * assigned.
 */
import { join } from 'node:path';
import type { EmployeeInput } from '@velmor/shared/digital-employee/employee';
import { expect, it, onTestFinished } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { openEmployeeDatabase } from './database.ts';
import { EmployeeStore } from './employee-store.ts';

const DEFAULT = 'software-bug-fixer';
/**
 * The workspaces are unsorted and "b" is repeated on purpose: a saved employee must come back with
 * "a" and "b" once each.
 */
const INPUT: EmployeeInput = {
  roleId: DEFAULT,
  name: 'Ann',
  description: '',
  enabled: true,
  workspaceIds: ['b', 'a', 'b'],
};

function newStore(): EmployeeStore {
  const database = openEmployeeDatabase(join(testFolder(), 'velmor.sqlite'));
  onTestFinished(() => database.close());
  return new EmployeeStore(database, new EmployeeCatalogue(() => []));
}

it('gives a workspace the default employee only when it is first seen', () => {
  const store = newStore();
  store.provisionWorkspace('a');
  const [employee] = store.list();
  expect(employee).toMatchObject({ id: DEFAULT, agentId: `velmor-employee-${DEFAULT}`, workspaceIds: ['a'] });
  // Removes the binding to "a". Provisioning "a" again must not restore it, while "b" is new and
  // is bound, which leaves only "b".
  store.save({ ...INPUT, id: DEFAULT, workspaceIds: [] });
  store.provisionWorkspace('a');
  store.provisionWorkspace('b');
  expect(store.find(DEFAULT)?.workspaceIds).toEqual(['b']);
});

it('stores a new employee trimmed, with one binding for each workspace, and keeps capabilities that an update omits', () => {
  const store = newStore();
  const memory = { enabled: false, limit: 3 };
  const knowledge = { a: ['docs/guide.md'] };
  // With the spaces the name has 82 characters, but the limit of 80 applies after trimming.
  const { id, createdAt } = store.save({ ...INPUT, name: ` ${'n'.repeat(80)} `, capabilities: { memory, knowledge } });
  const updated = store.save({ ...INPUT, id, name: 'Bob', enabled: false });
  expect(updated).toEqual(store.find(id));
  expect(updated).toMatchObject({ name: 'Bob', enabled: false, createdAt, workspaceIds: ['a', 'b'] });
  expect(updated.capabilities).toMatchObject({ memory, knowledge, skillIds: expect.arrayContaining(['bug-analysis']) });
});

// Each row overrides a field of the valid input. An `Error` as the expectation compares the whole
// message, where a string would match a part of it.
it.each<[string, Record<string, unknown>]>([
  ['员工不存在', { id: 'unknown' }],
  ['员工名称须为 1 至 80 个字符', { name: 'n'.repeat(81) }],
  ['员工名称须为 1 至 80 个字符', { name: ' ' }],
  ['员工名称须为 1 至 80 个字符', { name: undefined }],
  ['员工职责不能超过 2000 个字符', { description: 'd'.repeat(2001) }],
  ['员工状态不合法', { enabled: 1 }],
  ['岗位不存在', { roleId: 'unknown' }],
  ['工作区关联不合法', { workspaceIds: ['a', ' '] }],
  ['记忆条数须为 1 至 10', { capabilities: { memory: { enabled: true, limit: 11 } } }],
  ['技能未安装或已停用，请更新员工技能配置', { capabilities: { skillIds: ['global:missing'] } }],
  ['知识来源只能配置到已关联的项目', { capabilities: { knowledge: { c: ['a.md'] } } }],
])('refuses with "%s" and changes nothing: %o', (message, fields) => {
  const store = newStore();
  const before = store.list();
  expect(() => store.save({ ...INPUT, ...fields })).toThrow(new Error(message));
  expect(store.list()).toEqual(before);
});

it('lets only enabled and bound employees with the wanted role take work', () => {
  const store = newStore();
  const { id } = store.save({ ...INPUT, workspaceIds: ['a'] });
  // Nothing provisioned the workspace before, as the method does that itself.
  expect(store.requireAssignment(id, 'a', DEFAULT)).toEqual(store.find(id));
  expect(() => store.requireAssignment('unknown', 'a')).toThrow('员工不存在');
  expect(() => store.requireAssignment(id, 'b')).toThrow('该员工未关联此工作区，请在员工管理中配置');
  // The employee is enabled and bound here, so only the role can be the reason.
  expect(() => store.requireAssignment(id, 'a', 'other')).toThrow('员工岗位与项目配置不匹配');
  store.save({ ...INPUT, id, enabled: false });
  expect(() => store.requireAssignment(id, 'a')).toThrow('该数字员工已停用');
});
