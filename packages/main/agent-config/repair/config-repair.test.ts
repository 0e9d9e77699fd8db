import { existsSync, readdirSync, renameSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { readJson, readText, testLog, writeFiles } from '../testing/test-host.ts';
import { parseZarnConfigError } from './config-error-parser.ts';
import { ConfigRepair } from './config-repair.ts';
import { PendingEntryFiles } from './pending-config-entries.ts';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

function setUp(config: unknown, others: Record<string, unknown> = {}) {
  const folder = writeFiles(join(testFolder(), '.zarn'), { 'zarn.jsonc': config, ...others });
  const file = join(folder, 'zarn.jsonc');
  const pending = new PendingEntryFiles(testLog());
  const repair = new ConfigRepair({ buildConfig: () => ({ model: 'template' }) }, pending, testLog());
  function fix(...paths: string[]) {
    const output = [`Configuration is invalid at ${file}`, ...paths.map((path) => `↳ Bad ${path}`)].join('\n');
    const error = parseZarnConfigError(output, '/global', file);
    if (!error) throw new Error('Not parsed');
    return repair.autoFixWithPending(error);
  }
  const copies = () => readdirSync(folder).flatMap((name) => (name.includes('.broken-') ? readText(folder, name) : []));
  return { folder, file, pending, repair, fix, copies };
}

test.each([
  [
    '↳ Before a.b\n\u001b[31mConfiguration is invalid at /w\u001b[0m\r\n↳ Bad mcp.my-tool.url \r\n↳ Expected string\nSee docs\n ↳ Indented x\n↳ No map in "mcp".',
    { filePath: '/w', isSyntaxError: false, fieldInfos: [{ path: ['mcp', 'my-tool', 'url'], message: '↳ Bad' }] },
  ],
  ['Config file at /g is not valid JSON: x\n↳ at line', { filePath: '/g', isSyntaxError: true, fieldPaths: [] }],
  ['Configuration is invalid at /elsewhere\n↳ Bad model', null],
  ['Warning: /w is old', null],
])('the output %j is read', (output, expected) => {
  expect(parseZarnConfigError(output, '/g', '/w')).toEqual(expected && expect.objectContaining(expected));
});

describe('a surgical fix', () => {
  test.each([
    [
      ['agent.a.mode', 'agent.a.model'],
      { agent: { a: { mode: 1 }, b: {} } },
      { agent: { b: {} } },
      'agent',
      { a: { mode: 1, _error: '↳ Bad mode\n↳ Bad model' } },
    ],
    [['mcp.a'], { mcp: { a: null } }, { mcp: {} }, 'mcp', { a: { _value: null } }],
    [['model', 'hooks'], { model: 1, hooks: [2] }, { model: 'template' }, 'other', { hooks: { _value: [2] } }],
    [['p.a.x'], { p: { a: { x: 1, y: 2 } } }, { p: { a: { y: 2 } } }, 'other', { 'p.a.x': { _value: 1 } }],
    [['p.a.required'], { p: { a: { y: 2 }, b: 3 } }, { p: { b: 3 } }, 'other', { 'p.a': { y: 2 } }],
  ] as const)('of %j keeps what it removes', (paths, before, after, type, held) => {
    const { folder, file, pending, fix } = setUp(before);
    fix(...paths);
    expect(readJson(file)).toEqual(after);
    expect(pending.listPendingByType(folder, type)).toMatchObject(held);
  });

  test.each([
    [['permission.bash'], { permission: { '*': 'allow', bash: 'Ask' } }, { permission: { '*': 'allow', bash: 'ask' } }],
    [['permission'], { permission: 'Ask' }, { permission: 'ask' }],
    [
      ['permission', 'permission'],
      { permission: { '*': false, 'a b': 'allow' } },
      { permission: { '*': 'deny', 'a b': 'allow' } },
    ],
    [
      ['permission.bash'],
      { permission: { bash: { '*': 'allow', 'rm *': ' Deny', 'rm x': 'allow' }, edit: 'deny' } },
      { permission: { bash: { '*': 'allow', 'rm *': 'deny', 'rm x': 'allow' }, edit: 'deny' } },
    ],
    [['permission.bash'], { permission: { bash: { rm: { x: 'allow' } } } }, { permission: { bash: { rm: 'ask' } } }],
    [
      ['agent.build.permission.bash'],
      { agent: { build: { prompt: 'p', permission: { bash: 'never' } } } },
      { agent: { build: { prompt: 'p', permission: { bash: 'ask' } } } },
    ],
  ])('of %j keeps a permission rule that cannot be read as a restriction', (paths, before, after) => {
    const { folder, file, pending, fix } = setUp(before);
    expect(fix(...paths)).toMatchObject([{ kind: 'tightened' }]);
    // As text, because the last pattern that matches decides.
    expect(JSON.stringify(readJson(file))).toBe(JSON.stringify(after));
    expect(Object.keys(pending.listPendingByType(folder, 'other'))).toEqual([paths[0]]);
  });

  test('does not change the file when the paths match nothing', () => {
    const text = '{ "mcp": {}, "p": { "a": 1 } } // mine';
    const { file, fix } = setUp(text);
    expect(fix('mcp', 'mcp.constructor', 'p.b', 'p.a.b', 'constructor.prototype.toString')).toEqual([]);
    expect(readText(file)).toBe(text);
  });

  test('removes nothing that it cannot keep', () => {
    const { folder, file, fix } = setUp({ mcp: { a: 1 } }, { precious: 'mine' });
    symlinkSync('precious', join(folder, 'zarn-pending-mcp.json'));
    expect(fix('mcp.a')).toEqual([]);
    expect([readJson(file), readText(folder, 'precious')]).toEqual([{ mcp: { a: 1 } }, 'mine']);
  });

  test('keeps a damaged pending file, and is undone by restoring the entry', () => {
    const { folder, file, pending, fix, copies } = setUp(
      { mcp: { a: 1, b: 2 } },
      { 'zarn-pending-mcp.json': '{ "old' },
    );
    fix('mcp.a', 'mcp.b');
    expect(copies()).toEqual(['{ "old']);
    expect(statSync(join(folder, 'zarn-pending-mcp.json')).mode & 0o077).toBe(0);

    expect(pending.restorePendingMcp(folder, join(folder, 'missing'), 'b', {})).toBe(false);
    expect(pending.restorePendingMcp(folder, file, 'a', { type: 'local' })).toBe(true);
    expect(readJson(file)).toEqual({ mcp: { a: { type: 'local' } } });
    expect(Object.keys(pending.listPendingMcp(folder))).toEqual(['b']);
  });
});

describe('a full reset', () => {
  test('copies a file that cannot be renamed, and leaves nothing of it to the rebuild', () => {
    const { file, repair, copies } = setUp('{ "mcp": 1 }');
    vi.mocked(renameSync).mockImplementationOnce(() => {
      throw new Error('EBUSY');
    });
    expect(repair.fullResetConfigFile(file, false, () => readText(file) === '{}\n')).toBe(true);
    expect(copies()).toEqual(['{ "mcp": 1 }']);
  });

  test('puts the file back when no new one can be written', () => {
    const { file, repair } = setUp('mine');
    expect(repair.fullResetConfigFile(file, false, () => false)).toBe(false);
    expect(readText(file)).toBe('mine');
  });
});

test('only copies that were set aside and last changed more than a week ago are cleaned up', () => {
  const names = ['zarn.jsonc.broken-1', `zarn.jsonc.broken-${Date.now()}`, 'zarn.jsonc.legacy-backup'];
  const { folder, repair } = setUp('', Object.fromEntries([...names, 'zarn.jsonc.broken-2'].map((name) => [name, ''])));
  for (const name of names) utimesSync(join(folder, name), 0, 0);
  repair.cleanupBrokenFiles(folder);
  const left = [...names, 'zarn.jsonc.broken-2'].map((name) => existsSync(join(folder, name)));
  expect(left).toEqual([false, true, true, true]);
});
