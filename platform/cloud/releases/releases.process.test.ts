/*
 * Runs the release feeds against a real cloud process, publishing through its control routes and
 * reading back over HTTP. Both tests share the one process started before them, and each expects
 * its feed to be empty at first. That holds because they publish to different folders.
 */
import { createHash, verify } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Json, jsonOf } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

const get = (path: string) => fetch(`${cloud.origin}/release/${path}`);
const digest = (algorithm: string, text: string) => createHash(algorithm).update(text).digest('hex');

it('offers no update until one is published, and then signs it', async () => {
  expect((await jsonOf(get('linux/x64/latest.json'))).version).toBe('0.0.0');
  const release = {
    platform: 'linux',
    arch: 'x64',
    version: '2.0.0',
    file: 'velmor-2.0.0.tar.gz',
    content: btoa('new'),
  };
  // Published first so that the next release has something to replace; its file must be gone
  // afterwards.
  await cloud.control('POST', 'release', { ...release, version: '1.5.0', file: 'old.tar.gz' });
  await cloud.control('POST', 'release', release);

  const { signature, ...record } = await jsonOf(get('linux/x64/latest.json'));
  expect(record).toEqual({ version: '2.0.0', file: release.file, size: 3, sha512: digest('sha512', 'new') });
  const { publicKey } = await cloud.control<Json>('GET', 'release-key');
  // Rebuilds the signed text: version, file, size and digest, joined by line feeds with none at
  // the end. Another order or a trailing line feed would break the verification.
  const signed = Buffer.from(`2.0.0\n${release.file}\n3\n${record.sha512}`);
  // With null as algorithm, the type of the key determines the digest.
  expect(verify(null, signed, publicKey, Buffer.from(signature, 'base64'))).toBe(true);

  const download = await get(`linux/x64/${release.file}`);
  expect([download.headers.get('Content-Length'), await download.text()]).toEqual(['3', 'new']);
  // Three ways to a 404: a replaced file, a file published for another platform, and a folder
  // without a route.
  for (const path of ['linux/x64/old.tar.gz', `mac/x64/${release.file}`, 'bsd/x64/latest.json'])
    expect((await get(path)).status).toBe(404);
  await expect(cloud.control('POST', 'release', { ...release, file: '../x' })).rejects.toThrow('400');
});

it('lists one office package for each app, platform, processor and format', async () => {
  expect(await jsonOf(get('quenby/latest.json'))).toEqual({ schemaVersion: 1, packages: [] });
  const target = { app: 'fennor', platform: 'linux', arch: 'x64', format: 'deb' };
  // The same target twice, so the second version takes the place of the first and the manifest
  // lists one package.
  for (const version of ['1.0.0', '1.1.0'])
    await cloud.control('POST', 'office-release', { ...target, version, content: btoa(version) });

  const url = `${cloud.origin}/release/quenby/fennor-1.1.0-linux-x64.deb`;
  const { packages } = await jsonOf(get('quenby/latest.json'));
  expect(packages).toEqual([{ ...target, version: '1.1.0', url, sha256: digest('sha256', '1.1.0'), size: 5 }]);
  expect(await (await fetch(url)).text()).toBe('1.1.0');
});
