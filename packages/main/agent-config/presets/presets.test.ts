/*
 * Checks how a preset gets into a workspace's .zarn folder, and how a newer app version upgrades
 * it there without losing the user's edits. The upgrade tests begin with setUp, which installs
 * version 1 and returns app(), a factory for further app versions. Each of these has its own
 * resources and mocked windows but shares one workspace list, so it meets what an earlier one
 * recorded. A test starts a check, answers the question sent to the windows, then compares files,
 * record and results. The last three tests bypass the upgrader and use the registry and the writer
 * directly.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { PresetUpgradeRequest } from '@velmor/shared/actions/halden';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { readJson, readText, testHost, testLog, writeFiles } from '../testing/test-host.ts';
import { WorkspaceState } from '../workspaces/workspace-state.ts';
import { PresetInjector } from './preset-injector.ts';
import { PresetRegistry } from './preset-registry.ts';
import { PresetUpgrader } from './preset-upgrader.ts';

/**
 * The installed layout differs from this one: skills lose their group level, so
 * skills/group/s/SKILL.md arrives as skills/s/SKILL.md, while servers.json becomes mcp.json and
 * text.md becomes preset-instructions.md. The .gitkeep and the stray file outside a skill folder
 * must not be installed.
 */
const FIRST = {
  'agents/a.md': 'a1',
  'agents/deep/b.md': 'b1',
  'agents/.gitkeep': '',
  'skills/group/s/SKILL.md': 's1',
  'skills/group/s/data/x': 'x1',
  'skills/group/stray.md': '',
  'servers.json': { mcp: { ours: { v: 1 }, dropped: {} } },
  'text.md': 'Rules \n\n',
};
const SECOND = { ...FIRST, 'agents/a.md': 'a2', 'agents/deep/b.md': 'b2', 'servers.json': { mcp: { ours: { v: 2 } } } };

/** A workspace with version 1 of a preset, and versions of the app that meet it. */
async function setUp(own: Record<string, string> = {}) {
  const log = testLog();
  const state = new WorkspaceState(join(testFolder(), 'list.json'), log);
  const { id, path } = state.createWorkspace(testFolder(), 'Lab', 'science').workspace;
  const folder = writeFiles(join(path, '.zarn'), { 'zarn.jsonc': { mcp: { mine: {}, ours: {} } }, ...own });

  function app(version: string, files: Record<string, unknown>) {
    const presets = { science: { version, mcp: 'servers.json', instructions: 'text.md' } };
    const resources = writeFiles(testFolder(), { 'presets/manifest.json': { version: 1, presets } });
    writeFiles(join(resources, 'presets', 'science'), files);
    const presetRegistry = new PresetRegistry(resources, log);
    const presetInjector = new PresetInjector(presetRegistry, log);
    const pages = { broadcastToWindows: vi.fn() };
    const reloadWorkspace = vi.fn(async () => true);
    const needs = { workspaces: () => state, presetRegistry, presetInjector, reloadWorkspace, pages, log };
    const upgrader = new PresetUpgrader(needs);
    const sent = (name: string) =>
      pages.broadcastToWindows.mock.calls.flatMap(([action, params]) => (action === name ? params : []));
    const asks = (): PresetUpgradeRequest[] => sent('haldenPresetUpgradeAsk');
    // The id comes from the newest question of this app version, which may have been answered
    // before: a repeated check that asks nothing sends an old id again.
    const answer = (choice: string) => upgrader.resolveUpgradeRequest(asks().at(-1)?.requestId ?? '', choice);
    async function check(choice: string, meanwhile = () => {}) {
      // Not awaited yet, because an open question keeps the promise pending until the answer. The
      // question must be sent by the time checkAndPrompt returns, or answer would not find its id.
      const done = upgrader.checkAndPrompt(id);
      meanwhile();
      answer(choice);
      await done;
    }
    const results = () => sent('haldenPresetUpgradeResult').map(({ status }) => status);
    return { upgrader, reloadWorkspace, asks, answer, check, results };
  }
  await app('1', FIRST).check('none');
  return { id, folder, app, record: () => state.getWorkspace(id), mcp: () => readJson(folder, 'zarn.jsonc').mcp };
}

// The unreadable manifest stands for the lost fingerprint. The same version is then installed
// again, and agents/a.md goes from "other" back to "a1", while the user's own MCP entry "mine"
// survives.
test('the first check installs the preset without a question, and again when the fingerprint is lost', async () => {
  const { folder, app, record } = await setUp();
  writeFiles(folder, { 'preset-manifest.json': '{', 'agents/a.md': 'other' });
  const same = app('1', FIRST);
  await same.check('none');

  expect(Object.keys(readJson(folder, 'preset-manifest.json').files)).toEqual([
    'agents/a.md',
    'agents/deep/b.md',
    'skills/s/SKILL.md',
    'skills/s/data/x',
    'mcp.json',
    'preset-instructions.md',
  ]);
  expect([readText(folder, 'agents/a.md'), readText(folder, 'preset-instructions.md')]).toEqual(['a1', 'Rules\n']);
  expect(readJson(folder, 'zarn.jsonc')).toEqual({
    mcp: { mine: {}, ours: { v: 1 }, dropped: {} },
    instructions: ['preset-instructions.md'],
  });
  expect(record()).toMatchObject({ presetVersion: '1', presetResourceHash: expect.stringMatching(/^[0-9a-f]{16}$/) });
  expect(same.asks()).toEqual([]);
});

test("the first installation and later upgrades keep the user's own agent of the same name", async () => {
  const { folder, app } = await setUp({ 'agents/a.md': 'my agent' });
  expect([readText(folder, 'agents/a.md'), readText(folder, 'agents/deep/b.md')]).toEqual(['my agent', 'b1']);
  const next = app('2', SECOND);
  await next.check('upgrade');
  expect(next.asks()).toMatchObject([{ preserved: ['agents/a.md'] }]);
  expect([readText(folder, 'agents/a.md'), readText(folder, 'agents/deep/b.md')]).toEqual(['my agent', 'b2']);
});

describe('an upgrade', () => {
  test('adds and updates, and keeps what the user changed, also while the question was open', async () => {
    const { folder, app, record, mcp } = await setUp();
    rmSync(join(folder, 'skills/s/data/x'));
    writeFiles(folder, { 'skills/s/SKILL.md': 'mine', 'zarn.jsonc': { mcp: { ...mcp(), added: {} } } });
    const next = app('2', SECOND);
    // This edit comes after the question has listed agents/a.md for an update and before the
    // answer, so the upgrade has to look at the file again when it writes. It stays "just now"
    // although toUpdate names it.
    await next.check('upgrade', () => writeFiles(folder, { 'agents/a.md': 'just now' }));

    const toUpdate = ['agents/a.md', 'agents/deep/b.md', 'mcp.json'];
    expect(next.asks()).toMatchObject([{ toAdd: ['skills/s/data/x'], toUpdate, preserved: ['skills/s/SKILL.md'] }]);
    const files = ['agents/a.md', 'agents/deep/b.md', 'skills/s/SKILL.md', 'skills/s/data/x'];
    expect(files.map((name) => readText(folder, name))).toEqual(['just now', 'b2', 'mine', 'x1']);
    // The entry "dropped" stays although version 2 no longer has it, while "ours" goes from 1 to
    // 2.
    expect(mcp()).toEqual({ mine: {}, added: {}, ours: { v: 2 }, dropped: {} });
    expect([next.results(), record()?.presetVersion]).toEqual([['success'], '2']);
  });

  test("keeps the preset's MCP entry that the user changed", async () => {
    const { folder, app, mcp } = await setUp();
    writeFiles(folder, { 'zarn.jsonc': { mcp: { ...mcp(), ours: { v: 'mine' } } } });
    await app('2', SECOND).check('upgrade');
    expect(mcp().ours).toEqual({ v: 'mine' });
  });

  test('is silent when no file changes and after a skip, until the next version', async () => {
    const { app, record } = await setUp();
    const apps = [app('2', FIRST), app('3', SECOND), app('4', SECOND)];
    // Version 2 has the same files, so it is recorded without a question. Versions 3 and 4 ask at
    // the first "later", ask again and get "skip", then stay silent, which gives 0, 2 and 2
    // questions. The skipped versions leave presetVersion at 2.
    for (const each of apps) for (const choice of ['later', 'skip', 'later']) await each.check(choice);
    expect(apps.map(({ asks }) => asks().length)).toEqual([0, 2, 2]);
    expect(record()).toMatchObject({ presetVersion: '2', presetLastPromptedVersion: '4' });
  });

  test('that failed halfway, and then at the reload, is finished by retries', async () => {
    const { id, folder, app } = await setUp();
    const next = app('2', SECOND);
    // A folder at this name makes the upgrade fail at b.md. Files written before that point must
    // not pass for the user's edits in the next question, so both preserved lists are expected to
    // be empty.
    mkdirSync(join(folder, 'agents/deep/b.md.tmp'));
    await next.check('upgrade');
    rmSync(join(folder, 'agents/deep/b.md.tmp'), { recursive: true });

    // Just one reload fails, so the second retry succeeds. It gets no answer because it asks
    // nothing: three attempts lead to two questions.
    next.reloadWorkspace.mockResolvedValueOnce(false);
    const retry = next.upgrader.retryUpgrade(id);
    next.answer('upgrade');
    await retry;
    await next.upgrader.retryUpgrade(id);
    expect(next.results()).toEqual(['failed', 'reload-failed', 'success']);
    expect(next.asks().map(({ preserved }) => preserved)).toEqual([[], []]);
  });

  test('counts as "later" after five minutes, and a later click gets a result', async () => {
    const { id, folder, app } = await setUp();
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const next = app('2', SECOND);
    const done = next.upgrader.checkAndPrompt(id);
    vi.advanceTimersByTime(300_000);
    await done;
    expect(next.results()).toEqual([]);
    next.answer('upgrade');
    // The result is read without waiting, so a click on an expired question must be reported at
    // once. It installs nothing, and agents/a.md stays at "a1".
    expect([next.results(), readText(folder, 'agents/a.md')]).toEqual([['failed'], 'a1']);
  });
});

// Of the four presets only design is offered: default and other are held back although their
// entries look the same as its own, and science is deprecated. A manifest that cannot be parsed
// gives an empty list instead of an error.
test.each([
  [{ presets: { design: {}, default: {}, other: {}, science: { deprecated: true } } }, ['design']],
  ['{ broken', []],
])('the manifest %j offers %j', (manifest, offered) => {
  const registry = new PresetRegistry(writeFiles(testFolder(), { 'presets/manifest.json': manifest }), testLog());
  expect(registry.listAvailablePresets().map(({ preset }) => preset)).toEqual(offered);
});

describe('the configuration writer', () => {
  test("restores a preset's instructions, and leaves its edited files alone", () => {
    const { injector } = testHost();
    const workspace = writeFiles(testFolder(), { '.zarn/velmorwork.json': { workspace: { preset: 'science' } } });
    const folder = join(workspace, '.zarn');
    injector.injectWorkspace(workspace, 'smart', 'science');
    expect(injector.needsWorkspaceReinject(workspace)).toBe(false);

    rmSync(join(folder, 'preset-instructions.md'));
    writeFiles(folder, { 'agents/research.md': 'mine' });
    // Both changes precede this check, but only the missing instructions count: after the next
    // injection the agent is still edited, and no further one is needed.
    expect(injector.needsWorkspaceReinject(workspace)).toBe(true);
    injector.injectWorkspace(workspace, 'smart', 'science');
    expect([injector.needsWorkspaceReinject(workspace), readText(folder, 'agents/research.md')]).toEqual([
      false,
      'mine',
    ]);
  });

  test('installs no preset through a link', () => {
    const [workspace, outside] = [testFolder(), testFolder()];
    mkdirSync(join(workspace, '.zarn'));
    // Both links lead out of the workspace, so a write that followed one would leave something in
    // the outside folder. The injection still returns true.
    for (const name of ['skills', 'preset-instructions.md']) symlinkSync(outside, join(workspace, '.zarn', name));
    expect(testHost().injector.injectWorkspace(workspace, 'smart', 'science')).toBe(true);
    expect(readdirSync(outside)).toEqual([]);
  });
});
