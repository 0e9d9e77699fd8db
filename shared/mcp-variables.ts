import { FEISHU_CLI_NAME } from './mcp-entry.ts';

/** "{env:NAME}", the only way in which an entry refers to a secret. */
const ENV_REFERENCE = /\{env:([A-Za-z_]\w*)\}/g;
export const MCP_INPUT_PREFIX = 'VELMOR_MCP_INPUT_';
/** For the agent server: a map from each variable with a typed credential to the `mcpServerOf` that it was typed for. */
export const MCP_INPUT_SERVERS = `${MCP_INPUT_PREFIX}SERVERS`;

/** What the agent server needs itself, and the keys of the model providers. */
const FOR_NO_SERVER = /^(HALDEN_|ZARN_|PLEXA_|VELMOR_PROVIDER_KEY_)/i;

/** The secrets of the servers that the app provides or connects. */
const RESERVED = [
  { names: /^VELMOR_BROWSER_/i, owners: ['velmor-browser'], inherited: true },
  { names: /^BRANTLE_SSO_TOKEN$/i, owners: ['brantle-forge', 'pellum'], inherited: true },
  // The way to the system's keyring, where its login may lie.
  { names: /^DBUS_SESSION_BUS_ADDRESS$/i, owners: [FEISHU_CLI_NAME], inherited: true },
  // The entry hands them on under the names that its program knows.
  { names: /^VELMOR_FEISHU_APP_(ID|SECRET)$/i, owners: [FEISHU_CLI_NAME], inherited: false },
];

export function envReferencesIn(text: string): string[] {
  return [...text.matchAll(ENV_REFERENCE)].map(([, name = '']) => name);
}

export function replaceEnvReferences(text: string, replacement: (name: string) => string): string {
  return text.replace(ENV_REFERENCE, (_reference, name: string) => replacement(name));
}

/** Whether the variable holds a credential that the user has typed for one MCP entry. */
export function isMcpInput(variable: string): boolean {
  return variable.startsWith(MCP_INPUT_PREFIX);
}

/** The parts of an entry that decide which server gets its credentials. */
export function mcpServerOf({ type, url, command }: Record<string, unknown>): string {
  return JSON.stringify([type, url, command]);
}

/**
 * Whether "{env:NAME}" may be resolved for an MCP server. The agent server and the host's own connections follow the
 * same rule.
 * @param globalName The name of an entry of the global file. An entry of a workspace owns nothing, whatever its name.
 */
export function mayReferToVariable(variable: string, globalName?: string): boolean {
  const reserved = RESERVED.find(({ names }) => names.test(variable));
  return !FOR_NO_SERVER.test(variable) && (!reserved || isOneOf(reserved.owners, globalName));
}

/** Whether the server gets the secret in its environment without referring to it. */
export function inheritsVariable(variable: string, globalName?: string): boolean {
  return RESERVED.some(
    ({ names, owners, inherited }) => inherited && names.test(variable) && isOneOf(owners, globalName),
  );
}

function isOneOf(owners: string[], name: string | undefined): boolean {
  return name !== undefined && owners.includes(name);
}
