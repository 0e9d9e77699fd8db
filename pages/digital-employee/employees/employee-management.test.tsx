/*
 * Drives EmployeeManagement as a user would, with one employee, one role and a mocked `onSave`.
 * `show` mounts the page and returns the mock, so that a test can act on the page and then read
 * what was submitted. The small helpers find controls by their visible labels. Several tests
 * depend on gaps in the fixtures: the employee refers to a workspace and a skill that the props do
 * not list.
 */
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { ComponentProps } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { claimUnsentTexts } from '../../shell/host/unsent-texts.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { EmployeeManagement } from './employee-management.tsx';

// `screen` searches the whole document, so a page left over from the previous test would give
// `getByRole` two matches and make it throw.
afterEach(cleanup);
stubResizeObserver();

type Props = ComponentProps<typeof EmployeeManagement>;

const skill = (id: string) => ({
  id,
  name: id,
  description: '',
  version: '1',
  source: 'global' as const,
  installed: true,
});
const tool = (id: string) => ({
  id,
  name: id,
  description: '',
  version: '1',
  kind: 'builtin' as const,
  permissions: [],
});
const ROLE = {
  ...{ id: 'r', version: '1', name: 'Engineer', description: 'Fixes bugs.', taskTypes: [], workflowId: 'w' },
  skills: [skill('analysis')],
  tools: [tool('git-commit'), tool('merge-request'), tool('regression')],
};
/**
 * `ws_gone` and `global:gone` match nothing that `show` passes in. They stand for a removed
 * workspace and a missing skill, while `ws_docs` and `analysis` do resolve.
 */
const EMPLOYEE: Props['employees'][number] = {
  ...{
    id: 'e1',
    agentId: 'a',
    roleId: 'r',
    name: 'Fixer',
    description: '',
    enabled: true,
    createdAt: '',
    updatedAt: '',
  },
  workspaceIds: ['ws_docs', 'ws_gone'],
  capabilities: {
    skillIds: ['analysis', 'global:gone'],
    workflowId: 'w',
    projectSkillsEnabled: false,
    memory: { enabled: false, limit: 5 },
    knowledge: { ws_gone: ['old.md'], ws_docs: ['guide.md'] },
  },
};

/**
 * `props` is spread last, so a test can override any default. The saved record gets the id
 * `saved`, which no listed employee has, so after a save the page falls back to the first
 * employee.
 */
function show(props: Partial<Props> = {}) {
  const onSave = vi.fn<Props['onSave']>(async (input) => ({ ...EMPLOYEE, ...input, id: 'saved' }));
  render(
    <KitProvider>
      <EmployeeManagement
        employees={[EMPLOYEE]}
        roles={[ROLE]}
        skills={['analysis', 'testing'].map(skill)}
        skillLimit={2}
        workspaces={[{ id: 'ws_docs', name: 'docs', path: '/docs', workspaceType: 'local' }]}
        workspaceCapabilities={{ ws_docs: { isGitRepository: false } }}
        taskCounts={{}}
        onSave={onSave}
        onInspect={() => {}}
        {...props}
      />
    </KitProvider>,
  );
  return onSave;
}

const press = (name: string | RegExp) => userEvent.click(screen.getByRole('button', { name }));
const box = (name: string | RegExp) => screen.getByRole<HTMLInputElement>('checkbox', { name });
const field = (name: string) => screen.getByLabelText(name, { selector: 'input, textarea' });
/**
 * Replaces the whole value in one change event, so the field needs neither focus nor clearing
 * first.
 */
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } });

test('an employee without a repository shows no git tools', () => {
  show();
  // `getByRole` throws unless there is exactly one list item, so this also proves that
  // `git-commit` and `merge-request` are left out.
  expect(within(screen.getByRole('region', { name: '岗位工具' })).getByRole('listitem').textContent).toBe('regression');
  screen.getByText('已停用自动积累与读取，历史记忆保留。');
});

test('removing a skill allows another one, and documents are saved only for bound workspaces', async () => {
  const onSave = show();
  await press('编辑员工');
  // The employee already has two skill ids and the limit is 2. The missing skill counts too, so
  // `testing` stays locked until that one is unticked.
  expect(box('testing').disabled).toBe(true);
  await userEvent.click(box(/^gone/));
  await userEvent.click(box('testing'));
  // Spaces around a path and the blank line must disappear: this text is saved as `guide.md` and
  // `faq.txt`.
  type('文档路径（相对项目目录）', ' guide.md \n\n  faq.txt');
  await userEvent.click(screen.getByText('已移除工作区（1）'));
  await userEvent.click(box('ws_gone'));
  await press('保存员工');

  const [input] = onSave.mock.calls[0] ?? [];
  expect(input).toMatchObject({ id: 'e1', workspaceIds: ['ws_docs'] });
  // `toMatchObject` compares arrays in full, so a leftover `global:gone` would fail here.
  expect(input?.capabilities).toMatchObject({
    skillIds: ['analysis', 'testing'],
    knowledge: { ws_docs: ['guide.md', 'faq.txt'] },
  });
  expect(screen.queryByRole('form')).toBeNull();
});

test('a new employee that the host refuses stays in its form', async () => {
  const onSave = show();
  // The first refusal has a message, which is shown as it is. The second has an empty one, which
  // leads to the general text.
  onSave.mockRejectedValueOnce(new Error('员工名称不合法')).mockRejectedValueOnce(new Error(''));
  await press('新建员工');
  type('员工名称', 'Tester');
  await press('保存员工');
  expect((await screen.findByRole('alert')).textContent).toBe('员工名称不合法');
  await press('保存员工');
  expect((await screen.findByRole('alert')).textContent).toBe('员工保存失败，请重试');
  expect(field('员工名称')).toHaveProperty('value', 'Tester');
  // Only the name was typed. The description, the skill and the workflow equal those of `ROLE`.
  // `toEqual` treats an undefined property as absent, so an undefined `id` would pass too.
  expect(onSave.mock.calls[1]?.[0]).toEqual({
    ...{ roleId: 'r', name: 'Tester', description: 'Fixes bugs.', enabled: true, workspaceIds: [] },
    capabilities: {
      skillIds: ['analysis'],
      workflowId: 'w',
      projectSkillsEnabled: false,
      memory: { enabled: true, limit: 5 },
      knowledge: {},
    },
  });
});

test('pasted responsibilities that are too long stay whole, and are not saved before they are shorter', async () => {
  const onSave = show();
  await press('编辑员工');
  await userEvent.clear(field('职责与工作要求'));
  await userEvent.click(field('职责与工作要求'));
  await userEvent.paste('x'.repeat(2001));
  screen.getByText('2001 / 2000');
  expect(field('职责与工作要求')).toHaveProperty('value.length', 2001);
  expect(screen.getByRole('button', { name: '保存员工' })).toHaveProperty('disabled', true);
  // The limit itself is allowed: 2001 characters lock the button, 2000 do not.
  type('职责与工作要求', 'x'.repeat(2000));
  await press('保存员工');
  expect(onSave.mock.calls[0]?.[0].description).toHaveLength(2000);
});

test('selecting another employee asks before it discards what was typed', async () => {
  show();
  await userEvent.click(screen.getByRole('button', { name: '新建员工' }));
  const name = screen.getByLabelText('员工名称');
  await userEvent.type(name, 'Tester');
  await userEvent.click(screen.getByRole('button', { name: /Fixer/ }));
  await userEvent.click(await screen.findByRole('button', { name: '继续填写' }));
  expect(name).toHaveProperty('value', 'Tester');
  await userEvent.click(screen.getByRole('button', { name: /Fixer/ }));
  await userEvent.click(await screen.findByRole('button', { name: '放弃' }));
  await screen.findByRole('button', { name: '编辑员工' });
});

test('a half-written form is there again after another page was shown, until it is saved or discarded', async () => {
  claimUnsentTexts('Ann');
  // Stored texts outlive `cleanup`. This hook runs even when an assertion fails, so they cannot
  // reach later tests.
  onTestFinished(() => localStorage.clear());
  // Unmounting does not go through the form's `close`, so nothing is forgotten. The new mount
  // starts with empty React state and has to get the texts from storage.
  const leavePage = (changed?: Partial<Props>) => {
    cleanup();
    show(changed);
  };
  show();
  await press('新建员工');
  type('职责与工作要求', 'Keeps the changelog.');
  leavePage();
  await press('编辑员工');
  // Texts are kept for each employee separately: what was typed for the new one must not turn up
  // in Fixer's form.
  expect(field('职责与工作要求')).toHaveProperty('value', '');
  type('员工名称', 'Fixer of the web shop');

  // The record changes while the form is away. The typed name must come back together with the
  // current workspaces, so `ws_gone` and `ws_new` make two removed ones.
  leavePage({ employees: [{ ...EMPLOYEE, workspaceIds: [...EMPLOYEE.workspaceIds, 'ws_new'] }] });
  await press('编辑员工');
  expect(field('员工名称')).toHaveProperty('value', 'Fixer of the web shop');
  screen.getByText('已恢复上次未保存的修改，保存后才会生效。');
  screen.getByText('已移除工作区（2）');
  await press('新建员工');
  // Discarding applies to Fixer's form alone. The new employee's text, kept since the first visit,
  // is there when its form opens next.
  await userEvent.click(await screen.findByRole('button', { name: '放弃' }));
  expect(field('职责与工作要求')).toHaveProperty('value', 'Keeps the changelog.');
  type('员工名称', 'Writer');
  await press('保存员工');

  leavePage();
  await press('编辑员工');
  // Fixer's text was discarded and the new employee's was saved, so both forms now open without
  // restored texts.
  expect(field('员工名称')).toHaveProperty('value', 'Fixer');
  expect(screen.queryByText(/已恢复/)).toBeNull();
  await press('取消');
  await press('新建员工');
  expect(field('员工名称')).toHaveProperty('value', '');
});

test('closing a form returns the focus to the button that opened it', async () => {
  show();
  await press('新建员工');
  expect(document.activeElement).toBe(field('员工名称'));
  await press('取消');
  expect(document.activeElement?.textContent).toBe('新建员工');
});

test('the role shows a single notice that it cannot be changed yet', async () => {
  show();
  await press('编辑员工');
  const role = screen.getByRole('combobox', { name: '岗位模板' });
  // One attempt by key and one by mouse must together leave a single notice.
  fireEvent.keyDown(role, { key: 'ArrowDown' });
  await userEvent.click(role);
  expect(await screen.findAllByText('功能完善中，敬请期待')).toHaveLength(1);
  expect(document.querySelector('.ant-select-item-option')).toBeNull();
});
