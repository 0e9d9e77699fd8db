/*
 * Runs a started server over HTTP against a workspace seeded with awkward entries. The first test
 * opens a file session, reads one batch that mixes refused paths with a readable one, then lets
 * the session run out. The second queries the file search with several options and compares the
 * exact lists, so ranking and path form are checked together.
 */
import { execFileSync } from 'node:child_process';
import { symlinkSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { until } from '../testing/running-server.ts';
import { startedServer } from '../testing/server-for-test.ts';

test('a file session reads the plain files of its workspace and nothing else, until it expires', async () => {
  const server = await startedServer({ files: { 'docs/说明.md': '你好', 'huge.bin': '' } });
  const inside = (name: string) => join(server.workspace, name);
  // Extends the empty file to 5,242,881 bytes, a single byte over the limit, without writing any
  // content.
  truncateSync(inside('huge.bin'), 5 * 1024 * 1024 + 1);
  symlinkSync(server.globalFile, inside('link'));
  symlinkSync(inside('docs'), inside('shortcut'));
  // Opening a named pipe for reading blocks until a writer comes, so a reader that did not refuse
  // it would hang here.
  execFileSync('mkfifo', [inside('pipe')]);
  const { session } = await server.ok('POST', `${server.managing}/files/sessions`, { ttlSeconds: 1800, write: false });
  const route = `/files/sessions/${session.id}`;

  const refused = {
    '../config/zarn.jsonc': 'outside',
    [server.globalFile]: 'outside',
    link: 'outside',
    'huge.bin': 'larger than 5 MiB',
    pipe: 'Not a file',
    missing: 'no such file',
  };
  const { items } = await server.ok('POST', `${route}/read-batch`, {
    paths: [...Object.keys(refused), 'shortcut/说明.md'],
  });
  // One refused path does not fail the batch: each path gets its own item, in the order asked.
  expect(items).toEqual([
    ...Object.entries(refused).map(([path, why]) => ({ path, ok: false, message: expect.stringContaining(why) })),
    { path: 'shortcut/说明.md', ok: true, content: '你好', contentBase64: '5L2g5aW9' },
  ]);

  await server.ok('POST', `${route}/renew`, { ttlSeconds: 0.01 });
  // An empty batch still has to look up its session, so it shows the expiry without reading a
  // file.
  await until(async () => (await server.call('POST', `${route}/read-batch`, { paths: [] })).status === 404);
  expect((await server.call('POST', `${route}/renew`)).status).toBe(404);
});

test('files are found by their path, the nearest first', async () => {
  // In NFD the "ä" is an "a" plus a combining mark. The composed query must still match, and the
  // answer keeps the spelling on disk.
  const fromMac = 'Schriftsätze.md'.normalize('NFD');
  const files = { 'src/deep/Plan.md': '', 'plan.txt': '', 'plans/a': '', 'node_modules/plan.js': '', [fromMac]: '' };
  const server = await startedServer({ files });
  const find = (query: string) => server.ok('GET', `${server.agent}/find/file?query=PLAN&${query}`);
  expect(await find('dirs=true')).toEqual(['plan.txt', 'plans/', 'plans/a', 'src/deep/Plan.md']);
  expect(await find('limit=1')).toEqual(['plan.txt']);
  expect(await find('directory=src')).toEqual(['src/deep/Plan.md']);
  expect(await server.ok('GET', `${server.agent}/find/file?query=${encodeURIComponent('schriftsä')}`)).toEqual([
    fromMac,
  ]);
});
