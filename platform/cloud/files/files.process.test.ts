/*
 * Checks uploads, downloads and feedback against a running cloud, over HTTP and by looking into
 * its data folder. The tests share one cloud, started before the first and stopped after the last,
 * and each signs in a user of its own.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { CloudUser } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

it('gives the largest attachment back byte for byte', async () => {
  const user = await CloudUser.signIn(cloud);
  // 20 × 1024 × 1024 bytes, or 20 MiB. Random bytes would show damage from any text conversion on
  // the way.
  const content = randomBytes(20_971_520);
  const { fileKey } = await user.data('POST', 'file/upload', new File([content], '季度 (1).tar.pdf'));
  expect(fileKey).toMatch(/^[0-9a-f]{32}$/);
  // The extension is only the part after the last dot: "pdf", not "tar.pdf".
  const meta = { fileKey, originalName: '季度 (1).tar.pdf', fileExtension: 'pdf', fileSize: content.length };
  expect(await user.data('GET', `file/meta/${fileKey}`)).toEqual(meta);
  expect((await user.call('GET', `file/parse/${fileKey}`)).code).toBe(0);

  const viewed = await user.request('GET', `file/view/${fileKey}`);
  // This user never signs in, since the jump address must work with the key alone.
  const jumped = await new CloudUser(cloud).request('GET', `file/view/jump/${fileKey}`);
  for (const answer of [viewed, jumped]) expect(content.equals(Buffer.from(await answer.arrayBuffer()))).toBe(true);
  // `encodeURIComponent` leaves parentheses as they are, so the expected `%28` and `%29` ask for
  // more escaping than that function gives.
  expect(Object.fromEntries(jumped.headers)).toMatchObject({
    'content-type': 'application/octet-stream',
    'content-length': '20971520',
    'content-disposition': "attachment; filename*=UTF-8''%E5%AD%A3%E5%BA%A6%20%281%29.tar.pdf",
  });
});

it('makes no path of a name or a key', async () => {
  const user = await CloudUser.signIn(cloud);
  const { fileKey } = await user.data('POST', 'file/upload', new File(['x'], '../../escaped.txt'));
  expect(readdirSync(cloud.data, { recursive: true }).join()).not.toContain('escaped');
  expect(readdirSync(join(cloud.data, 'files/contents'))).toContain(fileKey);

  // The encoded slashes keep each key one segment of the address, so it reaches the route whole.
  // The climbing keys aim at documents that do exist: the user's account and the record of the
  // uploaded file.
  for (const key of ['0'.repeat(32), `..%2F..%2Faccounts%2F${user.phone}.json`, `..%2F${fileKey}.json`]) {
    // The second argument of `expect` names the failing address, which the loops would otherwise
    // hide.
    for (const path of ['/api/v1/file/view/jump/', '/avatars/', '/site/', '/release/linux/x64/', '/merge-requests/'])
      expect((await fetch(cloud.origin + path + key)).status, path + key).toBe(404);
    expect((await user.request('GET', `file/view/${key}`)).status).toBe(404);
    expect((await user.call('GET', `file/meta/${key}`)).msg).toBe('文件不存在或已删除');
  }
});

it('refuses an upload that is no form, and keeps feedback', async () => {
  const user = await CloudUser.signIn(cloud);
  expect((await user.call('POST', 'file/upload', {})).msg).toBe('没有收到文件');
  const feedback = { feedbackType: 1, content: '很慢', fileKey: '', remark: '{"version":"1"}' };
  await user.data('POST', 'feedback/add', feedback);
  // Takes the first entry, so it relies on no other test here sending feedback. The empty default
  // only satisfies the type.
  const [file = ''] = readdirSync(join(cloud.data, 'feedback'));
  expect(JSON.parse(readFileSync(join(cloud.data, 'feedback', file), 'utf8'))).toMatchObject(feedback);
});
