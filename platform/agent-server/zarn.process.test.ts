/*
 * Runs the zarn program as a child process and checks what a caller sees: exit status, both output
 * streams and the database it leaves behind. Tests take folders and environment variables from a
 * prepared server that they never start. Short commands run to their end in one blocking call,
 * while `serve` runs beside the test, is called over HTTP and is stopped before its database is
 * read.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DatabaseSync } from '@photostructure/sqlite';
import { expect, onTestFinished, test } from 'vitest';
import { version } from '../zarn/package.json';
import type { RunningServer } from './testing/running-server.ts';
import { preparedServer } from './testing/server-for-test.ts';

const ZARN = fileURLToPath(new URL('../zarn/bin/zarn', import.meta.url));

function zarn(home: RunningServer, ...args: string[]) {
  const { status, stdout, stderr } = spawnSync(ZARN, args, {
    cwd: home.workspace,
    env: home.variables,
    encoding: 'utf8',
  });
  return { status, stdout, stderr };
}

/** The key paths of a report, found as the host finds them. */
function pathsIn(report: string): string[] {
  // Keeps lines that start with neither a word character nor white space and takes the dotted name
  // at their end: `* wrong type mcp.a.command` gives `mcp.a.command`. A line that ends otherwise
  // adds nothing.
  return report
    .split('\n')
    .filter((line) => /^[^\w\s]/.test(line))
    .flatMap((line) => /([\w-]+(?:\.[\w-]+)*)\s*$/.exec(line)?.[1] ?? []);
}

test('prints the version of its package', async () => {
  expect(zarn(await preparedServer(), '--version')).toEqual({ status: 0, stdout: `${version}\n`, stderr: '' });
});

test.each([
  ['comments, trailing commas and unknown keys', '{ /* note */ "hooks": 1, "other": [], }'],
  ['a provider, which a workspace cannot have anyway', { provider: 5 }],
  ['a bad MCP entry with a dot in its name, which the host could not remove', { mcp: { 'a.b': {} } }],
])('says nothing about %s', async (_, file) => {
  const home = await preparedServer({ files: { '.zarn/zarn.jsonc': file } });
  expect(zarn(home, 'debug', 'config')).toMatchObject({ status: 0, stderr: '' });
});

// Every file holds the marker text in a faulty value, so finding it in the report would mean that
// a value leaked. The last file is refused too, but its report yields no path.
test.each([
  [{ model: ['top-secret'], instructions: 'top-secret' }, ['model', 'instructions']],
  [{ permission: { bash: 'top-secret' } }, ['permission.bash']],
  [{ mcp: { a: { type: 'local' }, b: { type: 'remote', url: 'top-secret' } } }, ['mcp.a.command', 'mcp.b.url']],
  [{ agent: { helper: { mode: 'top-secret' } } }, ['agent.helper.mode']],
  [{ mcp: [], agent: 'top-secret' }, []],
])('names the faults of %j by their paths and no value', async (file, paths) => {
  const home = await preparedServer({ files: { '.zarn/zarn.jsonc': file } });
  const { status, stderr } = zarn(home, 'debug', 'config');
  expect(status).toBe(1);
  expect(stderr.split('\n')[0]).toBe(`Configuration is invalid at ${home.workspace}/.zarn/zarn.jsonc`);
  expect(pathsIn(stderr)).toEqual(paths);
  expect(stderr).not.toContain('top-secret');
});

test('takes credentials from the one who knows the password, and removes them again', async () => {
  const home = await preparedServer({ variables: { ZARN_PASSWORD: 'open sesame' } });
  const child = spawn(ZARN, ['serve', '--hostname', '127.0.0.1', '--port', '0'], { env: home.variables });
  onTestFinished(() => void child.kill('SIGKILL'));
  // Port 0 lets the system choose, so the real port is known only from this line, which is printed
  // once the server listens.
  const origin = /^server listening on (http:\/\/127\.0\.0\.1:\d+)\n$/.exec(
    String(await once(child.stdout, 'data')),
  )?.[1];
  const post = async (password: string, access: string) => {
    const response = await fetch(`${origin}/api/credential`, {
      method: 'POST',
      headers: { Authorization: `Basic ${btoa(`zarn:${password}`)}` },
      body: JSON.stringify({ integrationID: 'mcp_1', label: 'far', activate: true, value: { access } }),
    });
    return response.status;
  };
  // The elements are awaited in order, so `old` is stored before `new` and `new` ends up active.
  expect([await post('wrong', 'x'), await post('open sesame', 'old'), await post('open sesame', 'new')]).toEqual([
    401, 200, 200,
  ]);
  // Sends SIGTERM; the rows are read only after the process has gone.
  child.kill();
  await once(child, 'exit');

  const path = join(home.data, 'zarn.db');
  const rows = () => {
    const database = new DatabaseSync(path, { readOnly: true });
    const query = 'SELECT id, active, value FROM credential WHERE integration_id = ? ORDER BY active DESC';
    const found = database.prepare(query).all('mcp_1');
    database.close();
    return found;
  };
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(rows()).toMatchObject([
    { active: 1, value: '{"access":"new"}' },
    { active: 0, value: '{"access":"old"}' },
  ]);
  // Active rows sort first, so this removes `new`; an unknown id also ends with status 0.
  // Afterwards `old` stays inactive: nothing is promoted in its place.
  for (const id of [rows()[0].id, 'never there']) {
    expect(zarn(home, 'auth', 'logout', '--standalone', 'mcp_1', id).status).toBe(0);
  }
  expect(rows()).toMatchObject([{ active: 0 }]);
});
