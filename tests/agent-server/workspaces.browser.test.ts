import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { newUser, signedInUser } from '../testing/new-user.ts';

it('refuses invalid requests to app:// with the messages that the pages expect', async () => {
  const { home, start } = await newUser();
  const { program } = await start();
  const file = join(home.folder, 'file');
  writeFileSync(file, '');
  const badNames = ['', '..', '...', 'con', 'Lpt1.txt', 'dot.', 'a/b', 'what?', 'tab\there'];
  const refusals: [route: string, body: object | undefined, status: number, error: string][] = [
    ['workspace/select', undefined, 404, 'Not found'],
    ['workspace/select', { workspaceId: 'ws_0' }, 500, 'Error: Workspace not found: ws_0'],
    ['workspace/create', { path: ' ' }, 400, 'path is required'],
    ['workspace/create', { path: join(home.folder, 'none') }, 400, 'Folder does not exist'],
    ['workspace/create', { path: file }, 400, 'Path is not a directory'],
    ['workspace/create', { path: home.makeFolder('OneDrive - Firm', 'a') }, 400, 'cloud_sync_path_not_supported'],
    ['workspace/create-project-folder', { name: 'defaultTask' }, 409, 'already_exists'],
    ...badNames.map((name): (typeof refusals)[0] => ['workspace/create-project-folder', { name }, 400, 'invalid_name']),
    ['workspace/activate', { workspaceId: 'ws_0' }, 400, 'workspaceId and workspacePath are required'],
    ['workspace/update-display-name', { workspaceId: 'ws_0' }, 404, 'Error: Workspace not found: ws_0'],
    ['workspace/forget', {}, 400, 'workspaceId or path is required'],
    [
      'activity/reconcile-session',
      { directory: '/a', sessionId: 'b', running: 'true' },
      400,
      'directory, sessionId and running are required',
    ],
    ['session-events/subscribe', {}, 400, 'sessionID is required'],
  ];
  for (const [route, body, status, error] of refusals) {
    const answer = await program.fetch(`app://${route}`, body);
    expect(answer, `${route} ${JSON.stringify(body)}`).toMatchObject({ status, data: { error } });
  }
});

it('creates, renames, activates and removes a project, and keeps at most five pins', async () => {
  const { home, program, agent } = await signedInUser();
  const path = join(home.folder, 'velmor-workspaces', '年度 报告');
  const made = await program.fetch('app://workspace/create-project-folder', { name: ' 年度 报告 ' });
  expect(made.data).toEqual({ folder: path });
  const workspace = await agent.addWorkspace(path, 'allow');
  const workspaceId = workspace.id;

  await program.fetch('app://workspace/update-display-name', { workspaceId, displayName: 'Report' });
  await program.fetch('app://workspace/activate', { workspaceId, workspacePath: path });
  await program.hears('haldenServiceUpdated', (info) => info.workspaceId === workspaceId);
  const pin = (sessionId: string) =>
    program.request('halden:pinSession', { workspaceId, sessionId, title: sessionId, timeUpdated: 1 });
  for (const sessionId of 'abcde') await pin(sessionId);
  expect(await pin('f')).toMatchObject({ code: 409, msg: 'Pin limit reached (5); cannot pin more sessions' });
  await program.request('halden:unpinSession', { workspaceId, sessionId: 'a' });
  await program.request('halden:patchPinnedSnapshot', { workspaceId, sessionId: 'b', title: 'B' });

  const pinnedSessions = [...'Bcde'].map((title) => ({ title }));
  expect((await program.fetch('app://workspace/bootstrap')).data).toMatchObject({
    watchedId: workspaceId,
    workspaces: [{ name: 'defaultTask' }, { name: '年度 报告', displayName: 'Report', pinnedSessions }],
  });
  const forgotten = await program.fetch('app://workspace/forget', { path });
  expect(forgotten.data).toMatchObject({ workspaces: [{ name: 'defaultTask' }] });
  expect(existsSync(path)).toBe(true);
});

it('imports the workspaces of an earlier version, and registers them with the agent server', async () => {
  const { home, start } = await newUser();
  const kept = { id: 'old-1', name: 'Kept', path: home.makeFolder('kept') };
  const gone = { id: 'old-2', name: 'Gone', path: join(home.folder, 'gone') };
  mkdirSync(home.userData, { recursive: true });
  writeFileSync(join(home.userData, 'workspaces.json'), JSON.stringify({ workspaces: [kept, gone] }));

  const { agent } = await start();
  await home.registrationDone();

  expect(await agent.call('/workspaces')).toMatchObject({ items: [{ name: 'defaultTask' }, { name: 'Kept' }] });
  expect(existsSync(join(kept.path, '.zarn', 'zarn.jsonc'))).toBe(true);
});
