import { describe, expect, it, vi } from 'vitest';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { buildMcpConfig, formOfEntry, splitLaunchCommand } from './mcp-config-form.ts';
import { applyAndConnectMcp } from './mcp-connect.ts';
import { filterMarket, quickPromptsOf } from './mcp-market.ts';

describe('the entry form', () => {
  it.each([
    ['  npx \t -y  "my server" ', ['npx', '-y', 'my server']],
    [
      String.raw`"C:\Program Files\x.exe" C:\data\ "\\host\a"`,
      [String.raw`C:\Program Files\x.exe`, 'C:\\data\\', String.raw`\\host\a`],
    ],
    [String.raw`say "a \"b\" it's" 'c\"d'`, ['say', `a "b" it's`, String.raw`c\"d`]],
    [`a""b '' --x="1 2"`, ['ab', '', '--x=1 2']],
    ['["node", " a b "]', ['node', ' a b ']],
  ])('splits %s', (text, words) => {
    expect(splitLaunchCommand(text)).toEqual(words);
  });

  it.each([
    ['', '请填写启动命令'],
    ["'' word", '请填写启动命令'],
    ['run "open', '启动命令的引号未闭合'],
    [String.raw`run "C:\data\"`, '启动命令的引号未闭合'],
    ['[node', '启动命令的 JSON 数组格式不正确'],
    ...['[]', '["a", 1]', '[" "]'].map((text) => [text, '启动命令必须是包含可执行文件的字符串数组']),
  ])('refuses the command %s', (text, message) => {
    expect(() => splitLaunchCommand(text)).toThrow(message);
  });

  it.each([
    ['{"env": {"KEY": "v"}}', '写在 "environment" 中'],
    ['{"command": "npx", "args": ["-y", "x"]}', '写在启动命令中'],
    ['{"mcpServers": {"x": {"command": "npx"}}}', '去掉外层的 "mcpServers"'],
  ])('refuses %s, which would have no effect', (extra, message) => {
    for (const type of ['local', 'remote'] as const) {
      expect(() => buildMcpConfig(type, 'npx x', 'https://a', extra)).toThrow(message);
    }
  });

  it('returns the entry that it was filled from, and a field overrides an extra key', () => {
    const entry = { type: 'local', command: ['a b', '"c"'], environment: { K: 'v' }, enabled: false };
    const { type, command, url, extra } = formOfEntry('x', entry);
    expect(buildMcpConfig(type, command, url, extra)).toEqual(entry);
    expect(buildMcpConfig('remote', 'x', ' https://a ', JSON.stringify({ ...entry, url: 'b' }))).toEqual({
      ...entry,
      type: 'remote',
      url: 'https://a',
      command: undefined,
    });
    expect(formOfEntry('x', { type: 'local', command: 'uvx notes' }).command).toBe('uvx notes');
    expect(() => buildMcpConfig('local', 'x', '', '[]')).toThrow('高级配置必须是 JSON 对象');
  });
});

describe('applying and connecting', () => {
  const REMOTE = { type: 'remote', url: 'https://example.com' };
  const KEYED = { ...REMOTE, headers: { 'X-Api_Key': '{env:K}' } };

  /** With `after`, the connection fails and leaves the entry in that state. */
  function connect(before: Partial<McpServerInfo>, after?: Partial<McpServerInfo>) {
    const listing = (changes?: object) => ({
      items: [{ name: 'a', source: 'config.global', config: REMOTE, ...changes }],
    });
    const client = {
      syncEngineConfig: vi.fn(),
      listMcp: vi.fn().mockResolvedValueOnce(listing(before)).mockResolvedValue(listing(after)),
      reconnectMcp: vi.fn(() => (after ? Promise.reject(new Error('MCP 连接未完成')) : Promise.resolve(true as const))),
    };
    return applyAndConnectMcp(client, 'ws', 'a', 'config.global').catch((error) => error.message);
  }

  it.each<[Partial<McpServerInfo>, Partial<McpServerInfo> | undefined, string]>([
    [{ status: 'failed' }, undefined, 'connected'],
    [{ config: { enabled: false } }, undefined, 'disabled'],
    [{ status: 'needs_client_registration' }, undefined, 'needs-auth'],
    [{ status: 'needs_auth', config: { ...REMOTE, headers: { 'X-Authorization': 'x' } } }, undefined, 'needs-auth'],
    [{ status: 'needs_auth', config: KEYED }, undefined, '此 MCP 需要检查 API Key、Token 或服务自身的登录状态'],
    [{ source: 'config.project' }, undefined, '当前工作区存在同名独立配置，请在工作区设置中检查此连接'],
    [{ name: 'other' }, undefined, '配置已保存，但当前工作区尚未加载此 MCP，请重试连接'],
    [{ status: 'disconnected' }, { status: 'needs_auth' }, 'needs-auth'],
    [{}, { status: 'failed', statusError: 'spawn uvx ENOENT' }, 'MCP 连接未完成：spawn uvx ENOENT'],
    [{}, { status: 'connected' }, '已连接，但此 MCP 没有提供任何工具'],
    [
      {},
      { status: 'disconnected', statusCode: 'starting', statusError: 'Visit https://a.b/?c=$t(d)&e={{f}}' },
      'MCP 仍在启动：可能在下载程序（首次启动可能需要几分钟，下载会在后台继续），也可能在等待登录。请稍后再次连接。\n程序的最新输出：Visit https://a.b/?c=$t(d)&e={{f}}',
    ],
  ])('leads from %j and %j to %s', async (before, after, outcome) => {
    expect(await connect(before, after)).toBe(outcome);
  });
});

describe('the market', () => {
  it('filters by name, slug and description in any case', () => {
    const items = [
      { slug: 'a', name: 'Maps' },
      { slug: 'bitmap', name: 'b' },
      { slug: 'c', name: 'c', description: 'A MAP' },
      { slug: 'd', name: 'd' },
    ];
    expect(filterMarket(items, ' mAp ')).toEqual(items.slice(0, 3));
  });

  it('offers six distinct, trimmed prompts of a usable length', () => {
    const quickPrompts = ['a', ' a ', '', 7, 'x'.repeat(301), ...'bcdefg'];
    expect(quickPromptsOf({ quickPrompts })).toEqual([...'abcdef']);
  });
});
