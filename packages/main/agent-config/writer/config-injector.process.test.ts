/*
 * Runs the injector on real git clones and feeds its result to the real agent executable. Symbolic
 * links are committed to an origin and cloned, since a repository can bring such links into a
 * workspace. The tests take a snapshot with stateOf, call the injector, and compare a second
 * snapshot, so a write that went through a link shows up in the folder outside. The results also
 * tell two outcomes apart: an injection that cannot store the permission returns false, while one
 * that merely skips a link elsewhere returns true.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { lstatSync, mkdirSync, readdirSync, readlinkSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { APP_FOLDER, readJson, readText, testHost, writeFiles } from '../testing/test-host.ts';

const ZARN = join(APP_FOLDER, '..', '..', 'platform', 'zarn', 'bin', 'zarn');

function git(folder: string, ...words: string[]): string {
  // With HOME in the test's folder, the developer's global git settings, such as commit signing,
  // play no part. That leaves no identity either, so one is passed with the command.
  const env = { PATH: process.env.PATH, HOME: folder };
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com'];
  return execFileSync('git', [...identity, ...words], { cwd: folder, env, encoding: 'utf8', stdio: 'pipe' });
}

/** A real clone of a repository with these links in it. */
function cloneWith(home: string, links: Record<string, string> = {}): string {
  // The file gives the commit some content when there are no links; git refuses an empty commit.
  const origin = writeFiles(join(home, 'origin'), { 'README.md': 'A project' });
  for (const [name, target] of Object.entries(links)) {
    mkdirSync(dirname(join(origin, name)), { recursive: true });
    symlinkSync(target, join(origin, name));
  }
  git(origin, 'init');
  git(origin, 'add', '.');
  git(origin, 'commit', '-m', 'First');
  git(home, 'clone', 'origin', 'clone');
  return join(home, 'clone');
}

/** Everything that a write, a rename or a change of rights would alter, of a folder and all in it. */
function stateOf(path: string): unknown {
  // lstat describes a link itself, where stat would follow it. The nanosecond fields exist only
  // with bigint.
  const found = lstatSync(path, { bigint: true });
  if (found.isSymbolicLink()) return readlinkSync(path);
  const inside = found.isFile() ? readText(path) : readdirSync(path).map((name) => [name, stateOf(join(path, name))]);
  // The inode number betrays a file that was replaced by an equal one, and ctime a change of
  // rights that leaves mtime alone.
  return [found.ino, found.mode, found.mtimeNs, found.ctimeNs, inside];
}

test.each(['allow', 'smart', 'ask', 'deny'] as const)(
  'a clone in mode %s gets a configuration that the agent accepts, and a second run touches nothing',
  async (mode) => {
    const { home, injector, call, users } = testHost();
    users.saveUserInfo({ phone: '1', username: '', avatar: '', token: 'session' });
    await call('work:setOllamaConfig', { config: { models: ['small:1b'] } });
    await call('work:saveApiKey', { provider: 'anthropic', apiKey: 'key' });
    const clone = cloneWith(home);
    const configDir = join(home, 'config');
    // The results keep the order of the calls: first the global file, then the workspace.
    const write = () => [injector.writeGlobalConfig({ configDir }), injector.injectWorkspace(clone, mode)];

    expect(write()).toEqual(['written', true]);
    // One untracked folder and nothing else: no tracked file was altered, and nothing was added
    // outside .zarn.
    expect(git(clone, 'status', '--short')).toBe('?? .zarn/\n');
    const env = { PATH: process.env.PATH, HOME: home, ZARN_CONFIG_DIR: configDir };
    const check = spawnSync(ZARN, ['debug', 'config'], { cwd: clone, env, encoding: 'utf8' });
    expect([check.status, check.stderr]).toEqual([0, '']);

    // Taken after the agent has run, so that whatever it may leave behind belongs to the state
    // compared.
    const before = [stateOf(clone), stateOf(configDir)];
    expect(write()).toEqual(['unchanged', true]);
    expect([stateOf(clone), stateOf(configDir)]).toEqual(before);
  },
);

/**
 * Targets are names within the folder outside: "." links to that folder itself, and "not-there"
 * gives a dangling link. Its zarn.jsonc holds an old browser entry, so a removal that followed the
 * link would find something to remove.
 */
function hostileClone(links: Record<string, string>) {
  const host = testHost();
  const outside = writeFiles(join(host.home, 'outside'), {
    'zarn.jsonc': { mcp: { 'control-chrome': { type: 'local', command: ['chrome-mcp-wrapper.js'] } } },
    'precious.txt': 'precious',
    'no-skill/notes.txt': '',
  });
  const targets = Object.entries(links).map(([name, target]) => [name, join(outside, target)]);
  return { ...host, outside, clone: cloneWith(host.home, Object.fromEntries(targets)) };
}

// These links stand where the permission has to be stored, so the injection cannot succeed without
// following or replacing them.
test.each([
  ['.zarn', '.'],
  ['.zarn', 'not-there'],
  ['.zarn/zarn.jsonc', 'zarn.jsonc'],
  ['.zarn/zarn.jsonc', 'not-there'],
])('a clone whose %s is a link to %s is not changed, and the injection reports it', (name, target) => {
  const { injector, clone, outside, log } = hostileClone({ [name]: target });
  const before = [stateOf(clone), stateOf(outside)];
  expect(injector.removeLegacyControlChrome(clone)).toBe(false);
  expect(injector.needsWorkspaceReinject(clone)).toBe(true);
  expect(injector.injectWorkspace(clone, 'smart')).toBe(false);
  expect([stateOf(clone), stateOf(outside)]).toEqual(before);
  expect(log.text).toContain('is a symbolic link');
});

test.each([
  ['.zarn/zarn.json', 'precious.txt'],
  ['.zarn/velmor-app-instructions.md', 'precious.txt'],
  ['.zarn/velmorwork.json', 'zarn.jsonc'],
  ['.zarn/velmorwork.json', 'not-there'],
  ['.zarn/agents', '.'],
  ['.zarn/agents/velmor.md', 'precious.txt'],
  ['.zarn/skills', '.'],
  ['.zarn/skills/linked', 'no-skill'],
  ['velmor.json', 'precious.txt'],
])('a link at %s to %s is left alone, and cannot keep the mode from the agent', (name, target) => {
  const { injector, clone, outside } = hostileClone({ [name]: target });
  const before = stateOf(outside);
  expect(injector.injectWorkspace(clone, 'smart')).toBe(true);
  expect(stateOf(outside)).toEqual(before);
  // The links are tracked files, so an empty status shows that they are still in place with their
  // old targets.
  expect(git(clone, 'status', '--short', '--untracked-files=no')).toBe('');
  expect(readJson(clone, '.zarn', 'zarn.jsonc').permission.bash).toBe('ask');
});

test('links in the places of our copies lead nothing outside', () => {
  // Writing through the first link would overwrite precious.txt; through the second it would
  // create a file outside, which the folder's snapshot would list.
  const links = { '.zarn/zarn.jsonc.tmp': 'precious.txt', '.zarn/zarn.jsonc.legacy-backup': 'not-there' };
  const { injector, clone, outside } = hostileClone(links);
  writeFiles(clone, { '.zarn/zarn.jsonc': {}, 'zarn.jsonc': '' });
  const before = stateOf(outside);
  expect(injector.injectWorkspace(clone, 'smart')).toBe(true);
  expect(stateOf(outside)).toEqual(before);
});
