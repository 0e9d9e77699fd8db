/*
 * Starts the setup server with an imitated agent server and a mocked setup, then talks to it over
 * HTTP with the address and token from its descriptor file. The tests cover which requests are
 * refused, how failures are replayed and how setups exclude each other. The last test leaves HTTP
 * aside and executes the global launch commands, to see which folder the app is confined to.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { until } from '@velmor/shared/testing/until';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { APP_FOLDER, readJson, writeFiles } from '../testing/test-host.ts';
import { launchesOf } from './office-connection.ts';
import { type SetupServerNeeds, startOfficeSetupServer } from './office-setup-server.ts';

/**
 * Names no scope, and the replies below show that "global" is then assumed.
 */
const REQUEST = { app: 'fennor', directory: '/project', sessionId: 'ses' };
const INVALID = { message: 'Invalid Office setup request' };

async function endpoint() {
  // Shared with the tests: the agent server reads it at each request, so a new id makes a new turn
  // begin.
  const turn = { id: 'msg_1' };
  const agent = createServer((_request, response) =>
    response.end(JSON.stringify({ data: [{ ...turn, type: 'user' }] })),
  );
  await once(agent.listen(0, '127.0.0.1'), 'listening');
  const running = new AbortController();
  onTestFinished(() => {
    running.abort();
    agent.close().closeAllConnections();
  });
  const baseUrl = `http://127.0.0.1:${(agent.address() as AddressInfo).port}`;
  const configDir = testFolder();
  const setUp = vi.fn<SetupServerNeeds['setUp']>(async ({ scope }) => ({ status: 'ready', scope, tools: [] }));
  // Only /project is a registered workspace.
  const findWorkspace = async (directory: string) =>
    directory === '/project' ? { id: 'ws', directory, baseUrl, token: '', hostToken: '' } : undefined;
  const resourcesDir = join(APP_FOLDER, 'resouces');
  await startOfficeSetupServer({ configDir, resourcesDir, findWorkspace, setUp }, running.signal);

  // The port and the token are read from this file, as a client would have to do.
  const descriptor = join(configDir, 'velmor-office-plugin/desktop.json');
  const { url, token } = readJson(descriptor);
  async function post(change: object = {}, bearer: string = token) {
    const body = JSON.stringify({ ...REQUEST, ...change });
    const response = await fetch(url, { method: 'POST', headers: { Authorization: `Bearer ${bearer}` }, body });
    return [response.status, await response.json()];
  }
  return { configDir, descriptor, turn, setUp, post, running };
}

test('refuses strangers and bad requests before anything is set up', async () => {
  const { post, setUp, descriptor } = await endpoint();
  // The mask removes the file type, leaving the permissions: read and write for the owner only.
  expect(statSync(descriptor).mode & 0o777).toBe(0o600);
  // A wrong token gets an empty 404, which does not reveal what is served here.
  expect(await post({}, 'f'.repeat(64))).toEqual([404, {}]);
  // "toString" exists on every plain object, so it would pass a check that also looks at inherited
  // keys. The last change makes the body longer than 8192 bytes.
  for (const change of [
    { app: 'toString' },
    { scope: 'all' },
    { directory: 'a' },
    { sessionId: '' },
    { a: 'x'.repeat(8192) },
  ]) {
    expect(await post(change)).toEqual([400, INVALID]);
  }
  expect(await post({ directory: '/other' })).toEqual([
    400,
    { message: 'Office setup requires a registered local workspace' },
  ]);
  expect(setUp).not.toHaveBeenCalled();
});

test('replays a failure within one turn, runs one setup at a time, and cancels it at the stop', async () => {
  const { post, setUp, turn, running } = await endpoint();
  // Only the first call fails. If the second request started a setup, it would succeed, so the
  // equal replies prove that the failure was replayed. Only the first line of the message is
  // returned.
  setUp.mockRejectedValueOnce(new Error('No package\nwith details'));
  expect([await post(), await post()]).toEqual(Array(2).fill([400, { message: 'No package' }]));
  turn.id = 'msg_2';
  expect(await post()).toEqual([200, { status: 'ready', scope: 'global', tools: [] }]);

  // Never settles, so this setup stays in progress until the server stops.
  setUp.mockReturnValueOnce(new Promise(() => {}));
  // The rejection is handled at once, because the connection breaks while the test is still
  // waiting for other things.
  const slow = post({ app: 'gravik' }).catch(() => 'cut off');
  // Index 2 is the third setup, after the failed and the successful one; the replayed request has
  // made no call.
  const [{ signal }] = await until('the slow setup', () => setUp.mock.calls[2]);
  expect(await post({ app: 'hollet' })).toEqual([409, { message: 'An Office setup is already in progress' }]);
  // Has to end both the open connection and the signal that the setup received.
  running.abort();
  expect(await slow).toBe('cut off');
  await until('the setup to be cancelled', () => signal.aborted);
});

test.for(['linux', 'win32'] as const)(
  'the global command of %s confines the app to its working folder',
  async (platform) => {
    const { configDir } = await endpoint();
    // The name has a space, quotes and a dollar sign, which a shell would alter if it parsed the
    // path. The program prints each argument on its own line.
    const folder = writeFiles(testFolder(), { 'an "app" $x': '#!/bin/sh\nprintf "%s\\n" "$@"\n' });
    const program = join(folder, 'an "app" $x');
    chmodSync(program, 0o755);
    const needs = { configDir, platform, scriptRuntime: process.execPath };
    // The root passed here must not appear in the output, since a global command takes its folder
    // from where it is started.
    const [command = '', ...args] = launchesOf(needs, 'fennor', program, '/elsewhere').global.command;
    const words = execFileSync(command, args, { cwd: folder, encoding: 'utf8' }).trim().split('\n');
    expect(words).toEqual(['mcp', '--automation-read-root', folder, '--automation-write-root', folder]);
    // In the global scope this app is not confined, so its command has no root options.
    expect(launchesOf(needs, 'gravik', program, folder).global.command).toEqual([program, 'mcp']);
  },
);
