/*
 * Fixes what the injector makes of a workspace, of the global file and of the configuration it
 * builds. workspaceWith and globalWith lay out a starting state on disk around a test host; the
 * tests then run the injector, often change files as a user would and run it again, because the
 * outcome depends on what an earlier run left behind. The injectVersion in the workspace's
 * metadata matters most here: it decides whether a stored configuration is merged or backed up and
 * rebuilt. Hosts that share a home folder stand for restarts of the app, and the schema tests
 * replace the global fetch.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import { APP_MANAGED_BEGIN, APP_MANAGED_END } from '@velmor/shared/managed-block';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { createMetadata } from '../files/workspace-metadata.ts';
import { APP_FOLDER, readJson, readText, testHost, writeFiles } from '../testing/test-host.ts';
import { VELMOR_AGENT_TEMPLATE } from './agent-template.ts';
import { isLegacyControlChrome } from './legacy-config.ts';

/**
 * Metadata of the present scheme. With it a stored zarn.jsonc is merged, whereas metadata without
 * an injectVersion has it rebuilt and its servers dropped.
 */
const CURRENT = { '.zarn/velmorwork.json': { version: 1, injectVersion: 21 } };
const USER_SERVER = { type: 'local', command: ['mine'] };
const OLD_BROWSER = { type: 'local', command: ['npx', '-y', 'chrome-devtools-mcp@1'] };
const routerModel = (key: string) => ({ provider: 'plexa-cn', model: `plexa-cn/${key}`, displayName: key });

/**
 * The project lies two levels below the home folder, which leaves "work" as a folder in between
 * for the tests about configurations further up. The default host is made anew for each call.
 */
function workspaceWith(files: Record<string, unknown> = {}, host = testHost()) {
  const folder = writeFiles(join(host.home, 'work', 'project'), { 'README.md': '', ...files });
  const agent = join(folder, '.zarn');
  return {
    ...host,
    folder,
    agent,
    inject: (mode: PermissionMode = 'allow') => host.injector.injectWorkspace(folder, mode),
    // Reads the file at each call, so a test that has taken this function out of the result still
    // sees the latest injection.
    config: () => readJson(agent, 'zarn.jsonc'),
    /** The texts of the agent folder's files whose names begin so. */
    copies: (prefix: string) =>
      readdirSync(agent).flatMap((name) => (name.startsWith(prefix) ? [readText(agent, name)] : [])),
  };
}

/** An app folder with the real template and these further files. */
function appWith(files: Record<string, unknown> = {}): string {
  // The further files are written after the copy, so they can replace a file of the template, as
  // config/zarn.jsonc does in the tests of the build.
  const app = testFolder();
  cpSync(join(APP_FOLDER, 'config'), join(app, 'config'), { recursive: true });
  return writeFiles(app, files);
}

describe('a workspace', () => {
  test('gets the rules of its mode, and no other workspace does', () => {
    const { inject, config, home, injector } = workspaceWith();
    inject('smart');
    // Comes between the injection and the reading on purpose: a mode kept in shared state would
    // turn the first workspace's rules into those of "allow".
    injector.injectWorkspace(join(home, 'other'), 'allow');
    const { permission } = config();
    // The last rule that matches holds, so the one for everything must come first.
    expect(Object.entries(permission)[0]).toEqual(['*', 'ask']);
    expect(Object.keys(permission)).toHaveLength(20);
    expect(permission).toMatchObject({ read: 'allow', task: 'allow', bash: 'ask', external_directory: 'ask' });

    inject('deny');
    // Of the 20 keys, external_directory is taken out because it is a map of paths in this mode.
    // The 19 left, "*" among them, must be plain "deny".
    const { external_directory: outside, ...tools } = config().permission;
    expect([Object.keys(tools)[0], Object.values(tools)]).toEqual(['*', Array(19).fill('deny')]);
    expect(outside).toMatchObject({ '*': 'deny', [join(home, 'Library', 'Mail')]: 'deny', '/.Trashes': 'deny' });

    // An unknown mode falls back to asking, with reading allowed, and not to the open rules of
    // "allow".
    inject('of a later version' as PermissionMode);
    expect(config().permission).toMatchObject({ '*': 'ask', read: 'allow' });
  });

  test.each([
    ['allow', 'allow', 'allow'],
    ['smart', 'ask', 'allow'],
    ['deny', 'deny', 'deny'],
  ] as const)('in mode %s lets employees read their skills at most', (mode, elsewhere, read) => {
    const { inject, config, userDataFolder } = workspaceWith();
    inject(mode);
    const skills = `${userDataFolder}/velmor-data/digital-employee/skill-snapshots/**`;
    expect(config().agent['velmor-digital-employee']).toMatchObject({
      hidden: true,
      permission: {
        skill: 'deny',
        read: { [skills]: read, [skills.slice(1)]: read },
        external_directory: { '*': elsewhere, [skills]: read },
        write: { '*': elsewhere, [skills]: 'deny' },
      },
    });
  });

  test('leaves the image agent to the global file, so that a new choice of its model holds here too', () => {
    const { inject, injector, folder, agent, config } = workspaceWith();
    inject();
    // The built configuration has the image agent, the workspace's file does not. A copy there
    // would go on naming the old model after the user had chosen another.
    expect([injector.buildConfig()?.agent, config().agent]).toEqual([
      expect.objectContaining({ 'image-agent': expect.anything() }),
      expect.not.objectContaining({ 'image-agent': expect.anything() }),
    ]);

    // A copy that is already in the file must be noticed, or it would stay until something else
    // caused an injection.
    const copied = { ...config().agent, 'image-agent': { model: 'plexa-cn/gone' } };
    writeFiles(agent, { 'zarn.jsonc': { ...config(), agent: copied } });
    expect(injector.needsWorkspaceReinject(folder)).toBe(true);
  });

  test("keeps the user's entries and rights, and loses keys that the agent does not know", () => {
    // Of these three instructions only the first survives: " own.md" is trimmed,
    // "preset-instructions.md" is dropped, and so is 3, which is no string. The app's own file
    // goes in front.
    const stored = { mcp: { mine: USER_SERVER }, instructions: [' own.md', 'preset-instructions.md', 3], theme: 'x' };
    const { inject, config, agent, log } = workspaceWith({ ...CURRENT, '.zarn/zarn.jsonc': stored });
    // Tighter rights than the default, to show that rewriting the file does not widen them.
    chmodSync(join(agent, 'zarn.jsonc'), 0o600);
    inject();
    expect(config()).toMatchObject({ mcp: stored.mcp, instructions: ['velmor-app-instructions.md', 'own.md'] });
    expect(Object.keys(config()).filter((key) => key === 'theme' || key === 'provider')).toEqual([]);
    expect(log.text).toContain('Pruned unknown zarn keys: theme');
    expect(statSync(join(agent, 'zarn.jsonc')).mode & 0o777).toBe(0o600);
  });

  test("keeps the agents that are the user's own", () => {
    const reviewer = { description: 'Reviews', prompt: 'Review' };
    // Only reviewer belongs to the user. The copied image agent must go, and the employee agent
    // must be replaced as a whole: a merge would keep the old prompt.
    const agent = { reviewer, 'image-agent': { model: 'old' }, 'velmor-digital-employee': { prompt: 'old' } };
    const { inject, config } = workspaceWith({ ...CURRENT, '.zarn/zarn.jsonc': { agent } });
    // The second run starts from the first one's output, so an agent lost or altered in rewriting
    // would show.
    for (const mode of ['smart', 'allow'] as const) inject(mode);
    expect(config().agent).toEqual({ reviewer, 'velmor-digital-employee': expect.objectContaining({ hidden: true }) });
    expect(config().agent['velmor-digital-employee']).not.toHaveProperty('prompt');
  });

  test('keeps its comments and order while its meaning is right', () => {
    const { inject, config, agent } = workspaceWith();
    inject();
    // Only the top-level keys are reversed. The order within permission has a meaning, as its last
    // matching rule holds, and stays as it was written.
    const commented = `// mine\n${JSON.stringify(Object.fromEntries(Object.entries(config()).reverse()))}`;
    writeFiles(agent, { 'zarn.jsonc': commented });
    inject();
    expect(readText(agent, 'zarn.jsonc')).toBe(commented);
  });

  // The first text is a syntax error, the second valid JSON that is not an object. Both count as
  // unreadable.
  test.each(['{ "mcp": { "token": "s3cret" oops', '[]'])('sets the unreadable file %s aside', (text) => {
    const { inject, config, copies, log } = workspaceWith({ ...CURRENT, '.zarn/zarn.jsonc': text });
    expect(inject('smart')).toBe(true);
    expect(copies('zarn.jsonc.broken-')).toEqual([text]);
    expect(config().permission.bash).toBe('ask');
    // The message of a JSON parse error can quote the text around the fault, and with it a token
    // from the user's file.
    expect(log.text).not.toContain('s3cret');
  });

  // Reading a pipe that nobody writes to blocks for good, and reading the large file would need 8
  // GiB of memory. So the kind and size of a file have to be checked before it is opened for
  // reading.
  test.each<[string, (path: string) => void]>([
    ['a pipe', (path) => execFileSync('mkfifo', [path])],
    [
      'a file of 8 GiB',
      (path) => {
        writeFileSync(path, '');
        // Extending an empty file leaves a hole on file systems that support it, so the 8 GiB take
        // hardly any space on the disk.
        truncateSync(path, 8 * 2 ** 30);
      },
    ],
  ])('replaces %s in the place of its own files, and is not held up by one in a folder above', (_, put) => {
    // With and without metadata, since the two states lead to different treatment of the stored
    // configuration.
    for (const files of [{}, CURRENT]) {
      const { inject, config, agent, home } = workspaceWith({ '.zarn/agents/notes': '', ...files });
      for (const name of ['zarn.jsonc', 'zarn.json', 'agents/velmor.md']) put(join(agent, name));
      // Only makes the folder above, so that the next line can put the pipe or the large file into
      // it.
      writeFiles(home, { 'work/.zarn/notes': '' });
      put(join(home, 'work/.zarn/zarn.jsonc'));
      expect(inject('smart')).toBe(true);
      expect(config().permission.bash).toBe('ask');
      expect([readText(agent, 'zarn.json'), readText(agent, 'agents/velmor.md')]).toEqual([
        '{}\n',
        VELMOR_AGENT_TEMPLATE,
      ]);
      // It may be all that is left of the user's own settings.
      expect(readdirSync(agent).filter((name) => name.startsWith('zarn.jsonc.'))).toHaveLength(1);
    }
  });

  test('keeps the servers of a configuration that begins with a byte order mark', () => {
    // JSON.parse rejects a leading byte order mark. Unless it is removed first, a sound file would
    // be set aside as broken and its servers lost.
    const text = `\uFEFF${JSON.stringify({ mcp: { mine: USER_SERVER } })}`;
    const { inject, config, copies } = workspaceWith({ ...CURRENT, '.zarn/zarn.jsonc': text });
    inject();
    expect([config().mcp, copies('zarn.jsonc.broken-')]).toEqual([{ mine: USER_SERVER }, []]);
  });

  test('of an early version is backed up and rebuilt once', () => {
    const legacy = JSON.stringify({ mcp: { old: USER_SERVER }, instructions: 'own.md' });
    // There is a version but no injectVersion, which marks the workspace as an early one.
    const metadata = { version: 1, workspace: { name: 'project' } };
    const files = { '.zarn/zarn.jsonc': legacy, '.zarn/velmorwork.json': metadata };
    const { inject, config, agent, copies } = workspaceWith(files);
    inject();
    // The rebuild drops the old servers, but takes the single string "own.md" over into the list
    // of instructions.
    expect([config().mcp, config().instructions]).toEqual([undefined, ['velmor-app-instructions.md', 'own.md']]);
    expect(readJson(agent, 'velmorwork.json')).toMatchObject({ injectVersion: 21, workspace: { name: 'project' } });

    // Servers added after the rebuild must stay. The metadata now says 21, so the second injection
    // merges, and the one backup still holds the original text.
    writeFiles(agent, { 'zarn.jsonc': { ...config(), mcp: { mine: USER_SERVER } } });
    inject();
    expect(config().mcp).toEqual({ mine: USER_SERVER });
    expect(copies('zarn.jsonc.legacy-backup')).toEqual([legacy]);
  });

  test('without metadata, like a clone, keeps its servers and agents, but not the old browser entry', () => {
    const reviewer = { prompt: 'Review' };
    // Absent metadata is not taken for an early version: servers and agents are merged, and just
    // the old browser entry goes.
    const mcp = { mine: USER_SERVER, 'control-chrome': OLD_BROWSER };
    const { inject, config, agent, folder } = workspaceWith({ '.zarn/zarn.jsonc': { mcp, agent: { reviewer } } });
    inject();
    expect([config().mcp, config().agent.reviewer]).toEqual([{ mine: USER_SERVER }, reviewer]);

    // Metadata that was created before the first injection must not lead to a rebuild either. The
    // server stays, and injectVersion ends at 21.
    rmSync(join(agent, 'velmorwork.json'));
    createMetadata({ path: folder, name: 'project', preset: 'default' });
    inject();
    expect([config().mcp, readJson(agent, 'velmorwork.json').injectVersion]).toEqual([{ mine: USER_SERVER }, 21]);
  });

  test("with damaged metadata does not lose the user's servers at every injection", () => {
    // A merge conflict can leave metadata like this. If unreadable metadata counted as an early
    // version, the servers would be dropped; the second injection shows that the damage does not
    // have this effect later.
    const files = { '.zarn/velmorwork.json': '<<<<<<< HEAD', '.zarn/zarn.jsonc': { mcp: { mine: USER_SERVER } } };
    const { inject, config } = workspaceWith(files);
    expect([inject(), inject()]).toEqual([true, true]);
    expect(config().mcp).toEqual({ mine: USER_SERVER });
  });

  test('has root files of earlier versions moved, never deleted', () => {
    // "zarn.json/kept" makes a folder named zarn.json at the root. It is not a file of an earlier
    // version and must stay where it is.
    const { inject, folder, copies } = workspaceWith({ 'velmor.json': 'first', 'zarn.json/kept': '' });
    inject();
    // The name of the first backup is taken by now, so the second file needs a name of its own
    // instead of overwriting it.
    writeFiles(folder, { 'velmor.json': 'second' });
    inject();
    expect(readdirSync(folder).sort()).toEqual(['.zarn', 'README.md', 'zarn.json']);
    expect(copies('velmor.json.root-backup').sort()).toEqual(['first', 'second']);
  });

  test('is backed up as a legacy one even after a root file of the same name was moved', () => {
    // The root file is moved into the agent folder under a backup name. That copy must not pass
    // for the backup of .zarn/zarn.jsonc, or the legacy text below would be replaced without a
    // copy.
    const { inject, agent, copies } = workspaceWith({ 'zarn.jsonc': 'at the root' });
    inject();
    writeFiles(agent, { 'zarn.jsonc': '{"theme":"legacy"}', 'velmorwork.json': { injectVersion: 1 } });
    inject();
    expect(copies('zarn.jsonc.legacy-backup')).toEqual(['{"theme":"legacy"}']);
  });

  test("gets a neutral zarn.json and the template's agents, and has empty skill folders set aside", () => {
    // Each of these keeps its folder in use: a SKILL.md, a nested collection, or just some file
    // such as common/lib/run.sh. The last one occupies the name that the folder "twice" would get.
    const files = ['good/SKILL.md', 'collection/skills/good/SKILL.md', 'common/lib/run.sh', '.disabled_twice/notes'];
    const { inject, agent, copies } = workspaceWith(
      { '.zarn/zarn.json': '{"a":1}', ...Object.fromEntries(files.map((name) => [`.zarn/skills/${name}`, ''])) },
      testHost({ app: appWith({ 'config/agents/helper.md': 'Help', 'config/agents/notes.txt': '' }) }),
    );
    // Neither folder contains a file; "twice" has only an empty folder in it. "bad" becomes
    // .disabled_bad, while "twice" gets a number after its name because .disabled_twice exists.
    for (const name of ['bad', 'twice/inner']) mkdirSync(join(agent, 'skills', name), { recursive: true });
    inject();
    // A second run must add no further backup and must not rename the folders set aside once more.
    inject();
    expect(copies('zarn.json.legacy-backup')).toEqual(['{"a":1}']);
    // Write permission is taken from everyone, the owner included.
    expect([readText(agent, 'zarn.json'), statSync(join(agent, 'zarn.json')).mode & 0o777]).toEqual(['{}\n', 0o444]);
    // Of the two files added to the template's agents, only the Markdown one is copied.
    expect(readdirSync(join(agent, 'agents')).sort()).toEqual(['helper.md', 'velmor.md']);
    expect(readdirSync(join(agent, 'skills')).sort().join(' ')).toMatch(
      /^\.disabled_bad \.disabled_twice \.disabled_twice_\d+ collection common good$/,
    );
  });

  // The s flag lets the dot match line breaks, as the block spans several lines.
  const block = /<!-- APP_MANAGED_BEGIN.*APP_MANAGED_END -->/s.exec(VELMOR_AGENT_TEMPLATE)?.[0];
  const reversed = `${APP_MANAGED_END} mine ${APP_MANAGED_BEGIN}`;
  // "$&" in the user's text stands for the whole match when it is used as a replacement string, so
  // a careless replace would insert the old block there. Reversed markers enclose nothing, so that
  // text is left as it is. Without markers the template takes the file's place and the user's text
  // moves to a backup.
  test.each([
    ['with an old block', `top ${APP_MANAGED_BEGIN} old ${APP_MANAGED_END} $& mine`, `top ${block} $& mine`, null],
    ['with its markers reversed', reversed, reversed, null],
    ['without markers', 'all mine', VELMOR_AGENT_TEMPLATE, 'all mine'],
  ])("loses nothing of the user's in a default agent %s", (_, before, after, backup) => {
    const { inject, agent } = workspaceWith({ '.zarn/agents/velmor.md': before });
    inject();
    const copy = join(agent, 'agents', 'velmor.md.legacy-backup');
    expect([readText(agent, 'agents', 'velmor.md'), existsSync(copy) ? readText(copy) : null]).toEqual([after, backup]);
  });

  // Each change spoils one thing in a workspace that was complete. An undefined permission
  // disappears when the configuration is written as JSON, so that case has no such key in the
  // file.
  test.each<[string, (config: object) => Record<string, unknown>]>([
    ['an earlier scheme', () => ({ 'velmorwork.json': { injectVersion: 20 } })],
    ['changed instructions', () => ({ 'velmor-app-instructions.md': 'old' })],
    ['unlisted instructions', (config) => ({ 'zarn.jsonc': { ...config, instructions: [] } })],
    ['no permission', (config) => ({ 'zarn.jsonc': { ...config, permission: undefined } })],
    ['a profile of another mode', (config) => ({ 'zarn.jsonc': { ...config, permission: 'deny' } })],
    ['a broken file', () => ({ 'zarn.jsonc': '{' })],
  ])('needs another injection with %s', (_, change) => {
    const { inject, injector, folder, agent, config } = workspaceWith();
    inject('smart');
    // Without this check, a method that returned true for everything would pass the next one.
    expect(injector.needsWorkspaceReinject(folder)).toBe(false);
    writeFiles(agent, change(config()));
    expect(injector.needsWorkspaceReinject(folder)).toBe(true);
    inject('smart');
    expect(injector.needsWorkspaceReinject(folder)).toBe(false);
  });

  test('has the old browser entry removed from the folders above it, short of the home folder', () => {
    const { injector, folder, home } = workspaceWith();
    const old = { model: 'm', mcp: { 'control-chrome': OLD_BROWSER } };
    writeFiles(home, { '.zarn/zarn.jsonc': old, 'work/.zarn/zarn.jsonc': old });
    // The first call reports a change; the second finds nothing left to remove and returns false.
    expect([injector.removeLegacyControlChrome(folder), injector.removeLegacyControlChrome(folder)]).toEqual([
      true,
      false,
    ]);
    // The removed entry was the only server, so the empty mcp object goes with it. The other keys
    // stay.
    expect(readJson(home, 'work/.zarn/zarn.jsonc')).toEqual({ model: 'm' });
    expect([readJson(home, 'work/.zarn/zarn.jsonc.legacy-backup'), readJson(home, '.zarn/zarn.jsonc')]).toEqual([
      old,
      old,
    ]);
  });

  test('is not changed without a template', () => {
    // The app folder is empty, so no template can be read. Nothing may be written then, not even
    // an empty folder.
    const { inject, injector, agent, home } = workspaceWith({}, testHost({ app: testFolder() }));
    const configDir = join(home, 'config');
    expect([inject(), injector.writeGlobalConfig({ configDir })]).toEqual([false, 'skipped']);
    expect([existsSync(agent), existsSync(configDir)]).toEqual([false, false]);
  });
});

// Both kinds of path separator, the .js and .mjs endings and npx.cmd have to be recognised. The
// package name must match as a whole, so the fork is someone else's, and an argument that is no
// string must not make the check throw.
test.each([
  [['node', 'C:\\App\\Resouces\\chrome-mcp\\index.js'], true],
  [['node', '/opt/chrome-mcp-wrapper.mjs'], true],
  [['npx.cmd', '-y', 'chrome-devtools-mcp'], true],
  [['npx', '-y', 'chrome-devtools-mcp-fork'], false],
  [['my-browser', 7], false],
])('the command %j is our old browser: %s', (command, ours) => {
  expect(isLegacyControlChrome({ type: 'local', command })).toBe(ours);
});

describe('the global file', () => {
  function globalWith(stored: unknown, scripts: string[] = []) {
    // Empty files are enough, because the built-in entries ask only whether their scripts exist.
    const host = testHost({ app: appWith(Object.fromEntries(scripts.map((name) => [`resouces/${name}`, '']))) });
    const configDir = writeFiles(join(host.home, 'config'), { 'zarn.jsonc': stored });
    const write = () => host.injector.writeGlobalConfig({ configDir });
    return { ...host, configDir, write, config: () => readJson(configDir, 'zarn.jsonc') };
  }

  test("keeps the user's servers and the employees, and has only those built-in servers that can start", () => {
    const employee = { system: 'Work' };
    // Only "mine" is the user's. The other names belong to the app, so their stored entries are
    // replaced, or dropped when the server's script is missing, as for velmor-board and
    // velmor-browser here.
    const mcp = { mine: USER_SERVER, pellum: USER_SERVER, 'velmor-board': USER_SERVER, 'velmor-browser': USER_SERVER };
    // Employees are recognised by the beginning of their name, so "stranger" goes. The permission
    // goes as well, for it is set in each workspace.
    const stored = { permission: 'allow', mcp, agents: { 'velmor-employee-a1': employee, stranger: employee } };
    const { write, config, users } = globalWith(stored, ['brantle-forge/forge-mcp']);
    expect([write(), write()]).toEqual(['written', 'unchanged']);
    expect(Object.keys(config().mcp)).toEqual(['mine', 'pellum', 'brantle-forge']);
    expect(config().mcp.pellum).toEqual({ type: 'remote', url: expect.stringMatching(/\/api\/v1\/mcp$/) });
    expect([config().agents, config().permission]).toEqual([{ 'velmor-employee-a1': employee }, undefined]);

    users.saveUserInfo({ phone: '1', username: '', avatar: '', token: 'the-session' });
    write();
    // The file holds a reference to the environment variable and not the text "the-session".
    expect(config().mcp.pellum.headers).toEqual({ Authorization: 'Bearer {env:BRANTLE_SSO_TOKEN}' });
  });

  test("leaves the app's own servers off when the user has switched them off", () => {
    const { write, config, configDir } = globalWith({}, ['browser/velmor-browser-mcp']);
    write();
    const { pellum, 'velmor-browser': browser } = config().mcp;
    // The browser's command is emptied on purpose. The written entry must have the current command
    // again and take nothing but the switch from the stored one.
    const off = {
      pellum: { ...pellum, enabled: false },
      'velmor-browser': { ...browser, command: [], enabled: false },
    };
    writeFiles(configDir, { 'zarn.jsonc': { mcp: off } });
    write();
    expect(config().mcp).toEqual({ pellum: off.pellum, 'velmor-browser': { ...browser, enabled: false } });
  });

  test('loses the old browser entry once, and only when the new browser is there', () => {
    const stored = { mcp: { 'control-chrome': OLD_BROWSER } };
    const without = globalWith(stored);
    without.write();
    // Without a new browser to take over, removing the old entry would leave the agent with none.
    expect(without.config().mcp).toHaveProperty('control-chrome');

    const { write, config, configDir } = globalWith(stored, ['browser/velmor-browser-mcp']);
    write();
    expect(Object.keys(config().mcp)).toEqual(['pellum', 'velmor-browser']);
    // An old entry that turns up again after the first removal was put there by the user, so it
    // stays, even beside the new browser.
    writeFiles(configDir, { 'zarn.jsonc': stored });
    write();
    expect(Object.keys(config().mcp)).toEqual(['control-chrome', 'pellum', 'velmor-browser']);
  });

  test('is set aside when it cannot be read', () => {
    const { write, configDir } = globalWith('{ mine');
    expect(write()).toBe('written');
    const copies = readdirSync(configDir).filter((name) => name.startsWith('zarn.jsonc.broken-'));
    expect(copies.map((name) => readText(configDir, name))).toEqual(['{ mine']);
  });
});

describe('the build', () => {
  // The third column names the provider whose key is stored. A selected router model without the
  // router's key falls back to the template's model, and so does one of the former router even
  // with its key. With the key, a model that is gone and "auto" both give the router's default.
  test.each([
    ['in the catalogue', routerModel('kimi-k3'), 'plexa-cn', 'plexa-cn/kimi-k3'],
    ['gone from it', routerModel('gone'), 'plexa-cn', 'plexa-cn/deepseek-v4-flash'],
    ["the router's own choice", routerModel('auto'), 'plexa-cn', 'plexa-cn/deepseek-v4-flash'],
    ['without its key', routerModel('kimi-k3'), 'openai', 'template/model'],
    ['of a vendor', { provider: 'openai', model: 'openai/big', displayName: '' }, 'openai', 'openai/big'],
    ['of the former router', { provider: 'plexa', model: 'plexa/big', displayName: '' }, 'plexa', 'template/model'],
  ])('takes a selected model that is %s', (_, selected, keyOf, model) => {
    // A model name that occurs nowhere else makes the fallback to the template recognisable.
    const { injector, settings, secrets } = testHost({
      app: appWith({ 'config/zarn.jsonc': { model: 'template/model' } }),
    });
    settings.saveSelectedModel(selected);
    secrets.setApiKey(keyOf, 'key');
    expect(injector.buildConfig()?.model).toBe(model);
  });

  // Without a usable setting, Verbo-2 wins over models listed before it, and kimi-1 is passed over
  // for the next one. A setting counts only if it names a model in the list. With no seeing model,
  // or with routing switched off, there is no image agent at all.
  test.each([
    [['kimi-1', 'other', 'Verbo-2'], null, 'plexa-cn/Verbo-2'],
    [['kimi-1', 'first', 'second'], null, 'plexa-cn/first'],
    [['first', 'chosen'], 'plexa-cn/chosen', 'plexa-cn/chosen'],
    [['first'], 'plexa-cn/gone', 'plexa-cn/first'],
    [['first'], 'ollama/switched-off', 'plexa-cn/first'],
    [[], null, undefined],
    [['first'], 'plexa-cn/chosen', undefined, false],
  ])(
    'among the seeing models %j, with the setting %s, gives the image agent %s',
    (seeing, setting, model, routing = true) => {
      const { injector, settings, userDataFolder } = testHost();
      const models = seeing.map((key) => [key, { id: key, name: key, modalities: { input: ['image'] } }]);
      // "blind" comes first but declares no image input, so a choice that took simply the first
      // model would be caught.
      const cache = { appVersion: '2.0.0', models: { blind: { id: 'blind' }, ...Object.fromEntries(models) } };
      writeFiles(userDataFolder, { 'plexa-models.cn.json': cache });
      settings.saveImageAgentModel(setting);
      settings.saveImageRouting(routing);
      // The round trip through JSON drops undefined values, so the check for the key below sees
      // what a file would contain.
      const { agent } = JSON.parse(JSON.stringify(injector.buildConfig()));
      expect(['image-agent' in agent, agent['image-agent']?.model]).toEqual([model !== undefined, model]);
    },
  );
});

describe('the schema', () => {
  const stored = { ...CURRENT, '.zarn/zarn.jsonc': { theme: 'dark', mcp: {} } };
  function serve(body: unknown, status = 200) {
    // Makes a new response for each call, since the body of a Response can be read only once.
    const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(body, { status }));
    onTestFinished(() => fetching.mockRestore());
    return fetching;
  }

  test('decides which keys stay, once per version, and can never take the permission away', async () => {
    // This schema knows theme but not permission. Pruning by it alone would remove the workspace's
    // rules.
    const fetching = serve({ properties: { theme: {} } });
    const { home, injector } = testHost();
    await injector.refreshSchemaCache();

    // A second host with the same home folder is the app after a restart. It must find the schema
    // on disk, which the single fetch counted below confirms.
    const restarted = workspaceWith(stored, testHost({ home }));
    await restarted.injector.refreshSchemaCache();
    restarted.inject('smart');
    expect(restarted.config()).toMatchObject({ theme: 'dark', permission: { bash: 'ask' } });
    expect(fetching).toHaveBeenCalledTimes(1);

    await testHost({ home, version: '2.1.0' }).injector.refreshSchemaCache();
    expect(fetching).toHaveBeenCalledTimes(2);
  });

  // None of these may let theme through or remove mcp. An empty list of properties would prune
  // every key if it were believed, and the body of a failed response must be ignored even though
  // it names theme.
  test.each([
    ['our own', readJson(APP_FOLDER, '../../platform/cloud/published/site/zarn.schema.json'), 200],
    ['an empty one', { properties: {} }, 200],
    ['a failure', { properties: { theme: {} } }, 404],
  ])("as %s leaves the user's servers in place", async (_, body, status) => {
    serve(body, status);
    const { injector, inject, config } = workspaceWith(stored);
    await injector.refreshSchemaCache();
    inject();
    expect([config().theme, config().mcp]).toEqual([undefined, {}]);
  });
});
