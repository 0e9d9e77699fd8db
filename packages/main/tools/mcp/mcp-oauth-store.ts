import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { McpOAuthState, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf } from '@velmor/shared/is-record';
import { isOauthCapableMcp } from '@velmor/shared/mcp-entry';
import { firstText } from '../../core/base/json-texts.ts';

/** One row of the agent program's credential database. */
export interface StoredMcpCredential {
  id: string;
  active: boolean;
  /** Milliseconds since the epoch; 0 for a token that does not expire. */
  expires: number;
  access: string;
  refresh: string;
  /** The server turns the sign-in away, also with a refreshed token. The agent server notes it. */
  refused: boolean;
}

/** The agent server may be writing a refreshed token. The wait blocks the host, so it is short. */
const BUSY_TIMEOUT_MS = 1000;
const QUERY = 'SELECT id, active, value FROM credential WHERE integration_id = ? ORDER BY time_updated DESC';

export function supportsMcpOAuth(entry: StoredMcpEntry): entry is StoredMcpEntry & { url: string } {
  return isOauthCapableMcp(entry) && typeof entry.url === 'string';
}

/** The agent program derives the same id, so the rule must not change. */
export function mcpIntegrationId(name: string, url: string): string {
  return `mcp_${createHash('sha1').update(`${name}\0${url}`).digest('hex').slice(0, 16)}`;
}

/** Newest first. The database belongs to the agent program and is only read. */
export async function listMcpOAuthCredentials(
  name: string,
  url: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<StoredMcpCredential[]> {
  const path = databasePath(env);
  if (!existsSync(path)) return [];
  // A compiled module that the host's start does not need.
  const { DatabaseSync } = await import('@photostructure/sqlite');
  const database = new DatabaseSync(path, { readOnly: true, timeout: BUSY_TIMEOUT_MS });
  try {
    const rows: unknown[] = database.prepare(QUERY).all(mcpIntegrationId(name, url));
    return rows.flatMap((row) => credentialOf(fieldsOf(row), url) ?? []);
  } finally {
    database.close();
  }
}

export async function mcpOAuthState(
  name: string,
  entry: StoredMcpEntry,
  env?: NodeJS.ProcessEnv,
): Promise<McpOAuthState> {
  if (entry.enabled === false || !supportsMcpOAuth(entry)) return 'none';
  const credentials = await listMcpOAuthCredentials(name, entry.url, env).catch(() => null);
  if (!credentials) return 'unknown';
  const credential = credentials.find(({ active }) => active);
  if (!credential) return entry.oauth ? 'needs-auth' : 'unknown';
  const isGood = !credential.refused && (credential.refresh !== '' || !hasExpired(credential));
  return isGood ? 'authorized' : 'expired';
}

export function hasExpired({ expires }: StoredMcpCredential): boolean {
  return expires !== 0 && expires <= Date.now();
}

function databasePath(env: NodeJS.ProcessEnv): string {
  const home = env.HOME || env.USERPROFILE || homedir();
  return env.ZARN_DB?.trim() || join(env.XDG_DATA_HOME || join(home, '.local', 'share'), 'zarn', 'zarn.db');
}

function credentialOf({ id, active, value }: Record<string, unknown>, url: string): StoredMcpCredential | undefined {
  if (typeof id !== 'string' || typeof value !== 'string') return undefined;
  const { type, metadata, expires, access, refresh, refused } = parseValue(value);
  if (type !== 'oauth' || fieldsOf(metadata).serverUrl !== url) return undefined;
  return {
    id,
    active: active === 1,
    expires: typeof expires === 'number' ? expires : 0,
    access: firstText(access),
    refresh: firstText(refresh),
    refused: refused === true,
  };
}

function parseValue(text: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    // The parser's message would quote the token.
    throw new Error('A stored MCP credential is not valid JSON');
  }
}
