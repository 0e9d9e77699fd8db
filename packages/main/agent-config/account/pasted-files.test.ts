import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { readText, writeFiles } from '../testing/test-host.ts';
import { deletePastedFile, writePastedFile } from './pasted-files.ts';

const buffer = Buffer.from('picture');

// As on a FAT stick, which has no modes: `copyFile` also sets one.
vi.mock('node:fs/promises', async (original) => {
  const refuse = () => Promise.reject(new Error('EPERM: operation not permitted'));
  return { ...(await original<typeof import('node:fs/promises')>()), chmod: refuse, copyFile: refuse };
});

test('a lasting file is used where it is; all others are copied, and only a copy can be deleted', async () => {
  const workspacePath = writeFiles(testFolder(), { 'shot.png': 'shot' });
  const sourcePath = join(workspacePath, 'shot.png');
  const file = { workspacePath, filename: '../shot.png' };
  expect((await writePastedFile({ ...file, sourcePath: '/bin/sh' })).data).toEqual({
    filePath: '/bin/sh',
    isTemp: false,
  });
  expect((await writePastedFile({ ...file, sourcePath: '' })).data).toEqual({ needsCopy: true });

  const uploads = join(workspacePath, '.zarn', '.velmor', 'uploads');
  const pathOf = ({ data }: Awaited<ReturnType<typeof writePastedFile>>) =>
    data && 'filePath' in data && data.isTemp ? data.filePath : '';
  const copy = pathOf(await writePastedFile({ ...file, sourcePath }));
  const first = pathOf(await writePastedFile({ ...file, buffer }));
  expect(pathOf(await writePastedFile({ ...file, buffer, appendTo: first }))).toBe(first);
  expect([readText(copy), readText(first)]).toEqual(['shot', 'picturepicture']);
  for (const path of [copy, first]) {
    expect(path.slice(uploads.length)).toMatch(/^\/[\da-f-]{36}\.png$/);
    expect(statSync(path).mode & 0o777).toBe(0o600);
  }

  // Neither a deleted copy nor a file outside can be written to.
  expect(deletePastedFile(`${uploads}/../../../shot.png`)).toEqual({ code: -1, data: null, msg: '删除失败' });
  expect([deletePastedFile(first).code, deletePastedFile(first).code]).toEqual([0, 0]);
  for (const appendTo of [first, sourcePath]) {
    expect((await writePastedFile({ ...file, buffer, appendTo })).code).toBe(-1);
  }
  expect([readText(sourcePath), existsSync(first)]).toEqual(['shot', false]);
});

test('the copies stay out of the workspace’s repository', async () => {
  const workspacePath = writeFiles(testFolder(), { 'plan.md': '' });
  await writePastedFile({ workspacePath, filename: 'a.png', buffer });
  await writePastedFile({ workspacePath, filename: 'b.png', buffer });
  execFileSync('git', ['init', '--quiet'], { cwd: workspacePath });
  const changes = execFileSync('git', ['status', '--porcelain', '--untracked-files=all'], { cwd: workspacePath });
  expect(changes.toString()).toBe('?? plan.md\n');
});

test('nothing is pasted through a linked agent folder', async () => {
  const [workspacePath, outside] = [testFolder(), testFolder()];
  symlinkSync(outside, join(workspacePath, '.zarn'));
  const { code } = await writePastedFile({ workspacePath, filename: 'a', buffer });
  expect([code, readdirSync(outside)]).toEqual([-1, []]);
});

test('nothing is pasted into the empty folder that an unmounted drive leaves behind', async () => {
  const workspacePath = testFolder();
  const refusal = { code: -1, msg: `项目文件夹不存在：${workspacePath}` };
  expect(await writePastedFile({ workspacePath, filename: 'a', buffer })).toMatchObject(refusal);
  expect(readdirSync(workspacePath)).toEqual([]);
});
