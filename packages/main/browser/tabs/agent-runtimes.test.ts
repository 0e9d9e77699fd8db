/*
 * Checks which folders get a browser for the agent and when old pages are closed. Looking up a
 * folder that has no runtime yet is what triggers the clearing, so the tests fill some worktrees
 * first and then open one more. The managers are real ones from the test browser, and the list of
 * workspaces is a fixed array.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { agentRuntimes } from './agent-runtimes.ts';
import { browserRuntimeId } from './runtime-id.ts';

test('each worktree of an employee has a browser, and the pages of finished work do not pile up', async () => {
  const project = testFolder(['.velmor/worktrees/a/index.html', '.velmor/worktrees/b/index.html', 'other/index.html']);
  const { registry } = testBrowser();
  const listed = [{ id: 'ws_2', path: project }];
  const runtimes = agentRuntimes(registry, () => ({ listWorkspaces: () => listed as never }));
  const browserOf = (folder: string) => runtimes.get(browserRuntimeId(join(project, folder)));

  const first = browserOf('.velmor/worktrees/a');
  expect(first).toMatchObject({ directory: join(project, '.velmor/worktrees/a'), workspaceId: 'ws_2' });
  // Two tabs without a session and one that belongs to a session. The second is never marked as
  // done.
  const tabs = [null, null, 'ses_1'].map((sessionId) => first?.viewManager.createTab({ isAiTab: true, sessionId }));
  const [finished = '', running, shown = ''] = (await Promise.all(tabs)).map((tab) => tab?.tabId);
  first?.viewManager.markAgentTabDone(finished);
  first?.viewManager.markAgentTabDone(shown);

  // Opening the second worktree clears the first: the finished tab without a session goes, the
  // unfinished one and the one with a session stay.
  expect(browserOf('.velmor/worktrees/b')).not.toBeNull();
  expect(first?.viewManager.listTabs().map(({ id }) => id)).toEqual([running, shown]);
  // One folder exists but is no worktree, the other lies in the right place but does not exist.
  expect([browserOf('other'), browserOf('.velmor/worktrees/none')]).toEqual([null, null]);
});

test('the results of employees wait for their user, but no more than eight that nobody has looked at', async () => {
  const folders = Array.from({ length: 10 }, (_, index) => `.velmor/worktrees/${index}`);
  const project = testFolder([...folders, '.velmor/worktrees/last'].map((folder) => `${folder}/index.html`));
  const { registry } = testBrowser();
  const listed = [{ id: 'ws_2', path: project }];
  const runtimes = agentRuntimes(registry, () => ({ listWorkspaces: () => listed as never }));
  const managers = [];
  for (const folder of folders) {
    const manager = runtimes.get(browserRuntimeId(join(project, folder)))?.viewManager;
    const tab = await manager?.createTab({ isAiTab: true, sessionId: null, activate: false, presentation: 'panel' });
    manager?.noteSession(tab?.tabId ?? '', { sessionId: folder });
    // The push returns the new length, so 1 means the first manager. Its session is opened, which
    // makes its result a seen one.
    if (managers.push(manager) === 1) manager?.activateSession(folder);
  }
  // Ten results less the seen one leave nine unseen. The limit of eight closes the oldest, at
  // index 1, and the seen one at index 0 does not count.
  runtimes.get(browserRuntimeId(join(project, '.velmor/worktrees/last')));
  expect(managers.map((manager) => manager?.tabCount())).toEqual([1, 0, 1, 1, 1, 1, 1, 1, 1, 1]);
});

test('a workspace whose worktrees cannot be read does not keep the agent from browsing in another', () => {
  const { registry } = testBrowser();
  // Here the name is created as a file, so no worktrees can be listed below it.
  const [unreadable, readable] = [testFolder(['.velmor']), testFolder()];
  const listed = [unreadable, readable].map((path, index) => ({ id: `ws_${index}`, path }));
  const runtimes = agentRuntimes(registry, () => ({ listWorkspaces: () => listed as never }));
  // The unreadable workspace is listed first, so the search has to get past it to reach the
  // second.
  expect(runtimes.get(browserRuntimeId(readable))).toMatchObject({ directory: readable, workspaceId: 'ws_1' });
});
