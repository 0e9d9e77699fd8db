/*
 * Runs the market actions against a cloud started for the whole suite, so an install passes
 * through real requests, the package checks and the write to disk. Each test builds its own host
 * and publishes the package it needs before it calls the action. The refusal table starts from one
 * valid package and changes a single aspect per row, which ties each message to one check.
 */
import { existsSync } from 'node:fs';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Download, mcpVersion } from '../../../../../platform/cloud/hub/package-formats.ts';
import { publication, SAMPLE } from '../../../../../platform/cloud/testing/invalid-packages.ts';
import { RunningCloud } from '../../../../../platform/cloud/testing/running-cloud.ts';
import { OstrelClient } from '../../hub/hub-client.ts';
import { mcpTestHost } from '../testing/mcp-test-host.ts';
import { registerMcpMarketActions } from './mcp-market.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

/**
 * The hub client and the marketplace origin both point at the running cloud, and the API key is
 * fetched from it, so beforeAll must have finished first.
 */
async function hostWithMarket() {
  const host = mcpTestHost();
  const { home, configDir, log } = host;
  const { apiKey } = await cloud.control<{ apiKey: string }>('GET', 'hub-key');
  const paths = { app: home, home, userData: home, executable: process.execPath };
  const env = { VELMOR_HUB_ORIGIN: cloud.origin, SKILL_API_KEY: apiKey };
  const hub = new OstrelClient({ packaged: false, version: '1.0.0', paths }, env);
  registerMcpMarketActions(host.actions, { configDir, hub, marketplaceOrigin: cloud.origin, log });
  return host;
}

/**
 * The spread comes last, so a row can replace the valid URL or add a field. The key is the name
 * inside the package, which a row can make differ from the requested slug.
 */
const packaged = (entry: object = {}, key = SAMPLE.slug) =>
  mcpVersion(SAMPLE.version, key, { type: 'remote', url: 'https://example.com/mcp', ...entry });
const sound = packaged();
const MISMATCH = 'MCP 下载内容与版本清单不一致';

it('installs a package once, and says which dialog follows', async () => {
  const { call, globalEntries } = await hostWithMarket();
  await cloud.control('POST', 'hub', publication('mcp', sound));
  expect((await call('mcp:installMarket', SAMPLE)).data).toEqual({ oauth: true, cli: false });
  // The second call finds the entry that the first one wrote, so this line depends on the order.
  expect((await call('mcp:installMarket', SAMPLE)).msg).toBe('已存在同名 MCP，请先在已安装列表检查其配置');
  expect((await call('mcp:installMarket', { ...SAMPLE, slug: 'feishu-lark-cli' })).data).toEqual({
    oauth: false,
    cli: true,
  });
  expect(globalEntries()).toMatchObject({ sample: { type: 'remote' }, 'feishu-lark-cli': { enabled: false } });

  // This slug fails the pattern before any request is made, while "nowhere" fits it and fails only
  // at the hub.
  expect((await call('mcp:installMarket', { ...SAMPLE, slug: '../skills' })).msg).toBe('市场 MCP 标识或版本无效');
  expect((await call('mcp:installMarket', { ...SAMPLE, slug: 'nowhere' })).msg).toBe(
    '无法下载 Ostrel MCP，请检查网络或版本是否仍已发布',
  );
});

// In the first row the altered host is as long as the original, so the size still agrees and only
// the digest gives the change away. The last row passes the market's own rules and is stopped by
// the general entry check.
it.each<[string, Download, string]>([
  ['one changed byte', { ...sound, content: packaged({ url: 'https://examp1e.com/mcp' }).content }, MISMATCH],
  ['another checksum header', { ...sound, checksum: '0'.repeat(64) }, MISMATCH],
  [
    'another profile',
    { ...sound, record: { ...sound.record, profile: 'other' } },
    '此 MCP 版本与当前Velmor兼容的单文件 Zarn V1 格式不符',
  ],
  ['another name', packaged({}, 'pellum'), 'MCP 配置标识与市场条目不一致'],
  ['plain HTTP', packaged({ url: 'http://127.0.0.1/mcp' }), '远程市场 MCP 必须使用 HTTPS'],
  ['an unknown option', packaged({ cwd: '/' }), '市场 MCP 配置包含当前不支持的选项'],
  ['a client secret', packaged({ oauth: { clientSecret: 'x' } }), '市场 MCP 的 OAuth 配置不兼容'],
  ['no time at all', packaged({ timeout: 0 }), '市场 MCP 的启用状态或超时配置无效'],
  ['a token in clear', packaged({ headers: { Authorization: 'abc' } }), 'MCP 请求头 Authorization 不能写入明文凭证'],
])('refuses a package with %s and writes nothing', async (_, download, msg) => {
  const { call, configDir } = await hostWithMarket();
  await cloud.control('POST', 'hub', publication('mcp', download));
  expect(await call('mcp:installMarket', SAMPLE)).toEqual({ code: -1, data: null, msg });
  // The folder is created by the first write, so its absence proves that the refusal came earlier.
  expect(existsSync(configDir)).toBe(false);
});
