/*
 * Reads a project's `.velmor/digital-employee.json` and turns it into a complete configuration.
 * Reading and validation are kept apart: the validators throw at the first fault, while the reader
 * catches this and records a warning beside a usable value. Callers that must not work with
 * substituted values use the strict variant, which turns the warnings into one error. A connection
 * given for all integrations is checked first and then handed to each binding that has none of its
 * own. Credentials stay as references here and are not looked up.
 */
import { join, resolve } from 'node:path';
import type {
  ContextBinding,
  FeedbackBinding,
  McpConnection,
  McpEnvironmentRefs,
  McpJobBinding,
  MergeRequestBinding,
  ProjectEmployeeConfig,
  ProjectIntegrations,
} from '@velmor/shared/digital-employee/project-config';
import { isRecord } from '@velmor/shared/is-record';
import { envReferencesIn } from '@velmor/shared/mcp-variables';
import { messageOf } from '../../core/base/error-message.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import { isMissing } from '../../core/storage/json-document.ts';
import { isProtectedUrl, isSingleLine } from '../../tools/mcp/entry-values.ts';
import { DEFAULT_ROLE_ID, DEFAULT_WORKFLOW_ID, findRole, findWorkflow } from '../skills/role-catalogue.ts';

/**
 * Measured before trimming, so spaces around a text count as well.
 */
const MAX_TEXT_LENGTH = 1024;
/**
 * Counts the program together with its arguments.
 */
const MAX_COMMAND_PARTS = 30;
/**
 * Holds for each set of references, so for the environment or the headers of one connection.
 */
const MAX_ENVIRONMENT_REFS = 20;
const MAX_CONTEXT_TOOLS = 3;
/**
 * Measured on the JSON text, where keys, quotes and brackets count too.
 */
const MAX_ARGUMENTS_LENGTH = 4000;

/**
 * The configuration is complete even when there are warnings. A source of "project" does not mean
 * that the file had no fault.
 */
export interface ProjectConfigReading {
  config: ProjectEmployeeConfig;
  configPath: string;
  /** "default": the project has no file that can be read. */
  source: 'project' | 'default';
  /** For the user. No work item may be created or run while there are any. */
  warnings: string[];
}

export function isDigitalEmployeeEnabled(projectPath?: string): boolean {
  // Warnings are ignored here. A file that cannot be parsed gives the defaults, and so counts as
  // enabled.
  return readProjectEmployeeConfig(projectPath).config.enabled;
}

/** Throws when the file has a fault, because the employee would work by other rules than the project wants. */
export function requireProjectEmployeeConfig(projectPath?: string): ProjectEmployeeConfig {
  const { config, warnings } = readProjectEmployeeConfig(projectPath);
  if (warnings.length === 0) return config;
  // Nothing goes on with the defaults here.
  const faults = warnings.map((warning) => warning.replace(/，已使用默认[^：]*/, ''));
  throw new Error(`${faults.join('；')}。请修正项目中的 .velmor/digital-employee.json 后重试`);
}

/** Never throws: each invalid setting adds a warning and is replaced by its default. */
export function readProjectEmployeeConfig(projectPath = process.cwd()): ProjectConfigReading {
  const configPath = join(resolve(projectPath), '.velmor', 'digital-employee.json');
  // Built anew for each reading, so a caller that changes its configuration does not affect
  // another.
  const defaults: ProjectEmployeeConfig = {
    version: 1,
    enabled: true,
    employeeId: DEFAULT_ROLE_ID,
    workflowId: DEFAULT_WORKFLOW_ID,
    mrProvider: 'git-cli',
  };
  // Without arguments the list of warnings is empty, which is the normal case of a project that
  // has no file.
  const withDefaults = (...warnings: string[]): ProjectConfigReading => {
    return { config: defaults, configPath, source: 'default', warnings };
  };
  let stored: unknown;
  try {
    stored = JSON.parse(readRegularText(configPath));
  } catch (error) {
    // Only a missing file is silent. One that exists but cannot be read or parsed gets a warning.
    if (isMissing(error)) return withDefaults();
    // The strict variant cuts these messages from "，已使用默认" up to a full-width colon or the end.
    // Keep that wording in new warnings, or the refusal will claim that defaults are in use.
    return withDefaults(`项目数字员工配置无法解析，已使用默认配置：${messageOf(error)}`);
  }
  if (!isRecord(stored)) return withDefaults('项目数字员工配置必须是 JSON 对象，已使用默认配置');
  // `configOf` adds to this same array while it builds the configuration.
  const warnings: string[] = [];
  return { config: configOf(stored, warnings), configPath, source: 'project', warnings };
}

function configOf(stored: Record<string, unknown>, warnings: string[]): ProjectEmployeeConfig {
  // Only the version is replaced. The other settings are still read by the rules of version 1.
  if (stored.version !== 1) warnings.push('项目数字员工配置 version 不支持，已使用默认版本字段');

  let employeeId = trimmedText(stored.employeeId) || DEFAULT_ROLE_ID;
  // A missing or blank id has already become the default without a warning. Only an id that names
  // no role gets one.
  if (!findRole(employeeId)) {
    warnings.push(`未找到数字员工 ${employeeId}，已使用默认员工 ${DEFAULT_ROLE_ID}`);
    employeeId = DEFAULT_ROLE_ID;
  }
  // Must come after the correction of `employeeId`, so that the workflow belongs to the role that
  // is really used. A workflow named in the file goes before that of the role.
  let workflowId = trimmedText(stored.workflowId) || findRole(employeeId)?.workflowId || DEFAULT_WORKFLOW_ID;
  if (!findWorkflow(workflowId)) {
    warnings.push(`未找到工作流 ${workflowId}，已使用默认工作流 ${DEFAULT_WORKFLOW_ID}`);
    workflowId = DEFAULT_WORKFLOW_ID;
  }

  const mrProvider =
    stored.mrProvider === 'unconfigured' || stored.mrProvider === 'mcp' ? stored.mrProvider : 'git-cli';
  // Compares what was written with what was chosen: 'svn' became 'git-cli' and differs, so it is
  // reported, while a setting that is absent is not.
  if (stored.mrProvider !== undefined && stored.mrProvider !== mrProvider) {
    warnings.push('mrProvider 只支持 git-cli、mcp 或 unconfigured');
  }

  let integrations: ProjectIntegrations | undefined;
  try {
    integrations = validateIntegrations(stored.integrations);
  } catch (error) {
    // One invalid entry drops all integrations, not just itself. With `mrProvider` "mcp" the next
    // check then adds a second warning, even if the merge request was valid.
    warnings.push(messageOf(error));
  }
  if (mrProvider === 'mcp' && !integrations?.mergeRequest) {
    warnings.push('mrProvider=mcp 时必须配置 integrations.mergeRequest');
  }

  const regressionCommand = trimmedText(stored.regressionCommand);
  const regressionWorkingDirectory = trimmedText(stored.regressionWorkingDirectory);
  // Optional settings that are not set are left out as keys. Only a literal `false` disables the
  // employee, so the text "false" leaves it enabled.
  return {
    version: 1,
    enabled: stored.enabled !== false,
    employeeId,
    workflowId,
    mrProvider,
    ...(integrations && { integrations }),
    ...(regressionCommand && { regressionCommand }),
    ...(regressionWorkingDirectory && { regressionWorkingDirectory }),
  };
}

/** Throws at the first invalid entry, with a message for the user. Each returned entry has its own connection. */
export function validateIntegrations(value: unknown): ProjectIntegrations | undefined {
  if (value === undefined) return undefined;
  // Gathers the keys that are not known. They are refused only at the end, so a fault inside a
  // known entry is reported first.
  const { connection, feedback, mergeRequest, regression, context, ...unknown } = objectOf(value, 'integrations');
  // Checked even if no binding needs it. Bindings that fall back to it hold the same object, so
  // changing it through one changes it for the others.
  const shared = connection === undefined ? undefined : connectionOf(connection);
  const result: ProjectIntegrations = {};
  if (feedback !== undefined) result.feedback = feedbackOf(feedback, shared);
  if (mergeRequest !== undefined) result.mergeRequest = mergeRequestOf(mergeRequest, shared);
  if (regression !== undefined) result.regression = validateMcpJobBinding(regression, shared);
  if (context !== undefined) {
    // The number is checked before the entries, and an empty list is allowed.
    if (!Array.isArray(context) || context.length > MAX_CONTEXT_TOOLS) throw new Error('只读 MCP 上下文最多 3 项');
    result.context = context.map((entry) => contextOf(entry, shared));
  }
  if (Object.keys(unknown).length > 0) throw new Error('integrations 包含未支持的配置项');
  return result;
}

/** @param shared The connection of a binding that has none of its own. */
export function validateMcpJobBinding(value: unknown, shared?: McpConnection): McpJobBinding {
  // Keys that are not named here are dropped without an error, unlike unknown keys of
  // `integrations` itself.
  const { connection, name, runTool, statusTool } = objectOf(value, 'MCP 作业');
  return {
    connection: ownOrShared(connection, shared),
    name: toolName(name, '作业 name'),
    runTool: toolName(runTool, 'runTool'),
    statusTool: toolName(statusTool, 'statusTool'),
  };
}

/**
 * Optional names are left out only when they are undefined. One that is present but invalid
 * throws.
 */
function feedbackOf(value: unknown, shared: McpConnection | undefined): FeedbackBinding {
  const { sourceId, connection, listTool, logTool } = objectOf(value, 'feedback');
  return {
    ...(sourceId !== undefined && { sourceId: toolName(sourceId, 'sourceId') }),
    connection: ownOrShared(connection, shared),
    listTool: toolName(listTool, 'listTool'),
    ...(logTool !== undefined && { logTool: toolName(logTool, 'logTool') }),
  };
}

/**
 * Finding and creating are required, while a binding without the other two tools is still valid.
 */
function mergeRequestOf(value: unknown, shared: McpConnection | undefined): MergeRequestBinding {
  const { connection, findTool, createTool, syncTool, contextTool } = objectOf(value, 'mergeRequest');
  return {
    connection: ownOrShared(connection, shared),
    findTool: toolName(findTool, 'findTool'),
    createTool: toolName(createTool, 'createTool'),
    ...(syncTool !== undefined && { syncTool: toolName(syncTool, 'syncTool') }),
    ...(contextTool !== undefined && { contextTool: toolName(contextTool, 'contextTool') }),
  };
}

function contextOf(value: unknown, shared: McpConnection | undefined): ContextBinding {
  const { connection, label, tool, arguments: given } = objectOf(value, 'context');
  // Undefined leaves the key out of the result, whereas an empty object is kept.
  const own = given === undefined ? undefined : objectOf(given, 'context.arguments');
  if (own && JSON.stringify(own).length > MAX_ARGUMENTS_LENGTH) throw new Error('context.arguments 过大');
  return {
    connection: ownOrShared(connection, shared),
    label: plainText(label, 'label'),
    tool: toolName(tool, 'tool'),
    ...(own && { arguments: own }),
  };
}

/**
 * A binding's own connection replaces the shared one as a whole, with no merging of headers or
 * environment. With neither, `connectionOf` gets undefined and its error reports the missing
 * connection. Null counts as a connection of its own, and does not fall back.
 */
function ownOrShared(connection: unknown, shared: McpConnection | undefined): McpConnection {
  return connection === undefined && shared ? shared : connectionOf(connection);
}

/**
 * Builds a new object from the fields of the given type, so a `url` in a local connection does not
 * get through.
 */
function connectionOf(value: unknown): McpConnection {
  const { type, command, environment, url, headers } = objectOf(value, 'MCP connection');
  if (type === 'local') {
    if (!Array.isArray(command) || command.length === 0 || command.length > MAX_COMMAND_PARTS) {
      throw new Error('MCP command 须为命令与参数数组');
    }
    // Each part is trimmed and must not be blank, so an empty argument cannot be passed to a
    // program.
    const parts = command.map((part) => plainText(part, 'MCP command'));
    return { type, command: parts, ...(environment !== undefined && { environment: environmentRefs(environment) }) };
  }
  if (type === 'remote') {
    return { type, url: remoteAddress(url), ...(headers !== undefined && { headers: environmentRefs(headers) }) };
  }
  throw new Error('MCP connection.type 只支持 local 或 remote');
}

function remoteAddress(value: unknown): string {
  const text = plainText(value, 'MCP URL');
  if (!URL.canParse(text)) throw new Error('MCP URL 不合法');
  const url = new URL(text);
  const isHttp = url.protocol === 'https:' || url.protocol === 'http:';
  if (!isHttp || url.username || url.password || url.search || url.hash) {
    throw new Error('MCP URL 不能包含凭据、查询或片段');
  }
  if (!isProtectedUrl(url)) throw new Error('远程 MCP 须使用 HTTPS');
  return url.href;
}

/** The file is committed with the project, so it may only refer to credentials. */
function environmentRefs(value: unknown): McpEnvironmentRefs {
  const entries = Object.entries(objectOf(value, 'MCP 环境引用'));
  if (entries.length > MAX_ENVIRONMENT_REFS) throw new Error('MCP 环境引用过多');
  const checked = entries.map(([name, reference]) => {
    // Covers both variables and headers. The hyphen is needed for header names, and a digit cannot
    // come first.
    if (!/^[A-Za-z_][\w-]*$/.test(name)) throw new Error('MCP 环境引用名称不合法');
    // The message carries the name only, because the value may be a credential written by mistake.
    const text = plainText(reference, `MCP ${name}`);
    // One reference is enough, and other text may surround it: 'Bearer {env:TOKEN}' passes,
    // 'Bearer 123' does not. The text is returned with its reference, which is replaced only when
    // a tool is called.
    if (envReferencesIn(text).length === 0) throw new Error('MCP 凭据与环境参数必须使用 {env:变量名} 引用');
    return [name, text];
  });
  return Object.fromEntries(checked);
}

function objectOf(value: unknown, label: string): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(`${label} 必须是对象`);
  return value;
}

function plainText(value: unknown, label: string): string {
  // The check comes before trimming, so 'a\n' is refused while ' create ' becomes 'create'. Other
  // types, long texts and blank ones all end as an empty string, and so share one error.
  const text = isSingleLine(value) && value.length <= MAX_TEXT_LENGTH ? value.trim() : '';
  if (!text) throw new Error(`${label} 不合法`);
  return text;
}

function toolName(value: unknown, label: string): string {
  const text = plainText(value, label);
  // Allows 1 to 128 ASCII letters, digits, underscores, dots and hyphens. A space inside, as in 'a
  // b', is refused.
  if (!/^[\w.-]{1,128}$/.test(text)) throw new Error(`${label} 工具名称不合法`);
  return text;
}
