import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceListResult } from '@velmor/shared/actions/workspace';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { newUser, signedInUser } from '../testing/new-user.ts';

it('refuses invalid requests to app:// with the messages that the pages expect', async () => {
  const { home, start } = await newUser();
  const { program } = await start();
  const file = join(home.folder, 'file');
  writeFileSync(file, '');
  // The names stand for different reasons to refuse a folder: empty, nothing but dots, device
  // names that Windows reserves in either letter case and even with an extension, a final dot, a
  // path separator, a forbidden character and a control character.
  const badNames = ['', '..', '...', 'con', 'Lpt1.txt', 'dot.', 'a/b', 'what?', 'tab\there'];
  // A row with the body undefined tests a request without a body. The row for '/proc' needs a
  // system where that folder exists but takes no new files. In the row for
  // 'activity/reconcile-session' all three fields are present, but running is a string instead of
  // a boolean, and that counts as missing.
  const refusals: [route: string, body: object | undefined, status: number, error: string][] = [
    ['workspace/select', undefined, 404, 'Not found'],
    ['workspace/select', { workspaceId: 'ws_0' }, 500, 'Error: Workspace not found: ws_0'],
    ['workspace/create', { path: ' ' }, 400, 'path is required'],
    ['workspace/create', { path: join(home.folder, 'none') }, 400, 'Folder does not exist'],
    ['workspace/create', { path: file }, 400, 'Path is not a directory'],
    ['workspace/create', { path: '/proc' }, 400, 'folder_not_writable'],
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
    // One program answers the whole table, so a refused request must not leave anything behind
    // that changes a later answer. The route and the body are in the message because the rows
    // share one assertion.
    const answer = await program.fetch(`app://${route}`, body);
    expect(answer, `${route} ${JSON.stringify(body)}`).toMatchObject({ status, data: { error } });
  }
});

it('creates, renames, activates and removes a project, and keeps at most five pins', async () => {
  const { home, program, agent } = await signedInUser();
  const path = join(home.folder, 'velmor-workspaces', '年度 报告');
  // The spaces around the name must go while the one inside stays, as the expected path shows. The
  // answer is compared with toEqual, so it holds the folder and no id. The project gets its id
  // when the folder is added below.
  const made = await program.fetch('app://workspace/create-project-folder', { name: ' 年度 报告 ' });
  expect(made.data).toEqual({ folder: path });
  const workspace = await agent.addWorkspace(path, 'allow');
  const workspaceId = workspace.id;

  await program.fetch('app://workspace/update-display-name', { workspaceId, displayName: 'Report' });
  await program.fetch('app://workspace/activate', { workspaceId, workspacePath: path });
  await program.hears('haldenServiceUpdated', (info) => info.workspaceId === workspaceId);
  const pin = (sessionId: string) =>
    program.request('halden:pinSession', { workspaceId, sessionId, title: sessionId, timeUpdated: 1 });
  // The pins are awaited one after the other, so the fifth is stored before 'f' is tried and the
  // refusal cannot depend on timing.
  for (const sessionId of 'abcde') await pin(sessionId);
  expect(await pin('f')).toMatchObject({ code: 409, msg: 'Pin limit reached (5); cannot pin more sessions' });
  await program.request('halden:unpinSession', { workspaceId, sessionId: 'a' });
  await program.request('halden:patchPinnedSnapshot', { workspaceId, sessionId: 'b', title: 'B' });

  // Pinning a to e, removing a and renaming b leaves the titles B, c, d and e. Although
  // toMatchObject ignores additional fields, it compares the length and order of arrays, so a
  // fifth pin or a third workspace would fail here.
  const pinnedSessions = [...'Bcde'].map((title) => ({ title }));
  expect((await program.fetch('app://workspace/bootstrap')).data).toMatchObject({
    watchedId: workspaceId,
    workspaces: [{ name: 'defaultTask' }, { name: '年度 报告', displayName: 'Report', pinnedSessions }],
  });
  // This removes the project by its path, where other tests use the id. The project leaves the
  // list, but the user's folder must stay on the disk.
  const forgotten = await program.fetch('app://workspace/forget', { path });
  expect(forgotten.data).toMatchObject({ workspaces: [{ name: 'defaultTask' }] });
  expect(existsSync(path)).toBe(true);
});

it('keeps a project whose folder is away for a moment, with its name, mode, pins and jobs, also over a restart', async () => {
  const { home, program, agent, start } = await signedInUser();
  const { id, path } = await agent.addWorkspace(home.makeFolder('drive', 'project'), 'smart');
  writeFileSync(join(path, 'notes.txt'), '');
  await program.fetch('app://workspace/update-display-name', { workspaceId: id, displayName: 'Mine' });
  const { id: sessionId } = await agent.openSession({ id });
  await program.request('halden:pinSession', { workspaceId: id, sessionId, title: 'Plan', timeUpdated: 1 });
  const input = { name: 'Yearly', cron: '0 0 1 1 *', prompt: 'Report' };
  await program.request('cron:createJob', { workspaceId: id, input });
  // Collects the list entry with its name and pins, the mode and the jobs. The program is a
  // parameter because the same question is put to the one before the restart and to the one after
  // it.
  const stateOf = async (running: typeof program) => {
    const { data } = await running.fetch<WorkspaceListResult>('app://workspace/bootstrap');
    const mode = await running.request('halden:getPermissionMode', { workspaceId: id });
    const jobs = await running.request('cron:listJobs', { workspaceId: id });
    return [data.workspaces.find((workspace) => workspace.id === id), mode.data, jobs.data];
  };
  const before = await stateOf(program);
  await home.registrationDone();

  renameSync(path, `${path}-away`);
  // The list is requested while the folder is away, so a program that drops missing projects at
  // this point would fail the comparison at the end.
  await program.fetch('app://workspace/bootstrap');
  await expect(agent.openSession({ id })).rejects.toThrow('folder_missing');
  const change = await program.request('halden:updatePermissionMode', { workspaceId: id, mode: 'allow' });
  expect(change.msg).toBe(`项目文件夹不存在：${path}`);
  await program.request('halden:restartEngine');
  await home.registrationDone();
  await program.stop();
  // Mounting needs rights that a test may lack, so the server's list gets what it stores for a mounted drive.
  const list = join(home.userData, 'velmor-data', 'workspaces.json');
  // The lookahead matches the place before the path without consuming it, so '"path":
  // "/x/drive/project"' becomes '"isMountPoint": true, "path": "/x/drive/project"'. The edit has
  // to come between stop and start, while no program is running that could write its own version
  // of the list.
  writeFileSync(list, readFileSync(list, 'utf8').replace(/(?="path": "[^"]*project")/, '"isMountPoint": true, '));
  const next = await start();
  await home.registrationDone();
  expect(existsSync(path)).toBe(false);

  // An earlier version may have written there before anybody noticed.
  mkdirSync(join(path, '.zarn'), { recursive: true });
  await next.program.request('halden:ensureStarted');
  const refused = { msg: `项目文件夹不存在：${path}` };
  const wider = { workspaceId: id, mode: 'allow' } as const;
  expect(await next.program.request('halden:updatePermissionMode', wider)).toMatchObject(refused);
  expect(await next.program.request('cron:createJob', { workspaceId: id, input })).toMatchObject(refused);
  // The path exists again by now, but it holds nothing of the project. The refused requests must
  // not have added a file to it, or the real folder would meet a second version of itself on its
  // return.
  expect(readdirSync(path, { recursive: true })).toEqual(['.zarn']);
  // A folder cannot be renamed onto one that has content, so the leftover has to go first.
  rmSync(path, { recursive: true });
  renameSync(`${path}-away`, path);
  // Comparing the last positions in the log demands a schedule that is newer than the newest
  // registration; a line from before the return is not enough. If neither text is there, both
  // positions are -1 and the wait goes on.
  await until('the scheduled job', () => {
    const log = home.log();
    return log.lastIndexOf('started, 1 job(s) scheduled') > log.lastIndexOf('[Halden] Registering');
  });
  // The first item is the list entry, the others are the mode and the jobs. With isNew set to
  // undefined, toEqual accepts an entry that no longer has that mark but is otherwise the same.
  const [record, ...others] = before;
  expect(await stateOf(next.program)).toEqual([{ ...record, isNew: undefined }, ...others]);
  await next.agent.openSession({ id });
});

it('keeps the stricter mode that is in the file of a project, at a start, after its removal, and without its record', async () => {
  const { home, program, agent, start } = await signedInUser();
  const { id, path } = await agent.addWorkspace(home.makeFolder('project'), 'allow');
  await home.registrationDone();
  const modeOf = async (running: typeof program) =>
    (await running.request('halden:getPermissionMode', { workspaceId: id })).data?.permissionMode;
  const file = join(path, '.zarn', 'zarn.jsonc');

  const modes = join(home.userData, 'velmor-data/velmor-dev-data/config/zarn/workspace-permissions.json');
  rmSync(modes);
  // A folder in the place of the file makes storing the mode fail. The request has to report that
  // with 500, and the mode in force must remain 'allow'. The rmdirSync below also demands that
  // nothing was put into that folder.
  mkdirSync(modes);
  const change = await program.request('halden:updatePermissionMode', { workspaceId: id, mode: 'smart' });
  expect([change.code, await modeOf(program)]).toEqual([500, 'allow']);
  rmdirSync(modes);
  // Only the permission changes; the other settings of the project's file are carried over.
  // JSON.parse works here as long as that file has no comments in it.
  const content = JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), permission: 'ask' });
  await agent.call(`/workspace/${id}/zarn-config`, { scope: 'project', content });
  await program.request('halden:restartEngine');
  await until('the mode in the record', async () => {
    const { data } = await program.fetch<WorkspaceListResult>('app://workspace/bootstrap');
    return data.workspaces.some(({ permissionMode }) => permissionMode === 'ask');
  });
  // Without the file, 'ask' can come only from what the program has recorded, which is why the
  // record had to be awaited first.
  rmSync(file);
  expect(await modeOf(program)).toBe('ask');

  await program.request('halden:updatePermissionMode', { workspaceId: id, mode: 'smart' });
  await program.fetch('app://workspace/forget', { workspaceId: id });
  await program.fetch('app://workspace/create', { path });
  // The question is asked with the id from before the removal, after the same folder was added
  // again.
  expect(await modeOf(program)).toBe('smart');

  await program.stop();
  const list = join(home.userData, 'config', 'velmor-workspaces.json');
  // The list remains valid JSON, but its one entry is unusable. The file of the project says
  // 'allow' at the same time, and the start has to end with the stricter 'smart'.
  writeFileSync(list, '{"workspaces": [null]}');
  // As a version control system restores it that knows the file from before the mode was chosen.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), permission: 'allow' }));
  const next = await start();
  // The log may still end with the registration of the last program.
  await until('the record', async () => (await modeOf(next.program)) !== undefined);
  // The wait above accepts whichever mode comes first, so a wrong one fails here and shows its
  // value instead of running into a timeout.
  expect(await modeOf(next.program)).toBe('smart');
});

it('imports the workspaces of an earlier version, and registers them with the agent server', async () => {
  const { home, start } = await newUser();
  const kept = { id: 'old-1', name: 'Kept', path: home.makeFolder('kept') };
  const gone = { id: 'old-2', name: 'Gone', path: join(home.folder, 'gone') };
  // The program has not run yet for this user, so the folder for its data may have to be made
  // before a list can be put there.
  mkdirSync(home.userData, { recursive: true });
  writeFileSync(join(home.userData, 'workspaces.json'), JSON.stringify({ workspaces: [kept, gone] }));

  const { agent } = await start();
  await home.registrationDone();

  // The entry 'Gone' has no folder on the disk and must be left out, which the compared length of
  // the array proves.
  expect(await agent.call('/workspaces')).toMatchObject({ items: [{ name: 'defaultTask' }, { name: 'Kept' }] });
  expect(existsSync(join(kept.path, '.zarn', 'zarn.jsonc'))).toBe(true);
});
