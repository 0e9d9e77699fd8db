import { fieldsOf, isRecord } from './is-record.ts';

/** The one MCP server that has a guided set-up. */
export const FEISHU_CLI_NAME = 'feishu-lark-cli';
/** Parts of this program, which do their work in it and on this computer. */
const PROGRAM_MCP_NAMES = ['velmor-browser', 'velmor-board', 'velmor-artifacts'] as const;
/** The app's own servers. It writes their global entries anew at every start, and keeps only `enabled: false`. */
const APP_MCP_NAMES = [...PROGRAM_MCP_NAMES, 'brantle-forge', 'pellum'] as const;
/** The office apps, whose entries the app writes into the global configuration or a workspace's. */
const OFFICE_MCP_NAMES = ['fennor', 'gravik', 'hollet', 'pimsey'] as const;
/** The only kind of hub package that can be installed. */
export const INSTALLABLE_MCP_PROFILE = 'zarn-v1';

const CREDENTIAL_HEADER = /^authorization$|api[-_]?key|token|secret/i;

/**
 * What the optional fields of an entry may contain. With any other value, the agent server refuses the whole file, and
 * so every prompt of the workspaces that use it.
 */
export const mcpFieldRules = {
  enabled: (value: unknown): value is boolean => typeof value === 'boolean',
  timeout: (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0,
  environment: isTextMap,
  headers: isTextMap,
  oauth: (value: unknown): value is boolean | object => typeof value === 'boolean' || isRecord(value),
};

type McpField = keyof typeof mcpFieldRules;

const LOCAL_FIELDS: McpField[] = ['enabled', 'timeout', 'environment'];
const REMOTE_FIELDS: McpField[] = [...LOCAL_FIELDS, 'headers', 'oauth'];

export type AppMcpName = (typeof APP_MCP_NAMES)[number];
export type OfficeMcpName = (typeof OFFICE_MCP_NAMES)[number];

/** Whether the name belongs to the app, so that no other entry may have it. */
export function isAppMcpName(name: string): boolean {
  return APP_MCP_NAMES.some((own) => own === name);
}

/** Whether the server is a part of this program, so that what it says about its tools is true. */
export function isMcpOfProgram(name: string): boolean {
  return PROGRAM_MCP_NAMES.some((own) => own === name);
}

/**
 * Whether the app makes the global entry of this name, and not the user. Such a server works in the workspace, except the
 * Feishu CLI. One of the user's starts in the home folder: `npx`, `python -m` and relative paths would otherwise run what a cloned folder
 * brings.
 */
export function isGlobalMcpOfApp(name: string): boolean {
  return isAppMcpName(name) || name === FEISHU_CLI_NAME || OFFICE_MCP_NAMES.some((office) => office === name);
}

export function isFeishuCliEntry(name: string, entry: unknown): boolean {
  return name === FEISHU_CLI_NAME && fieldsOf(entry).type === 'local';
}

/** Whether the entry is authorised in the browser. An entry with its own key is not. */
export function isOauthCapableMcp(entry: unknown): boolean {
  const { type, oauth, headers } = fieldsOf(entry);
  const sendsKey = Object.keys(fieldsOf(headers)).some((name) => CREDENTIAL_HEADER.test(name));
  return type === 'remote' && oauth !== false && !sendsKey;
}

/** The first optional field of the entry that the agent server refuses. */
export function invalidMcpField(entry: Record<string, unknown>): McpField | undefined {
  const checked = entry.type === 'remote' ? REMOTE_FIELDS : LOCAL_FIELDS;
  return checked.find((field) => entry[field] !== undefined && !mcpFieldRules[field](entry[field]));
}

function isTextMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every((text) => typeof text === 'string');
}
