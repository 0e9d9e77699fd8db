/*
 * Lets a scripted model set up an office app through the agent and then use the app's tool. The
 * package is installed in a separate system made with unshare, so the machine itself stays
 * unchanged. The steps build on each other: no release, a global setup, a moved program, a
 * workspace setup, and finally an entry that the user has disabled.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readJson } from '../../packages/main/agent-config/testing/test-host.ts';
import { until } from '../../shared/testing/until.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { ENTRY_SCRIPT } from '../testing/running-program.ts';
import { IN_EMPTY_SYSTEM, installableOfficePackage } from './testing/office-package.ts';

test('the agent gets an office app installed from its package, and uses its tool', async ({ skip }) => {
  const deb = installableOfficePackage();
  if (!deb) return skip('this machine lets the test install no package in a system of its own');
  const { cloud, home, model, agent, workspace, program } = await userWithScriptedModel({
    launcher: 'unshare',
    arguments: [...IN_EMPTY_SYSTEM, process.execPath, ENTRY_SCRIPT],
    environment: { VELMOR_CHROMIUM_FLAGS: '--no-sandbox' },
  });
  // With this mode the tool calls do not wait for a permission that nobody would give.
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });

  /** Lets the model make these calls one after another in one turn of a new session, and returns their results. */
  async function resultsOf(...calls: { call: string; input?: object }[]) {
    const before = model.calls.length;
    // Each call is a reply of its own, so the model sees one result before it makes the next call.
    model.reply(...calls.map((call) => [call]), '好了。');
    const session = await agent.openSession(workspace);
    await session.prompt('写一份文档');
    await expect.poll(() => session.texts('assistant'), { timeout: 120_000 }).toContain('好了。');
    // The first request of the turn carries only the prompt. With two calls there are three
    // requests, and the last two bring the results.
    return model.calls.slice(before + 1).flatMap(({ results }) => results);
  }
  const setUp = (scope?: string) => ({ call: 'setup_office', input: { app: 'fennor', scope } });
  // The tool may not be offered at once, so empty turns are repeated until the model's last
  // request lists it.
  await until('the tool to be offered', async () => {
    await resultsOf();
    return model.calls.at(-1)?.tools.includes('setup_office');
  });
  // The hub has no release yet, so the setup must report that instead of failing silently.
  expect(await resultsOf(setUp())).toEqual([expect.stringContaining('没有适用于此系统和架构的 Fennor 安装包')]);

  const target = { app: 'fennor', platform: 'linux', arch: process.arch, format: 'deb', version: '1.0.0' };
  await cloud.control('POST', 'office-release', { ...target, content: readFileSync(deb, 'base64') });
  // The sample app answers with its own arguments, which shows that it may read and write only in
  // the workspace.
  const confined = `mcp|--automation-read-root|${workspace.path}|--automation-write-root|${workspace.path}`;
  const ready = (scope: string) => JSON.stringify({ status: 'ready', scope, tools: ['fennor_arguments'] });
  const useTool = { call: 'fennor_arguments', input: {} };
  expect(await resultsOf(setUp(), useTool)).toEqual([ready('global'), confined]);

  // An update of the package may have moved the program, which the entry of the app then follows.
  const globalFile = join(home.userData, 'velmor-data/velmor-dev-data/config/zarn/zarn.jsonc');
  const moved = readJson(globalFile);
  const installed = moved.mcp.fennor.command.at(-1);
  moved.mcp.fennor.command = [...moved.mcp.fennor.command.slice(0, -1), '/usr/local/bin/fennor-cli'];
  // If both paths were equal, the check after the next setup would prove nothing.
  expect(installed).not.toBe('/usr/local/bin/fennor-cli');
  writeFileSync(globalFile, JSON.stringify(moved));
  expect(await resultsOf(setUp())).toEqual([ready('global')]);
  expect(readJson(globalFile).mcp.fennor.command.at(-1)).toBe(installed);

  // The last setup is global again. It is saved, but the workspace's own entry still takes
  // precedence there.
  expect(await resultsOf(setUp('workspace'), useTool, setUp())).toEqual([
    ready('workspace'),
    confined,
    expect.stringContaining('全局配置已保存，当前工作区保留原有连接'),
  ]);

  const file = join(workspace.path, '.zarn/zarn.jsonc');
  const config = readJson(file);
  config.mcp.fennor.enabled = false;
  writeFileSync(file, JSON.stringify(config));
  expect(await resultsOf(setUp('workspace'))).toEqual([expect.stringContaining('different or disabled Fennor')]);
  // The setup must not turn on again what the user has turned off.
  expect(readJson(file).mcp.fennor.enabled).toBe(false);
});
