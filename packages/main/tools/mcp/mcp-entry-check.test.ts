/*
 * Feeds whole entries through the check and compares the verdicts, with no host or disk involved.
 * Each refused entry is tried twice: the returned fault must carry the expected sentence, and the
 * thrown message must contain the sentence that the page catalogue gives for the same reason. A
 * change of wording therefore has to be made in both places.
 */
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { expect, it } from 'vitest';
import { refusals } from '../../../../pages/shell/catalogues/zh/refusals.ts';
import { assertValidMcpConfig, validateMcpConfig } from './mcp-entry-check.ts';

/**
 * The spread comes last, so a row can replace a default, or blank it with undefined to act as a
 * missing field.
 */
const local = (more: object) => ({ type: 'local', command: ['node'], ...more });
const remote = (more: object) => ({ type: 'remote', url: 'https://example.com/mcp', ...more });

// These rows mark the edges of what passes: an empty argument after the executable, plain http for
// a loopback address, blanks around a URL, a fraction as timeout, and odd values in fields that
// the type does not use.
it.each([
  local({ command: ['node', ''], environment: { KEY: 'plain' } }),
  remote({ url: 'http://localhost:3000/sse' }),
  remote({ url: ' http://[::1]/mcp?page=1 ' }),
  remote({ headers: { Authorization: 'Bearer {env:TOKEN}', Accept: 'x' } }),
  remote({ enabled: false, timeout: 0.5, oauth: { scope: 'read' }, cwd: 7 }),
  local({ headers: null, oauth: 'ignored', enabled: undefined }),
])('accepts %j', (entry) => {
  expect(validateMcpConfig('a.b_c-1', entry)).toEqual({ valid: true });
});

// The order of the checks matters here: the row with a line break in a header has no type either,
// yet the header is what gets reported.
it.each<[unknown, string]>([
  [[], 'MCP 配置必须是 JSON 对象'],
  [{ headers: { A: 'x\r\nB: y' } }, 'MCP headers 必须是有效的字符串键值对象'],
  [local({ environment: { A: 1 } }), 'MCP environment 必须是有效的字符串键值对象'],
  [{}, '缺少必需字段 "type"'],
  [{ type: 'stdio' }, '无效的 type "stdio"'],
  [local({ command: undefined }), 'Local 类型需要 "command" 字段'],
  [local({ command: 'node x' }), '"command" 必须是数组格式'],
  [local({ command: [] }), '"command" 数组不能为空'],
  [local({ command: [' ', 'x'] }), 'MCP command 必须包含有效的可执行文件和字符串参数'],
  [local({ url: 'https://example.com' }), 'Local 类型不应该有 "url" 字段'],
  [remote({ url: undefined }), 'Remote 类型需要 "url" 字段'],
  [remote({ url: 7 }), '"url" 必须是字符串'],
  [remote({ url: ' ' }), '"url" 不能为空'],
  [remote({ url: 'file:///etc/passwd' }), '"url" 必须以 http:// 或 https:// 开头'],
  [remote({ url: 'https://' }), 'MCP URL 格式不正确'],
  [remote({ url: 'https://me:pw@example.com' }), 'MCP URL 不能包含账号、密码或片段'],
  [remote({ url: 'http://localhost.example.com' }), '远程 MCP 必须使用 HTTPS'],
  [remote({ url: 'https://example.com?Access_Token=1' }), 'MCP URL 查询参数不能包含凭证'],
  [remote({ headers: { 'X-Api_Key': 'abc' } }), 'MCP 请求头 X-Api_Key 不能写入明文凭证'],
  [remote({ command: ['node'] }), 'Remote 类型不应该有 "command" 字段'],
  [local({ timeout: '60000' }), 'MCP "timeout" 的值无效'],
  [local({ timeout: 0 }), 'MCP "timeout" 的值无效'],
  [local({ enabled: 'yes' }), 'MCP "enabled" 的值无效'],
  [local({ environment: null }), 'MCP "environment" 的值无效'],
  [remote({ headers: '' }), 'MCP "headers" 的值无效'],
  [remote({ oauth: 'no' }), 'MCP "oauth" 的值无效'],
])('refuses %j, for a reason whose sentence is the same in the pages', (entry, error) => {
  const check = validateMcpConfig('name', entry);
  expect(check).toMatchObject({ valid: false, error });
  // The check above has already failed for a valid result, so the empty string only satisfies the
  // type of `check`.
  expect(() => assertValidMcpConfig('name', entry)).toThrow(check.valid ? '' : sentenceOf(check.reason));
});

it.each(['', '-x', 'a b', 'a/b', 'x\n', 'x'.repeat(129)])('refuses the name %j', (name) => {
  expect(validateMcpConfig(name, local({}))).toMatchObject({ error: 'MCP 名称不合法' });
});

/** As a Chinese page shows it. */
function sentenceOf({ key, values }: RefusalReason): string {
  // Puts each value into its placeholder: with type "stdio", {{type}} in the catalogue's sentence
  // becomes stdio.
  return Object.entries(values ?? {}).reduce(
    (text, [name, value]) => text.replace(`{{${name}}}`, value),
    refusals[key] as string,
  );
}
