import { fieldsOf } from './is-record.ts';

/** The one MCP server that has a guided set-up. */
export const FEISHU_CLI_NAME = 'feishu-lark-cli';
/** The only kind of hub package that can be installed. */
export const INSTALLABLE_MCP_PROFILE = 'zarn-v1';

const CREDENTIAL_HEADER = /^authorization$|api[-_]?key|token|secret/i;

export function isFeishuCliEntry(name: string, entry: unknown): boolean {
  return name === FEISHU_CLI_NAME && fieldsOf(entry).type === 'local';
}

/** Whether the entry is authorised in the browser. An entry with its own key is not. */
export function isOauthCapableMcp(entry: unknown): boolean {
  const { type, oauth, headers } = fieldsOf(entry);
  const sendsKey = Object.keys(fieldsOf(headers)).some((name) => CREDENTIAL_HEADER.test(name));
  return type === 'remote' && oauth !== false && !sendsKey;
}
