import { existsSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { readText, writeFiles } from '../testing/test-host.ts';
import { deletePastedFile, writePastedFile } from './pasted-files.ts';

const buffer = Buffer.from('picture');

test('a lasting file is used where it is; a temporary one is copied, and only that copy can be deleted', () => {
  const workspacePath = writeFiles(testFolder(), { 'shot.png': '' });
  const temporary = { workspacePath, filename: '../shot.png', sourcePath: join(workspacePath, 'shot.png') };
  const lasting = { ...temporary, sourcePath: '/bin/sh' };
  expect(writePastedFile(lasting).data).toEqual({ filePath: '/bin/sh', isTemp: false });
  expect(writePastedFile(temporary).data).toEqual({ needsCopy: true });

  const { data } = writePastedFile({ ...temporary, buffer });
  const uploads = join(workspacePath, '.zarn', '.velmor', 'uploads');
  const [name = ''] = readdirSync(uploads);
  const filePath = join(uploads, name);
  expect([data, readText(filePath)]).toEqual([{ filePath, isTemp: true }, 'picture']);
  expect(name).toMatch(/^[\da-f-]{36}\.png$/);
  expect(statSync(filePath).mode & 0o777).toBe(0o600);

  expect(deletePastedFile(`${uploads}/../../../shot.png`)).toEqual({ code: -1, data: null, msg: '删除失败' });
  expect([deletePastedFile(filePath).code, deletePastedFile(filePath).code]).toEqual([0, 0]);
  expect([existsSync(temporary.sourcePath), existsSync(filePath)]).toEqual([true, false]);
});

test('nothing is pasted through a linked agent folder', () => {
  const [workspacePath, outside] = [testFolder(), testFolder()];
  symlinkSync(outside, join(workspacePath, '.zarn'));
  expect([writePastedFile({ workspacePath, filename: 'a', buffer }).code, readdirSync(outside)]).toEqual([-1, []]);
});

test('nothing is pasted into the empty folder that an unmounted drive leaves behind', () => {
  const workspacePath = testFolder();
  const refusal = { code: -1, msg: `项目文件夹不存在：${workspacePath}` };
  expect(writePastedFile({ workspacePath, filename: 'a', buffer })).toMatchObject(refusal);
  expect(readdirSync(workspacePath)).toEqual([]);
});
