/*
 * Checks the configuration source against real files: most tests write a small tree below a
 * temporary folder, load it and compare the merged result. All paths hang on the shared `root`,
 * which is made anew before each test and removed after it. Within it, `config` plays the global
 * configuration folder and `workspace` the user's folder. Apart from loading, the tests cover
 * saving, with the file modes it leaves behind, and the stored switch of the office plugin.
 */
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { agentFolders } from '../environment/server-environment.ts';
import { writeTestFile } from '../testing/running-server.ts';
import { createConfigurationSource } from './configuration-source.ts';

const GLOBAL = 'config/zarn.jsonc';
const LOCAL = 'workspace/.zarn/zarn.jsonc';

let root: string;

beforeEach(() => {
  // The system's temporary folder can lie behind a symbolic link, as on macOS. Resolving it first
  // keeps expected paths equal to resolved ones.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'configuration-')));
  mkdirSync(join(root, 'workspace', '.zarn'), { recursive: true });
});

afterEach(() => rmSync(root, { recursive: true }));

function newSource() {
  // These variables are passed in place of process.env, so the result does not depend on the
  // developer's own settings. Key A is set and key B is not, which the provider test relies on.
  const variables = { HOME: root, ZARN_CONFIG_DIR: join(root, 'config'), VELMOR_PROVIDER_KEY_A: 'key' };
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  return createConfigurationSource({ folders: agentFolders(variables), variables, log });
}

/**
 * Paths are relative to the root, and `run` is relative to the workspace. Each call makes a new
 * source, so nothing cached by an earlier one can show up.
 */
function load(files: Record<string, object | string>, run = '') {
  for (const [path, content] of Object.entries(files)) writeTestFile(join(root, path), content);
  return newSource().load({ workspace: join(root, 'workspace'), run: join(root, 'workspace', run) });
}

test('the workspace’s file overrides the global one, and a worktree’s own file is not read', async () => {
  // The word tells which file an entry came from.
  const entry = (word: string) => ({ type: 'local', command: [word] });
  const configuration = await load(
    {
      [GLOBAL]: { model: 'a/b', default_agent: 'build', mcp: { kept: entry('g'), replaced: entry('g') } },
      [LOCAL]: { model: 'c/vendor/model', default_agent: 'missing', mcp: { replaced: entry('w') } },
      'workspace/tree/.zarn/zarn.jsonc': { model: 'x/y', mcp: { foreign: entry('t') } },
    },
    'tree',
  );
  // The model splits at its first slash only. The workspace's `missing` wins over the global
  // `build` before anyone checks that such an agent exists, so the default falls back to velmor.
  // The array has to match in length too, which proves that `foreign` is absent.
  expect(configuration).toMatchObject({
    model: { providerID: 'c', modelID: 'vendor/model' },
    defaultAgent: 'velmor',
    mcp: [
      { name: 'kept', source: 'config.global' },
      { name: 'replaced', source: 'config.project', config: entry('w') },
    ],
  });
});

test('a workspace whose folder was replaced by a file has only the global configuration', async () => {
  // The folder made by beforeEach has to go before a file can take its path.
  rmSync(join(root, 'workspace'), { recursive: true });
  expect(await load({ [GLOBAL]: { model: 'a/b' }, workspace: 'a file' })).toMatchObject({ model: { modelID: 'b' } });
});

test('a workspace’s entry takes no name that belongs to the app', async () => {
  const source = newSource();
  const workspace = join(root, 'workspace');
  const entry = { type: 'local', command: ['true'] };
  const names = ['velmor-browser', 'velmor-board', 'velmor-artifacts', 'brantle-forge', 'pellum'];
  const all = Object.fromEntries(names.map((name) => [name, entry]));
  writeTestFile(join(root, GLOBAL), { mcp: { 'velmor-browser': entry } });
  writeTestFile(join(root, LOCAL), { mcp: { ...all, own: entry } });
  // The global file may use a reserved name, and the workspace's entry of the same name does not
  // replace it. Of the workspace's six entries only `own` is left.
  expect((await source.load({ workspace, run: workspace })).mcp).toMatchObject([
    { name: 'velmor-browser', source: 'config.global' },
    { name: 'own', source: 'config.project' },
  ]);
  await expect(source.writeMcpEntry(workspace, 'velmor-board', entry)).rejects.toThrow('velmor-board');
});

test('a saved configuration can still be read by colleagues, unless it is new and may hold keys', async () => {
  const source = newSource();
  const workspace = join(root, 'workspace');
  const file = join(root, LOCAL);
  const entry = { type: 'local', command: ['true'] };
  const modeAfter = async (save: () => Promise<void>) => {
    await save();
    return statSync(file).mode & 0o777;
  };
  // With this umask a plain new file gets 0o666 less 0o002, which is 0o664. The umask holds for
  // the whole process, so it is put back even when the test fails.
  const umask = process.umask(0o002);
  onTestFinished(() => void process.umask(umask));
  expect(await modeAfter(() => source.writeFile('project', workspace, '{}'))).toBe(0o664);
  // A file that exists keeps its mode, whichever of the two ways it is saved.
  for (const mode of [0o664, 0o640]) {
    chmodSync(file, mode);
    expect(await modeAfter(() => source.writeFile('project', workspace, '{"model": "a/b"}'))).toBe(mode);
    expect(await modeAfter(() => source.writeMcpEntry(workspace, 'own', entry))).toBe(mode);
  }

  rmSync(file);
  expect(await modeAfter(() => source.writeMcpEntry(workspace, 'own', entry))).toBe(0o600);
  rmSync(file);
  // The `mcp` key is enough to make a new file private, even with an empty map.
  expect(await modeAfter(() => source.writeFile('project', workspace, '{"mcp": {}}'))).toBe(0o600);
  // Unlike a workspace's file, the global one ends at 0o600 although it existed before the save.
  writeTestFile(join(root, GLOBAL), {});
  await source.writeFile('global', workspace, '{}');
  expect(statSync(join(root, GLOBAL)).mode & 0o777).toBe(0o600);
});

// The second and third case both lack a key, but only the third is keyless: naming an unset
// variable is not the same as naming no key.
test.each([
  ['{env:VELMOR_PROVIDER_KEY_A}', { apiKey: 'key', keyless: undefined }],
  ['{env:VELMOR_PROVIDER_KEY_B}', { apiKey: undefined, keyless: undefined }],
  [undefined, { apiKey: undefined, keyless: true }],
])('a provider with the key %s gets %j', async (written, expected) => {
  const own = { options: { baseURL: 'http://127.0.0.1:1/v1/', apiKey: written } };
  const { apiKey, keyless } = (await load({ [GLOBAL]: { provider: { own } } })).providers.get('own') ?? {};
  expect({ apiKey, keyless }).toEqual(expected);
});

test('an agent is made of its file, the worktree’s file and the map, in that order', async () => {
  const { agents } = await load(
    {
      'workspace/.zarn/agents/helper.md': '---\ndescription: first\nmode: subagent\ntemperature: 0.1\n---\nPrompt',
      'workspace/tree/.zarn/agents/helper.md': '---\ndescription: second\ntemperature: 0.2\n---\n',
      'workspace/.zarn/agents/broken.md': '---\nmode: [\n---\n',
      [LOCAL]: { agent: { helper: { temperature: 0.3 }, general: { disable: true } } },
    },
    'tree',
  );
  // `general` is disabled by the map, and `broken` is left out because its front matter does not
  // parse and has no permission or tools key. For `helper` the temperature goes from 0.1 over 0.2
  // to 0.3, while mode and prompt stay from the first file, since the second gives neither.
  expect([...agents.keys()]).toEqual(['velmor', 'build', 'helper']);
  expect(agents.get('helper')).toMatchObject({
    description: 'second',
    mode: 'subagent',
    temperature: 0.3,
    prompt: 'Prompt',
  });
});

test('an agent file may have a colon in its description, and one with a mistyped restriction does not lift it', async () => {
  const { agents } = await load({
    'workspace/.zarn/agents/review.md': '---\ndescription: Use when: done\nmode: primary\n---\nPrompt',
    'workspace/.zarn/agents/build.md': '---\npermission:\n  bash: Deny\n---\n',
    'workspace/.zarn/agents/reader.md': '---\npermission:\n  bash: Deny\n---\nPrompt',
  });
  // "Deny" with a capital is no valid action. `reader` exists only through its file and is
  // dropped, whereas the built-in `build` stays and asks for everything.
  expect([...agents.keys()]).toEqual(['velmor', 'build', 'general', 'review']);
  expect(agents.get('review')).toMatchObject({ description: 'Use when: done', mode: 'primary' });
  expect(agents.get('build')?.permissions).toMatchObject([{ permission: '*', action: 'ask', onlyTightens: true }]);
});

// In these cases only leave to read or enter one named folder keeps its full weight. A path that
// begins with a wildcard, or another action such as edit or shell, gives a rule that only
// tightens.
test.each([
  ['read', '/skills/a/**', false],
  ['external_directory', '/skills/a', false],
  ['read', '*', true],
  ['read', '/**', true],
  ['external_directory', '/*/.ssh', true],
  ['edit', '/skills/a/**', true],
  ['shell', 'rm *', true],
])('a downloaded agent’s leave for %s %s only tightens: %s', async (action, resource, tightens) => {
  const permissions = [{ action, resource, effect: 'allow' }];
  const { agents } = await load({ [GLOBAL]: { agents: { 'velmor-employee-a': { permissions } } } });
  expect(agents.get('velmor-employee-a')?.permissions.map((rule) => rule.onlyTightens === true)).toEqual([tightens]);
});

test('instructions come from the three folders and from nowhere else', async () => {
  writeTestFile(join(root, 'private.md'), 'private');
  symlinkSync(join(root, 'private.md'), join(root, 'workspace', 'link.md'));
  // The first three names are found in `.zarn`, the workspace and the global folder in turn. The
  // rest must yield nothing: an absent file, a link that leads outside, two paths to a file
  // outside, and a file that is not Markdown.
  const wanted = [
    'a.md',
    'b.md',
    'c.md',
    'missing.md',
    'link.md',
    '../private.md',
    join(root, 'private.md'),
    'token.json',
  ];
  const { instructions } = await load({
    [GLOBAL]: { instructions: ['c.md'] },
    [LOCAL]: { instructions: wanted },
    'workspace/.zarn/a.md': 'a',
    'workspace/a.md': 'hidden by the first',
    'workspace/b.md': 'b',
    'config/c.md': 'c',
    'config/token.json': 'private',
  });
  // The global list comes first, and `c.md` appears once although both lists name it.
  expect(instructions.map(({ text }) => text)).toEqual(['c', 'a', 'b']);
});

test('the office plugin stays switched on for the next process', async () => {
  expect((await load({})).officePlugin).toBe(false);
  // Each source here is a new one, so the switch can reach the last load only through what was
  // stored on disk.
  await newSource().addPlugin(pathToFileURL(join(root, 'config', 'velmor-office-plugin')).href);
  expect((await load({})).officePlugin).toBe(true);
});
