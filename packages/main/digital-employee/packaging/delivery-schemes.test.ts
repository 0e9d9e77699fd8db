import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { artifactPatternRegex } from './artifact-pattern.ts';
import { findLatestArtifact, schemeOutputDirectory } from './artifact-search.ts';
import { readDeliveryConfig, saveDeliverySchemes } from './delivery-schemes.ts';

const SCHEME = { id: 'mac', name: 'Mac', command: 'make', artifactPatterns: ['dist/*.dmg'] };
const JOB = { connection: { type: 'local', command: ['server'] }, name: 'build', runTool: 'run', statusTool: 'status' };

it('saves and reads schemes, without what is not theirs', () => {
  const root = testFolder();
  expect(readDeliveryConfig(root)).toBeNull();
  // An unmounted drive leaves such a folder behind.
  expect(() => saveDeliverySchemes(root, [SCHEME])).toThrow('项目文件夹不存在');
  expect(readdirSync(root)).toEqual([]);
  mkdirSync(join(root, '.zarn'));
  const job = { ...SCHEME, id: 'job', command: 'ignored', mcp: JOB, confirmation: ' ' };
  const saved = saveDeliverySchemes(root, [{ ...SCHEME, name: ' Mac ', workingDirectory: 'app', extra: 1 }, job]);
  expect(saved).toEqual([
    { ...SCHEME, workingDirectory: 'app' },
    { ...SCHEME, id: 'job', command: 'MCP:build', mcp: JOB },
  ]);
  expect(readDeliveryConfig(root)).toEqual(saved);
  expect(readFileSync(join(root, 'velmor.delivery.json'), 'utf8')).toBe(
    `${JSON.stringify({ schemes: saved }, null, 2)}\n`,
  );
  expect(readdirSync(root)).toEqual(['.zarn', 'velmor.delivery.json']);
});

it('keeps what other programs have added to the file', () => {
  const root = testFolder();
  const path = join(root, 'velmor.delivery.json');
  const text = (command: string, more: object) =>
    `${JSON.stringify({ $schema: 'a', schemes: [{ note: 'b', ...SCHEME, command, ...more }], owner: 'c' }, null, 2)}\n`;
  writeFileSync(path, text('make', { confirmation: 'Now?', owners: ['d'] }));
  saveDeliverySchemes(root, [{ ...SCHEME, command: 'make all' }]);
  expect(readFileSync(path, 'utf8')).toBe(text('make all', { owners: ['d'] }));
});

it.each<[string, unknown]>([
  ['schemes[0] 必须是对象', null],
  ['schemes[0].id 只能包含字母、数字、点、下划线和短横线', { ...SCHEME, id: 'a/b' }],
  ['schemes[0].name 不能为空', { ...SCHEME, name: ' ' }],
  ['schemes[0].command 不能为空', { ...SCHEME, command: undefined }],
  ['schemes[0].artifactPatterns 必须是非空字符串数组', { ...SCHEME, artifactPatterns: ['a', ' '] }],
  ['工作目录不能超出工作区', { ...SCHEME, workingDirectory: 'a/../..' }],
  ['产物规则不能超出工作区', { ...SCHEME, artifactPatterns: ['..\\*.dmg'] }],
  ['MCP 作业 必须是对象', { ...SCHEME, mcp: 'build' }],
])('refuses a scheme: %s', (message, scheme) => {
  const root = testFolder();
  expect(() => saveDeliverySchemes(root, [scheme])).toThrow(message);
  expect(existsSync(join(root, 'velmor.delivery.json'))).toBe(false);
});

it('says what is wrong with the file', () => {
  const root = testFolder();
  const reading = (content: string) => () => {
    writeFileSync(join(root, 'velmor.delivery.json'), content);
    readDeliveryConfig(root);
  };
  expect(reading('{')).toThrow('velmor.delivery.json 解析失败：');
  expect(reading('[]')).toThrow('velmor.delivery.json 必须包含 schemes 数组');
  expect(reading(JSON.stringify({ schemes: [SCHEME, SCHEME] }))).toThrow('打包方案 id 重复：mac');
  expect(reading(`\uFEFF${JSON.stringify({ schemes: [SCHEME] })}`)).not.toThrow();

  rmSync(join(root, 'velmor.delivery.json'));
  execFileSync('mkfifo', [join(root, 'velmor.delivery.json')]);
  expect(() => readDeliveryConfig(root)).toThrow('is not a regular file');
});

it.each([
  ['./dist/*.zip', 'dist/a.zip', 'dist/b/a.zip'],
  ['**/a?.zip', 'ab.zip', 'a/abc.zip'],
  ['a/**/b.zip', 'a/b.zip', 'ab.zip'],
  ['a/**/b.zip', 'a/x/y/b.zip', 'a/xb.zip'],
  ['dist/**', 'dist/x/y', 'dist'],
  ['a(1)+[b].{c}$^|', 'a(1)+[b].{c}$^|', 'a1b.c'],
  ['dist\\安装包-?.zip', 'dist/安装包-😀.zip', 'dist/安装包-12.zip'],
])('matches %s with %s, not with %s', (pattern, match, other) => {
  expect(artifactPatternRegex(pattern).test(match)).toBe(true);
  expect(artifactPatternRegex(pattern).test(other)).toBe(false);
});

it('finds the artifact that was modified last', async () => {
  const root = testFolder(['dist/old.zip', 'dist/new/app.zip', 'dist/.cache/z.zip', 'other/later.zip', 'README.md']);
  const setTime = (path: string, seconds: number) => utimesSync(join(root, path), seconds, seconds);
  setTime('dist/old.zip', 1000);
  setTime('dist/new/app.zip', 2000);
  expect(await findLatestArtifact(root, ['dist/**/*.zip'])).toBe(join(root, 'dist/new/app.zip'));
  expect(await findLatestArtifact(root, ['dist/old.zip', 'none/*'])).toBe(join(root, 'dist/old.zip'));
  expect(await findLatestArtifact(root, ['dist/**/*.zip'], 2_001_000)).toBeNull();
  // A folder that matches counts as a whole.
  mkdirSync(join(root, 'dist/Velmor.app'));
  setTime('dist/Velmor.app', Date.now() / 1000 + 60);
  expect(await findLatestArtifact(root, ['dist/**'])).toBe(join(root, 'dist/Velmor.app'));

  const folderOf = (pattern: string) => schemeOutputDirectory(root, { ...SCHEME, artifactPatterns: [pattern] });
  expect(['dist/**', 'dist/app-*.zip', 'dist/app.zip', '*.zip'].map(folderOf)).toEqual([
    ...Array(3).fill(join(root, 'dist')),
    root,
  ]);
});
