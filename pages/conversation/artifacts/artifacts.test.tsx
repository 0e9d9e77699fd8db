/*
 * Checks the ordering functions on plain lists, and the application menu against a test host. The
 * menu tests click through OpenWithMenu and compare the recorded localFile:open calls, whose appId
 * tells whether an application was named.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import { failure, installTestHost, success, toasts } from '../../shell/testing/test-host.ts';
import { artifact } from '../testing/sample-messages.ts';
import { latestPerFile, panelArtifacts, primaryArtifact } from './artifact-order.ts';
import { OpenWithMenu } from './open-with-menu.tsx';

afterEach(cleanup);

const pathsOf = (list: SessionArtifact[]) => list.map(({ path }) => path);
const app = (id: string, isDefault = false) => ({ id, name: `App ${id}`, isDefault });

test('two spellings of one path give one artifact, the later one', () => {
  const list = [artifact('./out\\a.md', { size: 1 }), artifact('out/a.md', { size: 2 })];
  expect(latestPerFile(list)).toMatchObject([{ path: 'out/a.md', size: 2 }]);
  // A third spelling meets the same file, but its time of -1 is older than the held one, so size 2
  // stays although this entry comes last.
  expect(latestPerFile([...list, artifact('out//a.md', { updatedAt: -1 })])).toMatchObject([{ size: 2 }]);
});

test('the newest round comes first, and the first file of its presentation is the main one', () => {
  // Round 4 is the newest, yet this file was not delivered, so it must stay out while delivered
  // files exist.
  const changed = artifact('changed', { source: 'file-change-fallback', delivery: false, roundNumber: 4 });
  const list = [
    artifact('old', { roundNumber: 2, presentationIndex: 0, updatedAt: 9 }),
    artifact('second', { roundNumber: 3, presentationID: 'p', presentationIndex: 1, updatedAt: 5, primary: true }),
    artifact('first', { roundNumber: 3, presentationID: 'p', presentationIndex: 0 }),
    changed,
  ];
  // 'old' has time 9 against 5 for 'second' and still comes after it: the round outweighs the
  // time.
  expect(pathsOf(panelArtifacts(list))).toEqual(['first', 'second', 'old']);
  // 'second' carries the primary flag, but index 0 is looked for first.
  expect(primaryArtifact(list)?.path).toBe('first');
  // Alone, the changed file is listed in the panel, but it still doesn't become the primary
  // artifact.
  expect([panelArtifacts([changed]), primaryArtifact([changed])]).toEqual([[changed], undefined]);
});

test.each([
  ['no application', [], undefined],
  ['only the default one', [app('a', true)], undefined],
  ['only another one', [app('a')], 'a'],
])('"open with" needs no menu for %s, and two quick clicks open the file once', async (_name, apps, appId) => {
  const host = installTestHost({ 'localFile:listApps': () => success(apps), 'localFile:open': () => success() });
  render(<OpenWithMenu path="/a.md" />);
  const button = screen.getByRole('button');
  fireEvent.click(button);
  fireEvent.click(button);
  // The button stays busy until the open call has returned, so the calls compared next are
  // complete.
  await waitFor(() => expect(button.ariaBusy).toBe('false'));
  // One call in all three cases, and only a sole application that isn't the default is named in
  // it.
  expect(host.got('localFile:open')).toEqual([{ path: '/a.md', appId }]);
  expect([screen.queryByRole('menu'), toasts()]).toEqual([null, []]);
});

test('"open with" offers several applications, and shows its own message when the chosen one fails', async () => {
  const host = installTestHost({
    'localFile:listApps': () => success([app('a', true), app('b')]),
    'localFile:open': () => failure('ENOENT'),
  });
  render(<OpenWithMenu path="/a.md" />);
  fireEvent.click(screen.getByRole('button'));
  const menu = await screen.findByRole('menu');
  // The menu itself takes the focus, not its first item.
  expect([menu.textContent, document.activeElement]).toEqual(['App a默认App b', menu]);

  fireEvent.click(screen.getByRole('menuitem', { name: 'App b' }));
  await waitFor(() => expect(toasts()).toEqual([expect.stringContaining('无法打开文件')]));
  expect(host.got('localFile:open')).toEqual([{ path: '/a.md', appId: 'b' }]);
  // The menu closes on the choice itself, so a failing host doesn't bring it back.
  expect(screen.queryByRole('menu')).toBeNull();
});
