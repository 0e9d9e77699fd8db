/*
 * Tests the artifact list and the preview pane against a simulated host, with the real artifact
 * store behind the list. The file preview itself is replaced by a line of text, so the pane's
 * tests check what is handed to it and not how it draws. Labels are matched in Chinese except
 * where a test switches the language.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { fieldsOf } from '@velmor/shared/is-record';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { artifact } from '../../conversation/testing/sample-messages.ts';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import { i18n } from '../../shell/base/translation.ts';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { ArtifactsPanel } from './artifacts-panel.tsx';
import { FilePreviewPane } from './file-preview-pane.tsx';

// Prints the address, name, type and size of the content, or `by address` when the pane passes no
// content. Each expected string in the table below has this form.
vi.mock('../../conversation/file-preview/file-preview.tsx', () => ({
  FilePreview: ({ files: [file] }: { files: { url: string; name: string; type: string; content?: Blob }[] }) => (
    <output>{`${file?.url} ${file?.name} ${file?.type} ${file?.content?.size ?? 'by address'}`}</output>
  ),
}));

afterEach(cleanup);

/**
 * The panel reads nothing but `selectedSessionId` from the context, which is why a state with this
 * one field can be cast to the full type.
 */
function showList(selectedSessionId: string | null) {
  const state = { selectedSessionId };
  const handlers = { onReveal: vi.fn(), onPreview: vi.fn() };
  render(
    <HaldenContext value={createStore(() => state as HaldenValue)}>
      <ArtifactsPanel workspaceRoot="/work" {...handlers} />
    </HaldenContext>,
  );
  return handlers;
}

/**
 * The heading between the groups is a list item as well, so it appears among the rows.
 */
const rows = () => screen.queryAllByRole('listitem').map((row) => row.textContent);
const click = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test('changed files are listed below those that are delivered, and a filter that no longer matches can be cleared', () => {
  // Rendered before the session has artifacts, so that the empty state comes first. `getByText`
  // throws when the text is missing and thus serves as the assertion.
  showList('changes');
  screen.getByText('暂无产物');
  const changed = { source: 'file-change-fallback', delivery: false } as const;
  const code = artifact('src/a.py', { ...changed, kind: 'code', content: 'a\nb\n' });
  // The store is changed from outside React, so `act` is needed to have the list rendered again
  // before the next check.
  act(() => artifactStore.upsert('changes', [code, artifact('b.md', changed)], 1));
  // Nothing is delivered yet, hence no heading. The final line break of `a.py` is not counted as a
  // third line.
  expect(rows()).toEqual(['a.py2 行', 'b.md']);

  click('代码');
  expect([rows(), screen.getByText('1 / 2')]).toEqual([['a.py2 行'], expect.anything()]);
  // A second click on the pressed kind takes the filter away again.
  click('代码');
  expect(rows()).toHaveLength(2);

  act(() => artifactStore.upsert('changes', [artifact('report.md')], 2));
  expect(rows()).toEqual(['report.md', '其他改动的文件', 'a.py2 行', 'b.md']);

  click('代码');
  // Removes the last code file while the code filter is on. The filter buttons vanish with it,
  // because one kind is left, so the button in the empty state is the way back to the list.
  act(() => artifactStore.removeByPath('changes', 'src/a.py'));
  click('清除筛选');
  expect([rows(), screen.queryByRole('button', { name: '全部' })]).toEqual([
    ['report.md', '其他改动的文件', 'b.md'],
    null,
  ]);
  screen.getByText('2 个产物');
});

test('a website opens in the browser, anything else in a preview, and revealing opens nothing', () => {
  artifactStore.upsert('site', [artifact('out/index.html', { kind: 'website' }), artifact('a.md')], 1);
  const browsed = vi.fn();
  // The built-in browser is observed through the window event that the request raises.
  onTestFinished(onWindowEvent('browser:open-url-in-tab', browsed));
  const { onReveal, onPreview } = showList('site');
  click('index.html');
  click('a.md');
  for (const button of screen.getAllByRole('button', { name: '在文件管理器中显示' })) fireEvent.click(button);
  // The website arrives resolved against `/work`, while the preview and reveal callbacks below get
  // the paths as recorded.
  expect(browsed.mock.calls).toEqual([[{ path: '/work/out/index.html' }]]);
  expect(onPreview.mock.calls).toEqual([['a.md']]);
  expect(onReveal.mock.calls).toEqual([['out/index.html'], ['a.md']]);
});

// The first case has a space and `#` in its name: they must be escaped in the address, where `#`
// would start a fragment, but not in the name. The third shows that a `file:` address is read like
// a workspace file, the last that other addresses are passed on with the name `file`.
test.each([
  ['a workspace file', { path: 'a #1.md' }, 'appfile:///work/a%20%231.md a #1.md text/markdown 2'],
  ['a large file', { path: 'film.mp4' }, 'appfile:///work/film.mp4 film.mp4 video/mp4 by address'],
  ['a file address', { externalPreview: { url: 'file:///b.pdf' } }, 'appfile:///b.pdf b.pdf application/pdf 2'],
  ['any other address', { externalPreview: { url: 'appfile:///b', mime: 'x/y' } }, 'appfile:///b file x/y by address'],
])('the pane hands %s to the preview', async (_name, props, expected) => {
  // A size of 1e9 bytes puts the film above the limit for large files, so it is never read. The
  // other local files return two bytes, which is the 2 in the expected text.
  installTestHost({
    'fileOps:info': (params) =>
      success({ isFile: true, size: fieldsOf(params).filePath === '/work/film.mp4' ? 1e9 : 2 }),
    'filePreview:readLocal': () => success({ buffer: [1, 2] }),
  });
  // The spread comes last, so a case's own `path` replaces the empty one.
  render(<FilePreviewPane path="" workspaceRoot="/work" {...props} />);
  await screen.findByText(expected);
});

test('a missing file is reported once, in the pane, and a late answer for the file before is dropped', async () => {
  const slow = lateAnswer();
  const host = installTestHost({
    'filePreview:readLocal': (params) =>
      fieldsOf(params).path === '/slow' ? slow.handler() : failure('文件不存在', 404),
  });
  const { rerender } = render(<FilePreviewPane path="/slow" />);
  // Waits until the read of `/slow` is under way. Otherwise the path could change first, and there
  // would be no late answer to drop.
  await vi.waitFor(() => expect(host.got('filePreview:readLocal')).toHaveLength(1));
  rerender(<FilePreviewPane path="/gone" />);
  await screen.findByRole('heading');
  // Were this answer accepted, the preview would replace the heading. The empty list of toasts
  // shows that the failure is reported in the pane alone.
  await act(async () => slow.give(success({ buffer: [1] })));
  expect([screen.getByRole('heading').textContent, toasts()]).toEqual(['文件不存在', []]);

  await i18n.changeLanguage('en');
  // The language is shared by the tests of this file, so it is set back afterwards.
  onTestFinished(() => void i18n.changeLanguage('zh'));
  // The host's message is still Chinese, so the English heading proves that the pane words a 404
  // itself.
  rerender(<FilePreviewPane path="/gone too" />);
  await screen.findByRole('heading', { name: 'The file does not exist' });
});
