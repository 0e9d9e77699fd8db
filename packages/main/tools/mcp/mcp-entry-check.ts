import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { invalidMcpField } from '@velmor/shared/mcp-entry';
import { envReferencesIn } from '@velmor/shared/mcp-variables';
import { Refusal } from '../../core/channel/action-results.ts';
import { isMcpName, isProtectedUrl, isSingleLine } from './entry-values.ts';

interface McpConfigFault {
  valid: false;
  error: string;
  suggestion?: string;
}

export type McpValidation = { valid: true } | McpConfigFault;

const SECRET_QUERY_KEY = /token|secret|key|password|auth|signature|credential/i;
const SECRET_HEADER = /authorization|api[-_]?key|token|secret/i;

const FIELD_ADVICE = {
  enabled: '填写 true 或 false，不加引号',
  timeout: '填写大于 0 的毫秒数，不加引号，例如 60000',
  environment: '例如 "environment": { "KEY": "VALUE" }',
  headers: '例如 "headers": { "Accept": "application/json" }',
  oauth: '填写 false，或包含 OAuth 设置的对象',
};

/** The one check of an MCP entry before the host writes it. The first fault decides. */
export function validateMcpConfig(name: unknown, entry: unknown): McpValidation {
  if (!isMcpName(name)) return fault('MCP 名称不合法', '使用字母、数字、下划线、点或短横线，且不要以短横线开头');
  if (!isRecord(entry)) return fault('MCP 配置必须是 JSON 对象');
  const badMap = ['headers', 'environment'].find((key) => entry[key] && !isTextMap(entry[key]));
  if (badMap) return fault(`MCP ${badMap} 必须是有效的字符串键值对象`);
  if (!entry.type) {
    return fault('缺少必需字段 "type"', '添加 "type": "local" (本地进程) 或 "type": "remote" (HTTP/SSE 远程服务)');
  }
  if (entry.type === 'local') return localFault(entry) ?? fieldFault(entry) ?? { valid: true };
  if (entry.type === 'remote') return urlFault(entry.url) ?? remoteFault(entry) ?? fieldFault(entry) ?? { valid: true };
  return fault(`无效的 type "${entry.type}"`, 'type 必须是 "local" (本地进程) 或 "remote" (HTTP/SSE 远程服务)');
}

/** Throws for an invalid entry, with a message for the user. */
export function assertValidMcpConfig(name: unknown, entry: unknown, onFault?: (error: string) => void): void {
  const check = validateMcpConfig(name, entry);
  if (check.valid) return;
  onFault?.(check.error);
  throw new Refusal(`配置验证失败: ${check.error}${check.suggestion ? `。建议: ${check.suggestion}` : ''}`, -1);
}

function localFault({ command, url }: StoredMcpEntry): McpConfigFault | undefined {
  if (!command) {
    return fault(
      'Local 类型需要 "command" 字段',
      '例如 "command": ["node", "server.js"]，可选字段有 environment、timeout 和 enabled',
    );
  }
  if (!Array.isArray(command)) {
    return fault('"command" 必须是数组格式', '例如 "command": ["python", "server.py", "--port", "8080"]');
  }
  if (command.length === 0) return fault('"command" 数组不能为空', '至少需要提供可执行文件路径');
  if (!command.every(isSingleLine) || !command[0]?.trim()) {
    return fault('MCP command 必须包含有效的可执行文件和字符串参数');
  }
  return url ? fault('Local 类型不应该有 "url" 字段', '如果要连接远程服务，请改为 type: "remote"') : undefined;
}

function urlFault(value: unknown): McpConfigFault | undefined {
  if (!value) {
    return fault(
      'Remote 类型需要 "url" 字段',
      '远程服务支持 HTTP (https://example.com/mcp) 和 SSE (https://example.com/sse)，可选字段有 headers、environment 和 timeout',
    );
  }
  if (typeof value !== 'string') return fault('"url" 必须是字符串', '例如 "url": "https://example.com/mcp"');
  const address = value.trim();
  if (!address) return fault('"url" 不能为空', '提供有效的 HTTP 或 SSE 端点 URL');
  if (!/^https?:\/\//.test(address)) {
    return fault('"url" 必须以 http:// 或 https:// 开头', '例如 https://example.com/mcp 或 http://localhost:3000/sse');
  }
  if (!URL.canParse(address)) return fault('MCP URL 格式不正确', '填写有效的 HTTPS MCP 地址');
  const url = new URL(address);
  if (url.username || url.password || url.hash) {
    return fault('MCP URL 不能包含账号、密码或片段', '把凭证放到 OAuth 或环境变量引用中');
  }
  if (!isProtectedUrl(url)) return fault('远程 MCP 必须使用 HTTPS', '本地开发服务才可以使用 http://localhost');
  if ([...url.searchParams.keys()].some((key) => SECRET_QUERY_KEY.test(key))) {
    return fault('MCP URL 查询参数不能包含凭证', '把凭证改为 OAuth 或环境变量引用');
  }
  return undefined;
}

function remoteFault({ headers, command }: StoredMcpEntry): McpConfigFault | undefined {
  for (const [header, value] of Object.entries(fieldsOf(headers))) {
    if (SECRET_HEADER.test(header) && envReferencesIn(String(value)).length === 0) {
      return fault(`MCP 请求头 ${header} 不能写入明文凭证`, '例如 Bearer {env:MY_MCP_TOKEN}');
    }
  }
  return command ? fault('Remote 类型不应该有 "command" 字段', '如果要启动本地进程，请改为 type: "local"') : undefined;
}

function fieldFault(entry: StoredMcpEntry): McpConfigFault | undefined {
  const field = invalidMcpField(entry);
  return field && fault(`MCP "${field}" 的值无效`, FIELD_ADVICE[field]);
}

function isTextMap(value: unknown): boolean {
  return isRecord(value) && Object.entries(value).every(([key, text]) => key && [key, text].every(isSingleLine));
}

function fault(error: string, suggestion?: string): McpConfigFault {
  return { valid: false, error, ...(suggestion && { suggestion }) };
}
