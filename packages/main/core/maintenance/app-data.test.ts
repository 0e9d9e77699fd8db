/*
 * Checks on real temporary folders what a clean-up or an uninstall deletes and what it must leave.
 * The tests build a tree with `testFolder`, act through `AppData` or `runUninstallHook`, and
 * compare what is left on the disk, mostly through `filesIn`. They hold `AppData` to exact names
 * from its list, to a `clear` that spares the agent's own data where `reset` does not, and to
 * links that are never followed. The uninstall test answers program calls from a fake `run`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { expect, it, vi } from 'vitest';
import { testFolder } from '../testing/test-folder.ts';
import { AppData } from './app-data.ts';
import { runUninstallHook } from './uninstall-hook.ts';

const OUTSIDE = '路径不在应用数据目录内';
const XDG = 'velmor-data/velmor-dev-data/xdg';

const appData = (folder: string, deleteBrowserData = () => {}) => new AppData(folder, deleteBrowserData);

/**
 * Links and empty folders do not appear, because `isFile` is false for them. The result is sorted,
 * so the lists compared with it must be in the same order.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .sort();

it('lists the entries that exist, in their order, without the size of what a link points to', async () => {
  const folder = testFolder(['userInfo.json', 'velmor-data/sub/a', 'velmor-data/sub/b', 'logs/a.log']);
  writeFileSync(join(folder, 'velmor-data/sub/a'), 'x'.repeat(10));
  writeFileSync(join(folder, 'velmor-data/sub/b'), 'x'.repeat(20));
  // The link points back to a folder that contains it. It counts as 0 bytes, so the size stays 10
  // + 20 = 30; a walk that followed it would go round in circles.
  symlinkSync(folder, join(folder, 'velmor-data/loop'));
  expect(await appData(folder).inventory('zh')).toMatchObject([
    { name: 'velmor-data', path: join(folder, 'velmor-data'), sizeBytes: 30, category: 'auto-safe' },
    { name: 'userInfo.json', sizeBytes: 13, category: 'needs-confirm', description: '登录信息' },
    { name: 'logs', category: 'needs-confirm' },
  ]);
  const english = await appData(folder).inventory('en');
  expect(english.map(({ description }) => description).join()).not.toMatch(/\p{Script=Han}/u);
});

it.each(['clear', 'reset'] as const)('%s refuses every name that is not on the list', async (method) => {
  const root = testFolder(['data/crashes/a.log', 'data/zarn/a', 'data/config/other.json', 'other/a']);
  const before = filesIn(root);
  // Near misses must fail too: `config` is only the parent of a listed entry, and `zarn/` and
  // `crashes/../zarn` lead to a listed folder without being its exact name.
  const names = [
    '',
    '.',
    'crashes',
    'config',
    '../other',
    'zarn/a',
    'zarn/',
    'crashes/../zarn',
    join(root, 'data/zarn'),
  ];
  const results = await appData(join(root, 'data'))[method](names);
  expect(results).toEqual(names.map((name) => ({ name, success: false, error: OUTSIDE })));
  expect(filesIn(root)).toEqual(before);
});

it("clears only caches and logs of the agent's folder, as their size says, and a reset deletes it whole", async () => {
  const kept = [
    `${XDG}/data/zarn/zarn.db`,
    `${XDG}/data/zarn/log/notes.txt`,
    'velmor-data/digital-employee/velmor.sqlite',
  ];
  const folder = testFolder([...kept, `${XDG}/cache/a`, `${XDG}/state/a`, `${XDG}/data/zarn/log/a.log`, 'zarn/a']);
  // The last two do not exist here; deleting what is missing still counts as a success.
  const targets = ['velmor-data', 'zarn', 'zarn-home', 'config/velmor-workspaces.json'];
  const sizes = async () => {
    const [agentData] = await appData(folder).inventory('zh');
    return [agentData?.cacheBytes, agentData?.sizeBytes];
  };
  const bytesOf = (files: string[]) => files.reduce((sum, file) => sum + readFileSync(join(folder, file)).length, 0);
  const all = bytesOf(filesIn(folder).filter((file) => file.startsWith('velmor-data')));
  // The cache share is the cache, the state and `a.log`, but not `notes.txt`, which lies in the
  // same log folder without the `.log` ending.
  expect(await sizes()).toEqual([all - bytesOf(kept), all]);
  expect(await appData(folder).clear(targets)).toEqual(targets.map((name) => ({ name, success: true })));
  expect(filesIn(folder)).toEqual(kept.toSorted());
  expect(await sizes()).toEqual([0, bytesOf(kept)]);
  await appData(folder).reset(targets);
  expect(readdirSync(folder)).toEqual([]);
});

it('deletes the copies and notes that belong to an entry, and browser data when the browsers have ended', async () => {
  // `workspaces` is reset below, yet the copy of `workspaces.json` must stay: what follows
  // `workspaces` in its name is `.json.unreadable-1.bak`, and the second dot does not fit the copy
  // suffix.
  const kept = ['window-profile/Default/a', 'work-settings.json', 'workspaces.json.unreadable-1.bak'];
  const folder = testFolder([
    ...kept,
    'work-secure-storage.json.unreadable-1.bak',
    'auto-provision.json',
    'config/velmor-workspaces.json',
    'config/velmor-workspaces.json.before-plan-import-1.bak',
    'job-consents.json',
    'workspaces/a',
  ]);
  const deleteBrowserData = vi.fn();
  const data = appData(folder, deleteBrowserData);
  const names = (await data.inventory('zh')).map(({ name }) => name);
  const others = ['work-settings.json', 'workspaces.json'];
  await data.reset(names.filter((name) => !others.includes(name)));
  expect(names).toEqual(expect.arrayContaining(['work-secure-storage.json', 'window-profile', ...others]));
  // The profile's file is still there because `reset` only calls the callback for it, and the mock
  // deletes nothing.
  expect(filesIn(folder)).toEqual(kept);
  expect(deleteBrowserData).toHaveBeenCalledOnce();
});

// A link that is itself the thing to delete is removed, and its target stays. A link among the
// parents makes the deletion fail, because `rm` would go through it. `settings.txt` comes second
// to show that one failure does not stop the next target.
it.each([
  ['clear', 'zarn', 'zarn', true],
  ['reset', 'velmor-data', 'velmor-data', true],
  ['reset', 'workspaces', 'workspaces/deep/link', true],
  ['clear', 'velmor-data', `${XDG}/cache`, true],
  ['clear', 'velmor-data', XDG, false],
  ['clear', 'velmor-data', `${XDG}/data/zarn/log`, false],
  ['reset', 'config/velmor-workspaces.json', 'config', false],
] as const)('%s of %s does not follow the link %s', async (method, name, link, success) => {
  const elsewhere = testFolder(['a.log', 'cache/a', 'velmor-workspaces.json']);
  const folder = testFolder(['settings.txt']);
  mkdirSync(dirname(join(folder, link)), { recursive: true });
  symlinkSync(elsewhere, join(folder, link));
  const results = await appData(folder)[method]([name, 'settings.txt']);
  expect(results.map((result) => result.success)).toEqual([success, true]);
  expect(filesIn(elsewhere)).toHaveLength(3);
  // `existsSync` follows links, but the target was just shown to be intact, so false means that
  // the link itself is gone.
  expect(existsSync(join(folder, link))).toBe(!success);
});

it('works in a user-data folder that is itself reached through a link', async () => {
  const root = testFolder(['real/zarn/a']);
  symlinkSync(join(root, 'real'), join(root, 'link'));
  // The check for links among the parents compares with the real path of the user-data folder, so
  // a link above the entries does no harm.
  await appData(join(root, 'link')).clear(['zarn']);
  expect(readdirSync(join(root, 'real'))).toEqual([]);
});

it.each([
  [false, [['delete', 'HKCU\\Software\\Classes\\velmor', '/f', '/reg:64']]],
  [true, []],
])("uninstalls (update: %s) and keeps the user's data and a foreign URL scheme", async (isUpdate, expected) => {
  const kept = ['userInfo.json', 'velmor-data/a', 'workspaces.json'];
  const folder = testFolder([...kept, 'halden-data/a', 'workspaces/a', 'settings.txt']);
  const deletions: string[][] = [];
  let script = '';
  await runUninstallHook({
    executable: "C:\\O'Neil\\Velmor.exe",
    temporaryFolder: folder,
    userDataFolder: folder,
    isUpdate,
    is64Bit: true,
    async run(program, parameters) {
      const last = parameters.at(-1) ?? '';
      if (program === 'powershell.exe') script = readFileSync(last, 'utf8');
      if (parameters[0] === 'delete') deletions.push(parameters);
      // Only 64-bit queries succeed. Even the deletions fail, and the hook must still carry on to
      // the files.
      if (parameters[0] !== 'query' || last === '/reg:32') throw new Error('Access is denied.');
      // The user's key names this installation in lower case, so the match must ignore case. Other
      // keys name a foreign program and must not be deleted.
      const owner = parameters[1]?.startsWith('HKCU') ? "c:\\o'neil" : 'C:\\Other';
      return `\r\n${parameters[1]}\r\n    (Default)    REG_SZ    "${owner}\\Velmor.exe" "%1"\r\n`;
    },
  });
  // PowerShell writes an apostrophe inside single quotes as two.
  expect(script).toContain("GetFullPath('C:\\O''Neil')");
  expect(deletions).toEqual(expected);
  expect(filesIn(folder)).toEqual(kept);
});
