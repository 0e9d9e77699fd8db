/*
 * Holds the Chinese sentence for each reason with which the host refuses something, from too many
 * open tabs to invalid MCP settings. `Sentences` derives from the shared `RefusalValues` what each
 * text must look like, and `refusals` is checked against it. A required reason added to the shared
 * type therefore does not compile until its sentence is written here.
 */
import type { RefusalValues } from '@velmor/shared/refusal-reason';

/** A sentence for every reason of the host. One with values names them. */
type Sentences = {
  /**
   * A reason whose values are `undefined` takes plain text. Otherwise the text must contain one of
   * the value names in double braces. With values `a` and `b`, a text with `{{a}}` alone passes
   * and one with neither fails, so the compiler does not notice that `{{b}}` was left out.
   */
  [Key in keyof RefusalValues]: RefusalValues[Key] extends undefined
    ? string
    : `${string}{{${keyof RefusalValues[Key] & string}}}${string}`;
};

/**
 * `as const` keeps the literal texts and `satisfies` checks them without widening them to
 * `string`. Single braces, as in `{env:MY_MCP_TOKEN}`, do not match the placeholder pattern: they
 * show the user what to type. The 8 in `tooManyTabs` is fixed text.
 */
export const refusals = {
  tooManyTabs:
    '每个项目最多同时打开 8 个网页，其他会话中的也计算在内。请先关闭一个不用的网页，或等 Agent 用完它打开的网页。',
  localFileMissing: '本地文件不存在: {{path}}',
  localFileIsNoFile: '本地路径不是文件: {{path}}',
  sharingStopNotStored: '共享已关闭，但这项更改无法保存。请清理磁盘空间，否则重启 Velmor 后会再次共享',
  projectPrograms:
    '需要您先允许该项目使用以下程序或服务。它们来自 .velmor/digital-employee.json，括号中是为其设置的变量或请求头，其中 {env:名称} 处会填入您的同名环境变量：\n{{programs}}',
  unpushedCommits:
    '需要您先确认：任务将从本地分支 {{branch}} 开始，其中 {{total}} 个尚未推送的提交会在交付代码时随任务分支一起推送到 origin。如果不能公开，请取消，先将这些提交从 {{branch}} 移到其他分支：\n{{commits}}',
  mcpName: '配置验证失败: MCP 名称不合法。建议: 使用字母、数字、下划线、点或短横线，且不要以短横线开头',
  mcpNameReserved: '名称 {{name}} 由应用自带的 MCP 使用，请换一个名称',
  mcpNotAnObject: '配置验证失败: MCP 配置必须是 JSON 对象',
  mcpTexts: '配置验证失败: MCP {{field}} 必须是有效的字符串键值对象',
  mcpTypeMissing:
    '配置验证失败: 缺少必需字段 "type"。建议: 添加 "type": "local" (本地进程) 或 "type": "remote" (HTTP/SSE 远程服务)',
  mcpTypeUnknown:
    '配置验证失败: 无效的 type "{{type}}"。建议: type 必须是 "local" (本地进程) 或 "remote" (HTTP/SSE 远程服务)',
  mcpCommandMissing:
    '配置验证失败: Local 类型需要 "command" 字段。建议: 例如 "command": ["node", "server.js"]，可选字段有 environment、timeout 和 enabled',
  mcpCommandNoList:
    '配置验证失败: "command" 必须是数组格式。建议: 例如 "command": ["python", "server.py", "--port", "8080"]',
  mcpCommandEmpty: '配置验证失败: "command" 数组不能为空。建议: 至少需要提供可执行文件路径',
  mcpCommandInvalid: '配置验证失败: MCP command 必须包含有效的可执行文件和字符串参数',
  mcpCommandOfRemote:
    '配置验证失败: Remote 类型不应该有 "command" 字段。建议: 如果要启动本地进程，请改为 type: "local"',
  mcpUrlMissing:
    '配置验证失败: Remote 类型需要 "url" 字段。建议: 远程服务支持 HTTP (https://example.com/mcp) 和 SSE (https://example.com/sse)，可选字段有 headers、environment 和 timeout',
  mcpUrlNoText: '配置验证失败: "url" 必须是字符串。建议: 例如 "url": "https://example.com/mcp"',
  mcpUrlEmpty: '配置验证失败: "url" 不能为空。建议: 提供有效的 HTTP 或 SSE 端点 URL',
  mcpUrlProtocol:
    '配置验证失败: "url" 必须以 http:// 或 https:// 开头。建议: 例如 https://example.com/mcp 或 http://localhost:3000/sse',
  mcpUrlInvalid: '配置验证失败: MCP URL 格式不正确。建议: 填写有效的 HTTPS MCP 地址',
  mcpUrlAccount: '配置验证失败: MCP URL 不能包含账号、密码或片段。建议: 把凭证放到 OAuth 或环境变量引用中',
  mcpUrlUnprotected: '配置验证失败: 远程 MCP 必须使用 HTTPS。建议: 本地开发服务才可以使用 http://localhost',
  mcpUrlCredential: '配置验证失败: MCP URL 查询参数不能包含凭证。建议: 把凭证改为 OAuth 或环境变量引用',
  mcpUrlOfLocal: '配置验证失败: Local 类型不应该有 "url" 字段。建议: 如果要连接远程服务，请改为 type: "remote"',
  mcpHeaderCredential: '配置验证失败: MCP 请求头 {{header}} 不能写入明文凭证。建议: 例如 Bearer {env:MY_MCP_TOKEN}',
  mcpEnabled: '配置验证失败: MCP "enabled" 的值无效。建议: 填写 true 或 false，不加引号',
  mcpTimeout: '配置验证失败: MCP "timeout" 的值无效。建议: 填写大于 0 的毫秒数，不加引号，例如 60000',
  mcpEnvironment: '配置验证失败: MCP "environment" 的值无效。建议: 例如 "environment": { "KEY": "VALUE" }',
  mcpHeaders: '配置验证失败: MCP "headers" 的值无效。建议: 例如 "headers": { "Accept": "application/json" }',
  mcpOauth: '配置验证失败: MCP "oauth" 的值无效。建议: 填写 false，或包含 OAuth 设置的对象',
  mcpBusy: '有任务正在执行或等待处理，请结束任务后再配置凭据',
  mcpInputsNotRead: '无法读取连接凭据设置，请检查配置',
  mcpInputsNotSaved: '凭据保存失败，请检查所有必填项及连接配置',
  mcpInputsNotCleared: '清除凭据失败，请重试',
  mcpInputsNotApplied: '尚未应用凭据，请确认没有运行中的任务后重试',
  mcpInputsNeedServer: '凭据已保存，请先启动工作区后再应用',
} as const satisfies Sentences;
