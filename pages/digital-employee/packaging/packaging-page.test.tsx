/*
 * Renders the packaging page against a stubbed host and checks what the user sees and what the
 * host is asked to do. The default answers of showPage cover listing and saving, and a test
 * replaces or adds answers by request name. Tests read the requests from the returned host and
 * switch the workspace through the returned store. Several of them hold an answer back or change
 * the stored list between two steps, so the order of clicks and answers is itself what they check.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { ActionResult } from '@velmor/shared/action-message';
import { afterEach, expect, test } from 'vitest';
import { createStore } from 'zustand';
import { installPageShell } from '../../shell/host/page-shell.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { PackagingPage } from './packaging-page.tsx';

afterEach(cleanup);
// RunLog calls this as soon as a run starts, and a simulated DOM without layout, such as jsdom,
// does not implement it.
Element.prototype.scrollIntoView = () => {};

/**
 * Its second pattern contains a full-width comma, at which the editor splits typed lists. If an
 * unchanged list were split on saving, it would become "out/甲" and "乙.pdf". The confirmation makes
 * a run ask first.
 */
const JOB = {
  id: 'job',
  name: 'Release',
  command: 'MCP:release',
  mcp: {
    connection: {
      type: 'local',
      command: ['sh', '-c', 'deploy'],
      environment: { KEY: '{env:DEPLOY_KEY}', NODE_OPTIONS: '-r ./a.cjs {env:A}' },
    },
    name: 'release',
    runTool: 'run',
    statusTool: 'status',
  },
  artifactPatterns: ['dist/**', 'out/甲，乙.pdf'],
  confirmation: 'Sure?',
};

/**
 * The given handlers are spread last, so they replace a default of the same name.
 */
function showPage(handlers: Parameters<typeof installTestHost>[0] = {}) {
  const host = installTestHost({
    'digitalEmployee:listPackageSchemes': () => success({ configured: true, schemes: [JOB] }),
    'digitalEmployee:savePackageSchemes': () => success({}),
    ...handlers,
  });
  installPageShell();
  const workspaces = ['a', 'b'].map((id) => ({ id, name: id }));
  // Holds just the two fields that the page selects from, hence the cast.
  const halden = createStore(() => ({ workspaces, selectedWsId: 'a' }) as unknown as HaldenValue);
  render(
    <KitProvider>
      <HaldenContext value={halden}>
        <PackagingPage />
      </HaldenContext>
    </KitProvider>,
  );
  return { host, halden };
}

/**
 * Waits for the button, so it can directly follow a step that renders later. The field of "type"
 * must already be there.
 */
const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }));
const type = (name: string, value: string) => fireEvent.change(screen.getByLabelText(name), { target: { value } });

test('the first scheme can have several output paths, and a refused save keeps the editor open', async () => {
  // Read again at each save, so the assignment below changes the answer to the second attempt.
  let answer: ActionResult = failure('打包方案 id 重复', 400);
  const { host } = showPage({
    'digitalEmployee:listPackageSchemes': () => success({ configured: false, schemes: [] }),
    'digitalEmployee:savePackageSchemes': () => answer,
  });
  await press('添加方案');
  type('方案名称', 'Test');
  type('执行命令', 'make');
  // A trailing comma has to stay in the field, or the user could not go on to type the next path.
  type('产物位置', 'dist/**,');
  expect(screen.getByLabelText('产物位置')).toHaveProperty('value', 'dist/**,');
  // Mixes both kinds of comma and ends with one, which must not produce an empty fourth pattern.
  type('产物位置', 'dist/**, *.zip，out/*.deb，');
  await press('保存方案');
  await waitFor(() => expect(screen.getAllByText('打包方案 id 重复').length).toBeGreaterThan(0));

  // The answer contains no schemes, so the page shows the list that it has sent.
  answer = success({});
  await press('保存方案');
  await screen.findByText('dist/**、*.zip、out/*.deb');
  // The last request is the accepted one. The id contains the current time, so only its form is
  // compared.
  expect(host.got('digitalEmployee:savePackageSchemes').at(-1)).toEqual({
    workspaceId: 'a',
    schemes: [
      {
        id: expect.stringMatching(/^scheme-\d+$/),
        name: 'Test',
        command: 'make',
        artifactPatterns: ['dist/**', '*.zip', 'out/*.deb'],
      },
    ],
  });
});

test('a scheme shows the program of its job, runs only after the user has agreed, and shows its progress', async () => {
  const running = { workspaceId: 'a', status: 'RUNNING', schemeId: 'job', logs: [] };
  const { host } = showPage({ 'digitalEmployee:packageApp': () => success(running) });
  await screen.findByText(/sh -c deploy/);
  // The settings stand on separate lines, which the text query reads as one space.
  screen.getByText('KEY={env:DEPLOY_KEY} NODE_OPTIONS=-r ./a.cjs {env:A}');
  await press('开始执行');
  await screen.findAllByText('Sure?');
  expect(host.got('digitalEmployee:packageApp')).toEqual([]);
  await press('确认');
  await screen.findByRole('button', { name: '执行中…' });

  const progress = { ...running, status: 'FAILED', error: 'Exit code 2', logs: ['compiling'] };
  // Differs from the next event in its workspace, so the page for "a" has to ignore it.
  act(() => host.send('digitalEmployee:packageProgress', { ...progress, workspaceId: 'b', error: 'Elsewhere' }));
  expect(screen.queryByText('Elsewhere')).toBeNull();
  act(() => host.send('digitalEmployee:packageProgress', progress));
  await screen.findByText('Exit code 2');
  screen.getByText('compiling');
});

test('a scheme that the user has chosen stays when that of the last run becomes known later', async () => {
  const late = lateAnswer();
  const scheme = (id: string) => ({ id, name: id, command: `make ${id}`, artifactPatterns: ['dist/**'] });
  const { host } = showPage({
    'digitalEmployee:listPackageSchemes': () =>
      success({ configured: true, schemes: [scheme('test'), scheme('release')] }),
    'digitalEmployee:getPackageStatus': late.handler,
    'digitalEmployee:packageApp': () => success({}),
  });
  stubResizeObserver();
  // The Select opens on mouse down, not on click.
  fireEvent.mouseDown(await screen.findByRole('combobox', { name: '执行方案' }));
  // This scheme is already shown as the first one, so choosing it changes no value but must still
  // count as a choice.
  fireEvent.click(await screen.findByText('test', { selector: '.ant-select-item-option-content' }));
  // Names the other scheme, which would be selected now if the user had not chosen before.
  await act(async () => late.give(success({ workspaceId: 'a', status: 'SUCCEEDED', schemeId: 'release' })));
  await press('开始执行');
  expect(host.got('digitalEmployee:packageApp')).toMatchObject([{ schemeId: 'test' }]);
});

test('a scheme that was written meanwhile is kept, and a changed one is shown before it runs', async () => {
  // Read at each listing, so an assignment acts like a write to the file by someone else.
  let stored: object[] = [JOB];
  const { host } = showPage({
    'digitalEmployee:listPackageSchemes': () => success({ configured: true, schemes: stored }),
    'digitalEmployee:packageApp': () => failure('changed', 409),
  });
  const saved = () => host.got('digitalEmployee:savePackageSchemes').at(-1);
  const other = { id: 'new', name: 'New', command: 'make', artifactPatterns: ['dist/**'] };
  await press('编辑');
  stored = [{ ...JOB, confirmation: 'To production?' }, other];
  type('方案名称', 'Publish');
  await press('保存方案');
  // Just the name was edited, so the new confirmation and the added scheme come from the file.
  await waitFor(() =>
    expect(saved()).toEqual({
      workspaceId: 'a',
      schemes: [{ ...JOB, name: 'Publish', confirmation: 'To production?' }, other],
    }),
  );

  // The page still shows the old scheme with its confirmation, so the run asks before the host
  // refuses it.
  stored = [{ ...other, command: 'make everything' }];
  await press('开始执行');
  await press('确认');
  await screen.findByText(/现已更新显示/);
  screen.getByText('make everything');
});

test('a file that cannot be read is not treated as empty, because the next save would then overwrite it', async () => {
  // After a failed first read, neither the list nor the empty state with its add button is
  // rendered.
  showPage({ 'digitalEmployee:listPackageSchemes': () => failure('velmor.delivery.json 解析失败') });
  await screen.findByText('velmor.delivery.json 解析失败');
  expect(screen.queryByRole('button', { name: '添加方案' })).toBeNull();
});

test('an answer for another workspace than the shown one is ignored', async () => {
  const late = lateAnswer();
  const { halden } = showPage({
    'digitalEmployee:listPackageSchemes': (params) =>
      (params as { workspaceId: string }).workspaceId === 'a' ? late.handler() : success({ configured: false }),
  });
  act(() => halden.setState({ selectedWsId: 'b' }));
  // Arrives when the page for "a" has already been replaced by that for "b".
  await act(async () => late.give(success({ configured: true, schemes: [JOB] })));
  await screen.findByText('当前工作区还没有构建方案');
  act(() => halden.setState({ selectedWsId: 'gone' }));
  await screen.findByText('请先选择工作区');
});
