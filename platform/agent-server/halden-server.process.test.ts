/*
 * Runs the server as a real process and checks it from outside, by its exit code, its output, its
 * files and its HTTP answers. A test either gets a running server or prepares one, so that it can
 * lay down files first or watch a launch fail. Several tests stop the server, change what it has
 * stored and start it again, to see what survives. Where runs matter, a scripted provider plays
 * the model.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { basename, join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { NEWER_SESSION_STORE } from '@velmor/shared/database-faults';
import { expect, onTestFinished, test } from 'vitest';
import { livingProcesses, localEntry } from './testing/mcp-fixtures.ts';
import { SERVER_EXECUTABLE, until, writeTestFile } from './testing/running-server.ts';
import { SCRIPTED_VARIABLES, startScriptedProvider } from './testing/scripted-provider.ts';
import { preparedServer, startedServer } from './testing/server-for-test.ts';

test('shows its own path as a process, keeps its files to the user, logs as JSON and stops quietly', async () => {
  const server = await startedServer();
  // The empty header after `command=` makes `ps` print the command alone, so the whole output can
  // be compared.
  expect(execFileSync('ps', ['-p', String(server.pid), '-o', 'command='], { encoding: 'utf8' }).trim()).toBe(
    SERVER_EXECUTABLE,
  );
  // The mask drops the bits for the file type. What is left, 0o600, lets the owner read and write
  // and nobody else.
  for (const name of ['zarn.db', 'sessions.db']) expect(statSync(join(server.data, name)).mode & 0o777).toBe(0o600);
  const events = await server.events();

  expect(await server.stop()).toBe(0);
  // The stream was still open when the stop began, so the server itself has to end it.
  await events.ended;
  expect(server.output.stderr).toBe('');
  // A quiet start and stop logs at INFO only; a single warning would fail here.
  for (const line of server.output.stdout.trim().split('\n')) {
    expect(JSON.parse(line)).toMatchObject({ severityText: 'INFO', attributes: { 'service.component': 'server' } });
  }
  const [logFile = ''] = readdirSync(join(server.data, 'log'));
  // The log goes to a file and to standard output, and both must hold the same text.
  expect(readFileSync(join(server.data, 'log', logFile), 'utf8')).toBe(server.output.stdout);
});

// The expected text is a function because the root folder is known only once the server is
// prepared. The broken files contain `top-secret` to show that the error names the file without
// quoting what is in it.
test.each([
  ['no host token', { variables: { HALDEN_HOST_TOKEN: undefined } }, () => 'HALDEN_HOST_TOKEN must both be set'],
  [
    'a global file that is no JSON',
    { configuration: '{ "apiKey": top-secret }' },
    (root: string) => `Config file at ${root}/config/zarn.jsonc is not valid JSON`,
  ],
  [
    'a bad entry in the file of its workspace',
    { files: { '.zarn/zarn.jsonc': { mcp: { bad: { type: 'top-secret' } } } } },
    (root: string) => `Configuration is invalid at ${root}/workspace/.zarn/zarn.jsonc\n↳ `,
  ],
])('does not start with %s', async (_, setUp, textFor) => {
  const server = await preparedServer(setUp);
  expect(await server.launch()).toBe(1);
  expect(server.output.stdout).toBe('');
  expect(server.output.stderr).toContain(textFor(server.root));
  expect(server.output.stderr).not.toContain('top-secret');
});

test('does not start on a taken port', async () => {
  const server = await preparedServer();
  const other = createServer().listen(server.port, '127.0.0.1');
  onTestFinished(() => void other.close());
  // Without this wait the server could get the port first and start after all.
  await once(other, 'listening');
  expect(await server.launch()).toBe(1);
  expect(server.output.stderr).toContain('EADDRINUSE');
});

test('knows its workspaces after a restart, also one whose configuration has broken', async () => {
  const server = await startedServer();
  // Chinese characters and a blank in the path have to survive the requests, the stored list and
  // the restart.
  const folderPath = join(server.root, '项目 two');
  mkdirSync(folderPath);
  await server.ok('POST', '/workspaces/local', { folderPath, name: 'old', preset: 'science' });
  // The same folder is added a second time. That makes no further workspace, but the later name
  // and preset win, so the list below has two entries and not three.
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath, name: 'new', preset: 'default' });
  await server.ok('PATCH', `/workspaces/${workspace.id}/display-name`, { displayName: 'Mine' });
  const session = await server.ok('POST', `/w/${workspace.id}/zarn/session`, {});
  writeTestFile(join(folderPath, '.zarn', 'zarn.jsonc'), '{');
  // A killed process cannot save anything on its way out. What the list shows afterwards must have
  // been on disk before.
  await server.stop('SIGKILL');
  await server.start();

  expect((await server.ok('GET', '/workspaces')).items).toMatchObject([
    { id: server.workspaceID },
    { path: folderPath, name: 'new', displayName: 'Mine', preset: 'default', zarn: { directory: folderPath } },
  ]);
  // The broken file costs this workspace its sessions, but neither the start of the server nor the
  // place in the list.
  const list = () => server.call('GET', `/workspace/${workspace.id}/sessions`);
  expect(await list()).toMatchObject({ status: 502, body: { code: 'engine_config_invalid' } });

  // The configuration can be written through the server even while it is broken, which mends it
  // for the last step.
  await server.ok('POST', `/workspace/${workspace.id}/zarn-config`, { scope: 'project', content: '{}' });
  await server.ok('DELETE', `/workspaces/${workspace.id}`);
  expect(await list()).toMatchObject({ status: 404, body: { code: 'workspace_not_found' } });
  // Removing a workspace does not delete its sessions. The folder gets the same id again, so the
  // old address in `list` finds the session made before the restart.
  await server.ok('POST', '/workspaces/local', { folderPath });
  expect((await list()).body.items).toEqual([session]);
});

test('ends the runs and the MCP servers of a workspace that is removed, and no others', async () => {
  const provider = await startScriptedProvider();
  onTestFinished(() => provider.close());
  const server = await startedServer({ configuration: provider.configuration(), variables: SCRIPTED_VARIABLES });
  const pids = join(server.root, 'pids');
  const folderPath = join(server.root, 'second');
  // The path of `pids` depends on the root of the server, so the MCP entry can be written only
  // after the start.
  writeTestFile(server.globalFile, { ...provider.configuration(), mcp: { local: localEntry(pids) } });
  mkdirSync(folderPath);
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath });
  // The provider leaves requests unanswered, which keeps both runs open until something ends them.
  provider.otherwise = ['silence'];
  const events = await server.events();
  const start = async (id: string) => {
    const session = await server.ok('POST', `/w/${id}/zarn/session`, {});
    const parts = [{ type: 'text', text: 'Work' }];
    await server.ok('POST', `/w/${id}/zarn/session/${session.id}/prompt_async`, { parts });
    return session.id as string;
  };
  const removed = await start(workspace.id);
  const kept = await start(server.workspaceID);
  await until(() => provider.open === 2);
  // The one global entry is started once for each workspace, so two runs in two workspaces make
  // two processes.
  expect(livingProcesses(pids)).toHaveLength(2);

  await server.ok('DELETE', `/workspaces/${workspace.id}`);
  expect(await events.next('session.idle', removed)).toBeTruthy();
  // One open request and one process remain, those of the workspace that was kept.
  expect([provider.open, livingProcesses(pids).length]).toEqual([1, 1]);
  expect((await server.ok('GET', `${server.managing}/zarn2/api/session/active`)).data).toEqual({
    [kept]: { type: 'busy' },
  });
});

test('puts a damaged list of workspaces aside and starts', async () => {
  const server = await preparedServer();
  const file = join(server.root, 'server', 'workspaces.json');
  // The text breaks off inside the list and is not valid JSON. It must be kept unchanged under the
  // second name.
  writeTestFile(file, '{"workspaces": [');
  await server.start();
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('{"workspaces": [');
});

test('sets damaged databases aside, begins anew and tells the host', async () => {
  const server = await startedServer();
  await server.createSession({ title: 'Lost' });
  await server.stop();
  // With the log, the content would come back.
  rmSync(join(server.data, 'sessions.db-wal'));
  // Each file gets a text of its own, so that the copies can be told apart below.
  for (const name of ['sessions.db', 'zarn.db']) writeFileSync(join(server.data, name), `${name} is damaged`);

  await server.start();

  const copies = readdirSync(server.data).filter((name) => name.endsWith('.bak'));
  expect(copies.map((name) => readFileSync(join(server.data, name), 'utf8')).sort()).toEqual([
    'sessions.db is damaged',
    'zarn.db is damaged',
  ]);
  // A line without a match yields an empty array, which `flatMap` drops; only the paths from the
  // log remain.
  const told = server.output.stdout.split('\n').flatMap((line) => /"store\.set_aside":"([^"]+)"/.exec(line)?.[1] ?? []);
  expect(told.map((path) => basename(path)).sort()).toEqual(copies.sort());
  expect((await server.createSession({ title: 'New' })).title).toBe('New');
});

test('leaves the sessions of a newer version alone and says so', async () => {
  const server = await startedServer();
  await server.stop();
  const file = join(server.data, 'sessions.db');
  const database = new DatabaseSync(file);
  // SQLite leaves this number in the file to the application. At 1000 the store counts as one from
  // a newer version.
  database.exec('PRAGMA user_version = 1000');
  database.close();
  const before = readFileSync(file);

  expect(await server.launch()).toBe(1);
  expect(server.output.stderr.trim()).toBe(NEWER_SESSION_STORE);
  // The comparison is byte for byte, because a refused start must neither convert the file nor
  // begin a new one in its place.
  expect(readFileSync(file).equals(before)).toBe(true);
});
