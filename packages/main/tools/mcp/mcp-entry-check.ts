/*
 * Decides whether an MCP entry is acceptable, and says why not in two forms: a reason key with
 * values for the pages, and a Chinese sentence with optional advice. The name and the text maps
 * are checked first, then the type picks the checks for a local command or a remote URL, and the
 * field values come last. Each helper returns undefined when it finds nothing, so the `??` chains
 * stop at the first fault. Nothing is changed in the entry or kept between calls.
 */
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { invalidMcpField } from '@velmor/shared/mcp-entry';
import { envReferencesIn } from '@velmor/shared/mcp-variables';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { Refusal } from '../../core/channel/action-results.ts';
import { isMcpName, isProtectedUrl, isSingleLine } from './entry-values.ts';

/**
 * `reason` and `error` must say the same thing, since the tests compare the catalogue's sentence
 * for the one with the text of the other.
 */
interface McpConfigFault {
  valid: false;
  reason: RefusalReason;
  error: string;
  suggestion?: string;
}

export type McpValidation = { valid: true } | McpConfigFault;

/**
 * Matches anywhere in a parameter name and in either case, so Access_Token is refused, and so is a
 * harmless name such as keyword.
 */
const SECRET_QUERY_KEY = /token|secret|key|password|auth|signature|credential/i;
/**
 * Narrower than the pattern for queries: X-Api_Key matches, but a bare "key" in a header name does
 * not.
 */
const SECRET_HEADER = /authorization|api[-_]?key|token|secret/i;

/**
 * Looked up with the field name that `invalidMcpField` returns, so a field added there needs a row
 * here.
 */
const FIELD_FAULTS = {
  enabled: { key: 'mcpEnabled', advice: '填写 true 或 false，不加引号' },
  timeout: { key: 'mcpTimeout', advice: '填写大于 0 的毫秒数，不加引号，例如 60000' },
  environment: { key: 'mcpEnvironment', advice: '例如 "environment": { "KEY": "VALUE" }' },
  headers: { key: 'mcpHeaders', advice: '例如 "headers": { "Accept": "application/json" }' },
  oauth: { key: 'mcpOauth', advice: '填写 false，或包含 OAuth 设置的对象' },
} as const;

/** The one check of an MCP entry before the host writes it. The first fault decides. */
export function validateMcpConfig(name: unknown, entry: unknown): McpValidation {
  if (!isMcpName(name))
    return fault({ key: 'mcpName' }, 'MCP 名称不合法', '使用字母、数字、下划线、点或短横线，且不要以短横线开头');
  if (!isRecord(entry)) return fault({ key: 'mcpNotAnObject' }, 'MCP 配置必须是 JSON 对象');
  // Empty values such as null or '' pass at this point. They are left to `fieldFault`, which knows
  // whether the field matters for the type.
  const badMap = ['headers', 'environment'].find((key) => entry[key] && !isTextMap(entry[key]));
  if (badMap) return fault({ key: 'mcpTexts', values: { field: badMap } }, `MCP ${badMap} 必须是有效的字符串键值对象`);
  if (!entry.type) {
    return fault(
      { key: 'mcpTypeMissing' },
      '缺少必需字段 "type"',
      '添加 "type": "local" (本地进程) 或 "type": "remote" (HTTP/SSE 远程服务)',
    );
  }
  // The order decides which fault the user sees: a local entry with both a bad command and a bad
  // timeout is refused for the command.
  if (entry.type === 'local') return localFault(entry) ?? fieldFault(entry) ?? { valid: true };
  if (entry.type === 'remote') return urlFault(entry.url) ?? remoteFault(entry) ?? fieldFault(entry) ?? { valid: true };
  return fault(
    { key: 'mcpTypeUnknown', values: { type: String(entry.type) } },
    `无效的 type "${entry.type}"`,
    'type 必须是 "local" (本地进程) 或 "remote" (HTTP/SSE 远程服务)',
  );
}

/** Throws for an invalid entry, with a message for the user. */
export function assertValidMcpConfig(name: unknown, entry: unknown, onFault?: (error: string) => void): void {
  const check = validateMcpConfig(name, entry);
  if (check.valid) return;
  // The callback gets the bare sentence before the throw, without the prefix and the advice that
  // the thrown message adds.
  onFault?.(check.error);
  const advice = check.suggestion ? `。建议: ${check.suggestion}` : '';
  throw new Refusal(`配置验证失败: ${check.error}${advice}`, -1, check.reason);
}

function localFault({ command, url }: StoredMcpEntry): McpConfigFault | undefined {
  if (!command) {
    return fault(
      { key: 'mcpCommandMissing' },
      'Local 类型需要 "command" 字段',
      '例如 "command": ["node", "server.js"]，可选字段有 environment、timeout 和 enabled',
    );
  }
  if (!Array.isArray(command)) {
    return fault(
      { key: 'mcpCommandNoList' },
      '"command" 必须是数组格式',
      '例如 "command": ["python", "server.py", "--port", "8080"]',
    );
  }
  if (command.length === 0)
    return fault({ key: 'mcpCommandEmpty' }, '"command" 数组不能为空', '至少需要提供可执行文件路径');
  // Arguments may be empty, as in ["node", ""], but the executable may not be blank: [" ", "x"] is
  // refused. The first test comes first because `trim` needs a string.
  if (!command.every(isSingleLine) || !command[0]?.trim()) {
    return fault({ key: 'mcpCommandInvalid' }, 'MCP command 必须包含有效的可执行文件和字符串参数');
  }
  return url
    ? fault({ key: 'mcpUrlOfLocal' }, 'Local 类型不应该有 "url" 字段', '如果要连接远程服务，请改为 type: "remote"')
    : undefined;
}

function urlFault(value: unknown): McpConfigFault | undefined {
  if (!value) {
    return fault(
      { key: 'mcpUrlMissing' },
      'Remote 类型需要 "url" 字段',
      '远程服务支持 HTTP (https://example.com/mcp) 和 SSE (https://example.com/sse)，可选字段有 headers、environment 和 timeout',
    );
  }
  if (typeof value !== 'string')
    return fault({ key: 'mcpUrlNoText' }, '"url" 必须是字符串', '例如 "url": "https://example.com/mcp"');
  // Trimmed for the checks alone. The entry keeps its blanks, so whoever uses the URL later still
  // meets them.
  const address = value.trim();
  if (!address) return fault({ key: 'mcpUrlEmpty' }, '"url" 不能为空', '提供有效的 HTTP 或 SSE 端点 URL');
  if (!/^https?:\/\//.test(address)) {
    return fault(
      { key: 'mcpUrlProtocol' },
      '"url" 必须以 http:// 或 https:// 开头',
      '例如 https://example.com/mcp 或 http://localhost:3000/sse',
    );
  }
  if (!URL.canParse(address)) return fault({ key: 'mcpUrlInvalid' }, 'MCP URL 格式不正确', '填写有效的 HTTPS MCP 地址');
  const url = new URL(address);
  if (url.username || url.password || url.hash) {
    return fault({ key: 'mcpUrlAccount' }, 'MCP URL 不能包含账号、密码或片段', '把凭证放到 OAuth 或环境变量引用中');
  }
  if (!isProtectedUrl(url))
    return fault({ key: 'mcpUrlUnprotected' }, '远程 MCP 必须使用 HTTPS', '本地开发服务才可以使用 http://localhost');
  // Looks at parameter names, not values: "?page=1" passes and "?Access_Token=1" does not.
  if ([...url.searchParams.keys()].some((key) => SECRET_QUERY_KEY.test(key))) {
    return fault({ key: 'mcpUrlCredential' }, 'MCP URL 查询参数不能包含凭证', '把凭证改为 OAuth 或环境变量引用');
  }
  return undefined;
}

function remoteFault({ headers, command }: StoredMcpEntry): McpConfigFault | undefined {
  for (const [header, value] of Object.entries(fieldsOf(headers))) {
    // One reference anywhere in the value is enough, so "Bearer {env:TOKEN}" passes and "abc" is
    // refused. Headers with other names may hold plain text.
    if (SECRET_HEADER.test(header) && envReferencesIn(String(value)).length === 0) {
      return fault(
        { key: 'mcpHeaderCredential', values: { header } },
        `MCP 请求头 ${header} 不能写入明文凭证`,
        '例如 Bearer {env:MY_MCP_TOKEN}',
      );
    }
  }
  return command
    ? fault(
        { key: 'mcpCommandOfRemote' },
        'Remote 类型不应该有 "command" 字段',
        '如果要启动本地进程，请改为 type: "local"',
      )
    : undefined;
}

function fieldFault(entry: StoredMcpEntry): McpConfigFault | undefined {
  const field = invalidMcpField(entry);
  if (!field) return undefined;
  const { key, advice } = FIELD_FAULTS[field];
  return fault({ key }, `MCP "${field}" 的值无效`, advice);
}

function isTextMap(value: unknown): boolean {
  // An empty map passes, an empty key does not. Keys and values must each be one line, so "x\r\nB:
  // y" cannot bring a second header along.
  return isRecord(value) && Object.entries(value).every(([key, text]) => key && [key, text].every(isSingleLine));
}

function fault(reason: RefusalReason, error: string, suggestion?: string): McpConfigFault {
  // Spreading a missing suggestion adds no property, so a fault without advice has no `suggestion`
  // key at all.
  return { valid: false, reason, error, ...(suggestion && { suggestion }) };
}
