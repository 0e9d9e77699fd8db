/*
 * Checks the MCP actions from the caller's side: each test makes its own host, sends actions
 * through its call function and looks at the answers, the files on disk or the exported
 * credentials. The first group covers installing, removing and restoring entries. The second
 * covers the values behind {env:...} references, from the fields that ask for them to the
 * variables handed to the agent server. Saving values renames the references in the file, so later
 * steps there must ask for the current keys before they save again.
 */
import {
  chmodSync,
  cpSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { mcpServerOf } from '@velmor/shared/mcp-variables';
import { describe, expect, it } from 'vitest';
import { readJson, readText, writeFiles } from '../../../agent-config/testing/test-host.ts';
import { mcpTestHost } from '../testing/mcp-test-host.ts';

const LOCAL = { type: 'local', command: ['node', 'server.js'] };
/**
 * The reference to TOKEN makes this entry ask for one credential.
 */
const KEYED = { type: 'remote', url: 'https://example.com/mcp', headers: { Authorization: 'Bearer {env:TOKEN}' } };

describe('entries', () => {
  it('replaces an entry in its place and keeps the rest of the file, for the owner alone', async () => {
    const { configDir, call } = mcpTestHost();
    // The comment, the trailing commas and the null entry are on purpose: the file must be read as
    // JSONC, and an entry without content must not break the list.
    writeFiles(configDir, { 'zarn.jsonc': '{ // mine\n "model": "m", "mcp": { "a": {}, "b": null, }, }' });

    await call('mcp:installGlobal', { name: 'c', config: KEYED });
    await call('mcp:installGlobal', { name: 'a', config: LOCAL });
    // "a" was installed last but stays first, because it is replaced in its place, while the new
    // "c" goes to the end.
    expect((await call('mcp:listGlobal')).data?.map(({ name }) => name)).toEqual(['a', 'b', 'c']);
    await call('mcp:removeGlobal', { name: 'b' });

    expect(readJson(configDir, 'zarn.jsonc')).toEqual({
      model: 'm',
      mcp: { a: LOCAL, c: KEYED },
      $schema: expect.any(String),
    });
    expect(statSync(join(configDir, 'zarn.jsonc')).mode & 0o777).toBe(0o600);
    // Finding a single name also shows that writing leaves no temporary file behind.
    expect(readdirSync(configDir)).toEqual(['zarn.jsonc']);
  });

  it('does not lock colleagues out of the file of a shared project', async () => {
    const { workspacePath, call } = mcpTestHost();
    const file = join(workspacePath, '.zarn/zarn.jsonc');
    // Group members may write to this file, and the install must keep that mode instead of
    // narrowing it to 0o600 as in the global file.
    chmodSync(file, 0o664);
    await call('mcp:installWorkspace', { workspacePath, name: 'a', config: KEYED });
    expect([readJson(file).mcp, statSync(file).mode & 0o777]).toEqual([{ a: KEYED }, 0o664]);
  });

  it("switches one of the app's own servers off in place of removing it, because the app would write it again", async () => {
    const { configDir, call, globalEntries } = mcpTestHost();
    writeFiles(configDir, { 'zarn.jsonc': { mcp: { 'velmor-browser': LOCAL, mine: LOCAL } } });
    // "velmor-board" has no entry in the file, so its removal must not create one that is switched
    // off.
    for (const name of ['velmor-browser', 'velmor-board', 'mine']) await call('mcp:removeGlobal', { name });
    expect(globalEntries()).toEqual({ 'velmor-browser': { ...LOCAL, enabled: false } });
  });

  it('refuses a bad entry with its suggestion', async () => {
    // Only the command is spoiled, so the refusal cannot come from another field.
    const answer = await mcpTestHost().call('mcp:installGlobal', { name: 'a', config: { ...LOCAL, command: [] } });
    expect(answer).toMatchObject({
      code: -1,
      msg: '配置验证失败: "command" 数组不能为空。建议: 至少需要提供可执行文件路径',
      reason: { key: 'mcpCommandEmpty' },
    });
  });

  it('refuses a name of the app’s own servers in a workspace', async () => {
    const { workspacePath, call } = mcpTestHost();
    const answer = await call('mcp:installWorkspace', { workspacePath, name: 'velmor-board', config: LOCAL });
    expect(answer).toMatchObject({ code: -1, msg: expect.stringContaining('velmor-board') });
  });

  it('does not change a broken file, and quotes nothing from it', async () => {
    const { configDir, call, log } = mcpTestHost();
    // The bare word makes the JSON invalid. It stands for a secret that an error message quoting
    // the file would carry into the log.
    const broken = '{ "mcp": { "KEY": hunter2 } }';
    writeFiles(configDir, { 'zarn.jsonc': broken });
    const answers = [await call('mcp:installGlobal', { name: 'a', config: LOCAL }), await call('mcp:listGlobal')];
    expect(answers.map(({ msg }) => msg)).toEqual(Array(2).fill('现有 Zarn 配置无效，请先修复配置'));
    // Compared as text, so that even a rewrite with the same meaning would fail.
    expect(readText(configDir, 'zarn.jsonc')).toBe(broken);
    expect(log.text).not.toContain('hunter2');
  });

  it('follows no link in a workspace', async () => {
    const { home, workspacePath, call } = mcpTestHost();
    // Both files have an entry "a", so each action would find something to change if it followed
    // the link.
    const files = { 'zarn.jsonc': { mcp: { a: KEYED } }, 'zarn-pending-mcp.json': { a: LOCAL } };
    const elsewhere = writeFiles(join(home, 'elsewhere'), files);
    const agentDir = join(workspacePath, '.zarn');
    // One argument object serves all the actions, which each take the fields that they need.
    const entry = { workspacePath, name: 'a', config: LOCAL, scope: 'workspace', source: 'workspace' } as const;

    rmSync(join(agentDir, 'zarn.jsonc'));
    // First the file alone is a link inside a real folder. Further down the whole folder is a
    // link, which a check of the file alone would miss.
    symlinkSync(join(elsewhere, 'zarn.jsonc'), join(agentDir, 'zarn.jsonc'));
    const answers: { code: number }[] = [await call('mcp:installWorkspace', entry)];
    rmSync(agentDir, { recursive: true });
    symlinkSync(elsewhere, agentDir);
    for (const action of [
      'installWorkspace',
      'removeWorkspace',
      'listPending',
      'removePending',
      'restorePending',
    ] as const) {
      answers.push(await call(`mcp:${action}`, entry));
    }
    answers.push(await call('mcp:saveInputs', { ...entry, values: { TOKEN: 'x' } }));

    // One install through the linked file, five actions through the linked folder and the saving
    // of inputs make seven.
    expect(answers.map(({ code }) => code)).toEqual(Array(7).fill(-1));
    for (const [name, content] of Object.entries(files)) expect(readJson(elsewhere, name)).toEqual(content);
  });

  it('lists global pending entries first and restores one into the file that it came from', async () => {
    const { configDir, workspacePath, call } = mcpTestHost();
    // The keys with an underscore are notes beside the entry: they must come back as error and
    // removedAt and be gone from config. A missing note becomes "".
    writeFiles(configDir, { 'zarn.jsonc': {}, 'zarn-pending-mcp.json': { g: { type: 'x', _error: 'bad' } } });
    writeFiles(workspacePath, { '.zarn/zarn-pending-mcp.json': { w: { type: 'y', _removedAt: 'today' } } });
    expect((await call('mcp:listPending', { workspacePath })).data).toEqual([
      { name: 'g', config: { type: 'x' }, error: 'bad', removedAt: '', source: 'global' },
      { name: 'w', config: { type: 'y' }, error: '', removedAt: 'today', source: 'workspace' },
    ]);

    // The given config takes the place of the pending one, whose type "y" could not be used.
    await call('mcp:restorePending', { workspacePath, name: 'w', config: LOCAL });
    await call('mcp:removePending', { workspacePath, name: 'g' });
    // "w" has returned to the workspace file, while "g" was dropped without being restored, so the
    // global list stays empty.
    expect((await call('mcp:listConfigNames', { workspacePath })).data).toEqual({ workspace: ['w'], global: [] });
    expect((await call('mcp:listPending', { workspacePath })).data).toEqual([]);
  });
});

describe('credentials', () => {
  // Installs the entry "a" globally and returns short forms of the calls for its credentials. A
  // failed listing counts as no fields, and save returns only the code.
  async function hostWithEntry(config: Record<string, unknown> = KEYED) {
    const host = mcpTestHost();
    const target = { workspacePath: host.workspacePath, name: 'a' };
    await host.call('mcp:installGlobal', { name: 'a', config });
    return {
      ...host,
      target,
      fields: async () => (await host.call('mcp:listInputs', target)).data ?? [],
      save: async (values: Record<string, string>) => (await host.call('mcp:saveInputs', { ...target, values })).code,
      exported: () => host.environment.storedCredentials(),
    };
  }

  it('turns references into managed names that stay the same when values change', async () => {
    // HOME and the Feishu variable must not be asked for, and KEY, which is used twice, must be
    // asked for once.
    const environment = { A: '{env:HOME}:{env:KEY}', B: '{env:VELMOR_FEISHU_APP_ID}{env:OTHER}' };
    const { fields, save, exported, globalEntries } = await hostWithEntry({
      type: 'local',
      command: ['x', '--k={env:KEY}'],
      environment,
    });
    expect((await fields()).map(({ key }) => key)).toEqual(['KEY', 'OTHER']);
    // OTHER has no value yet, so the incomplete save is refused.
    expect(await save({ KEY: 'one' })).toBe(-1);
    expect(await save({ KEY: 'one', OTHER: 'two' })).toBe(0);

    // After the first save the keys are the managed names, while the labels still show the names
    // that the user wrote.
    const [key = '', other = ''] = (await fields()).map((field) => field.key);
    expect(await fields()).toMatchObject(['KEY', 'OTHER'].map((label) => ({ label, configured: true, managed: true })));
    expect(globalEntries().a).toMatchObject({
      command: ['x', `--k={env:${key}}`],
      environment: { A: `{env:HOME}:{env:${key}}` },
    });
    // An empty value keeps the stored one, so "one" survives, and the spaces and line break around
    // "three" are cut off.
    expect(await save({ [key]: '', [other]: ' three\r\n' })).toBe(0);
    expect(exported()).toEqual({ [key]: 'one', [other]: 'three' });
  });

  it('hands a value neither to another address, nor to an entry that is off, nor after a clear', async () => {
    const { call, target, fields, save, exported, globalEntries } = await hostWithEntry();
    await save({ TOKEN: 'secret' });
    // This copy already has the managed reference, so each variant below differs from it only in
    // the given changes.
    const saved = globalEntries().a;
    const exportedFor = async (changes: object) => {
      await call('mcp:installGlobal', { name: 'a', config: { ...saved, ...changes } });
      return Object.values(exported());
    };
    // The variable is still exported, but empty. An entry that is off exports no variable at all.
    expect(await exportedFor({ url: 'https://other.example.com/mcp' })).toEqual(['']);
    expect(await fields()).toMatchObject([{ label: 'TOKEN', configured: false }]);
    expect(await exportedFor({ enabled: false })).toEqual([]);
    // The address is the first one again and the value returns, so the earlier steps withheld it
    // without deleting it. A changed timeout does not count as another server.
    expect(await exportedFor({ timeout: 5 })).toEqual(['secret']);
    await call('mcp:clearInputs', target);
    // The entry is the one that was saved, so the empty value comes from the clear alone.
    expect([await exportedFor({}), await fields()]).toMatchObject([[''], [{ label: 'TOKEN', configured: false }]]);
  });

  it('can be entered again in a copied project, and after the stored ones were lost', async () => {
    const { home, workspacePath, call, environment, inputs } = mcpTestHost();
    const fieldsIn = async (project: string) =>
      (await call('mcp:listInputs', { workspacePath: project, name: 'a', scope: 'workspace' })).data ?? [];
    // Asks for the fields on each call, because their keys change when a first save puts managed
    // names into the file.
    const enter = async (project: string, value: string) => {
      const values = Object.fromEntries((await fieldsIn(project)).map(({ key }) => [key, value]));
      return call('mcp:saveInputs', { workspacePath: project, name: 'a', scope: 'workspace', values });
    };
    const command = ['x', '--key={env:TOKEN}'];
    writeFiles(workspacePath, { '.zarn/zarn.jsonc': { mcp: { a: { type: 'local', command } } } });
    await enter(workspacePath, 'first');
    const copy = join(home, 'copy');
    // The copied file has the managed name of the original, but the value was entered for the
    // original project.
    cpSync(workspacePath, copy, { recursive: true });
    // With this, the agent server keeps the value from a copy that names another server.
    const [variable = ''] = Object.keys(environment.storedCredentials());
    const original = readJson(workspacePath, '.zarn/zarn.jsonc').mcp.a;
    // The variable is exported together with the server that its value was entered for.
    expect(inputs.mcpInputServers()).toEqual({ [variable]: mcpServerOf(original) });

    expect(await fieldsIn(copy)).toMatchObject([{ label: 'TOKEN', configured: false }]);
    expect((await enter(copy, 'second')).code).toBe(0);
    // Both values exist side by side, so the copy received a variable of its own and did not
    // overwrite the original's. Sorting makes the order irrelevant.
    expect(Object.values(environment.storedCredentials()).sort()).toEqual(['first', 'second']);
    const saved = readJson(copy, '.zarn/zarn.jsonc');
    expect((await enter(copy, 'third')).code).toBe(0);
    // Another value must not bring another name, so the file stays as the second save left it.
    expect(readJson(copy, '.zarn/zarn.jsonc')).toEqual(saved);

    // Deletes the stored values while both projects keep their managed names. Only the value
    // entered afterwards can be exported.
    rmSync(join(home, 'work-secure-storage.json'));
    expect((await enter(copy, 'fourth')).code).toBe(0);
    expect(Object.values(environment.storedCredentials())).toEqual(['fourth']);
  });

  it('reach the agent server also when it starts before the drive of their project is plugged in', async () => {
    const { home, workspacePath, call, environment, inputs } = mcpTestHost();
    const file = join(workspacePath, '.zarn/zarn.jsonc');
    writeFiles(workspacePath, { '.zarn/zarn.jsonc': { mcp: { a: { type: 'local', command: ['x', '--k={env:K}'] } } } });
    await call('mcp:saveInputs', { workspacePath, name: 'a', scope: 'workspace', values: { K: 'typed' } });
    const exported = () => [Object.values(environment.storedCredentials()), inputs.mcpInputServers()];
    // The later states are compared with both the values and the servers they belong to.
    const before = exported();
    expect(before[0]).toEqual(['typed']);

    renameSync(workspacePath, join(home, 'drive'));
    expect(exported()).toEqual(before);
    // Some program has left a folder at the mount point.
    mkdirSync(dirname(file), { recursive: true });
    expect(exported()).toEqual(before);
    // A file that cannot be parsed does not prove that the entry is gone, so the value stays.
    writeFileSync(file, '{ broken');
    expect(exported()).toEqual(before);
    // This file is readable and has no such entry, which ends the export.
    writeFileSync(file, '{}');
    expect(exported()).toEqual([[], {}]);
  });

  it('are named after their places when nothing is stored, as on another computer', async () => {
    // The names look managed, but this host has stored nothing under them.
    const references = ['A', 'B', 'C', 'D'].map((name) => `{env:VELMOR_MCP_INPUT_${name}}`);
    const [token, user, first, second] = references;
    const headers = { Authorization: `Bearer ${token}`, 'X-User': user, 'X-Pair': `${first}:${second}` };
    const { fields, save, exported } = await hostWithEntry({ ...KEYED, headers });
    // A header with a single reference lends it its name. "X-Pair" has two, which one name could
    // not tell apart, so they keep their variable names.
    const labels = ['Authorization', 'X-User', 'VELMOR_MCP_INPUT_C', 'VELMOR_MCP_INPUT_D'];
    expect((await fields()).map(({ label }) => label)).toEqual(labels);
    // Each value contains its own label, so a mix-up between the fields would show.
    expect(await save(Object.fromEntries((await fields()).map(({ key, label }) => [key, `my ${label}`])))).toBe(0);
    expect((await fields()).map(({ label }) => label)).toEqual(labels);
    expect(Object.values(exported())).toEqual(labels.map((label) => `my ${label}`));
  });

  it('takes a new value back when the configuration cannot be written', async () => {
    const { home, configDir, fields, save, exported } = await hostWithEntry();
    await save({ TOKEN: 'old' });
    mkdirSync(join(home, 'dotfiles'));
    renameSync(join(configDir, 'zarn.jsonc'), join(home, 'dotfiles', 'zarn.jsonc'));
    // The save refuses to write through this link, which makes the configuration fail after the
    // value was entered.
    symlinkSync(join(home, 'dotfiles', 'zarn.jsonc'), join(configDir, 'zarn.jsonc'));
    // TOKEN was renamed by the first save, so the current key must be looked up.
    expect(await save({ [(await fields())[0]?.key ?? '']: 'new' })).toBe(-1);
    expect(Object.values(exported())).toEqual(['old']);
  });

  it('reports that no agent server runs to apply them', async () => {
    const { call, target } = await hostWithEntry();
    // The code differs from the usual -1, so a caller can tell this case from a failure.
    expect(await call('mcp:applyInputs', target)).toMatchObject({
      code: 409,
      msg: '凭据已保存，请先启动工作区后再应用',
    });
  });
});
