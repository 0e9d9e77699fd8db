import { afterEach, expect, test } from 'vitest';
import { failureText } from './failure-text.ts';
import { i18n } from './translation.ts';

afterEach(() => i18n.changeLanguage('zh'));

test.each([
  'MCP 名称不合法。建议: 使用字母、数字、下划线、点或短横线，且不要以短横线开头',
  '"url" 必须以 http:// 或 https:// 开头。建议: 例如 https://example.com/mcp 或 http://localhost:3000/sse',
  '远程 MCP 必须使用 HTTPS。建议: 本地开发服务才可以使用 http://localhost',
  'MCP 请求头 Authorization 不能写入明文凭证。建议: 例如 Bearer {env:MY_MCP_TOKEN}',
  'MCP environment 必须是有效的字符串键值对象',
])('the host’s words "%s" are translated into English alone', async (fault) => {
  const message = `配置验证失败: ${fault}`;
  expect(failureText(message)).toBe(message);
  await i18n.changeLanguage('en');
  expect(failureText(message)).toMatch(/^[ -~]+$/);
});
