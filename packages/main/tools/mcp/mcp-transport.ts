/*
 * Turns a stored MCP entry into a transport that the client library can start: a child process for
 * a local entry, Streamable HTTP or SSE for a remote one. Both kinds first pass their texts
 * through resolveEnvRefs, which fills in `{env:NAME}` or throws. A remote entry without its own
 * Authorization header may get the stored OAuth token. Closing a local transport also ends the
 * processes that its server has started.
 */
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf } from '@velmor/shared/is-record';
import { mayReferToVariable, replaceEnvReferences } from '@velmor/shared/mcp-variables';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { escapedDescendants, listProcesses, sendSignal, taskkill } from '../../agent-server/process/process-queries.ts';
import { hostLogger } from '../../core/base/host-logger.ts';
import { isBoundedLine, isFilledLine, isProtectedUrl, isSingleLine } from './entry-values.ts';
import { hostEnvironment, withoutSecrets } from './mcp-environment.ts';
import { hasExpired, listMcpOAuthCredentials } from './mcp-oauth-store.ts';

const TASKKILL_LIMIT_MS = 3000;

/** Creates a transport that has not started yet. Throws for an invalid entry, with a message for the user. */
export async function createMcpTransport(
  name: string,
  entry: StoredMcpEntry,
  cwd: string | undefined,
  zarnEnv: Environment | undefined,
  overSse = false,
): Promise<Transport> {
  if (entry.enabled === false) throw new Error('此 MCP 已停用');
  const env = zarnEnv ?? hostEnvironment();
  if (entry.type === 'local') return localTransport(name, entry, cwd, env);
  if (entry.type !== 'remote' || typeof entry.url !== 'string') throw new Error('MCP 远程 URL 不合法');

  const url = new URL(entry.url);
  const headers = resolveEnvRefs(name, fieldsOf(entry.headers), env);
  // Header names ignore case, so an entry's `authorization` must also keep the stored token out.
  const hasOwnAuthorization = Object.keys(headers).some((header) => header.toLowerCase() === 'authorization');
  if (isProtectedUrl(url) && entry.oauth !== false && !hasOwnAuthorization) {
    const token = await storedAccessToken(name, entry.url, zarnEnv);
    if (token) headers.Authorization = `Bearer ${token}`;
  }
  // The headers belong to the transport, so its later requests carry them too, under the same ban
  // on redirects.
  const options = { requestInit: { headers }, fetch: fetchWithoutRedirects };
  return overSse ? new SSEClientTransport(url, options) : new StreamableHTTPClientTransport(url, options);
}

function localTransport(
  name: string,
  { command, environment }: StoredMcpEntry,
  cwd: string | undefined,
  env: Environment,
) {
  if (!Array.isArray(command) || command.length === 0) throw new Error('MCP 本地命令不能为空');
  const [first, ...rest]: unknown[] = command;
  const executable = typeof first === 'string' ? first.trim() : first;
  if (!isFilledLine(executable)) throw new Error('MCP command 不合法');
  // The arguments are resolved as a map from index to text. Integer keys keep ascending order, so
  // Object.values returns them in their original order. In `env` the entry's own values come last
  // and win over inherited ones.
  return new ProcessTreeTransport({
    command: executable,
    args: Object.values(resolveEnvRefs(name, rest, env)),
    env: { ...withoutSecrets(env), ...resolveEnvRefs(name, fieldsOf(environment), env) },
    cwd,
    stderr: 'ignore',
  });
}

/** A redirect would send the headers to an address that the user has never seen. */
export function fetchWithoutRedirects(address: string | URL, init?: RequestInit): Promise<Response> {
  return fetch(address, { ...init, redirect: 'error' });
}

/**
 * The library ends only its direct child process. A server that was started through `npx` or a shell would keep
 * running.
 */
export class ProcessTreeTransport extends StdioClientTransport {
  private closing: Promise<void> | undefined;

  override close(): Promise<void> {
    // A repeated call shares the first run, because by then the pid needed to find the tree is
    // gone.
    this.closing ??= this.closeTree();
    return this.closing;
  }

  private async closeTree(): Promise<void> {
    // Read before super.close(), after which the library no longer knows the process. It is empty
    // if the transport never started.
    const { pid } = this;
    const onWindows = process.platform === 'win32';
    if (pid && onWindows) taskkill(pid, TASKKILL_LIMIT_MS);
    // Listed while the server still runs: once a parent has ended, its children get another parent
    // and can no longer be traced to this pid.
    const descendants = pid && !onWindows ? escapedDescendants(listProcesses(hostLogger), pid) : [];
    await super.close();
    // Comes last, so that the server can first end its children in an orderly way.
    for (const descendant of descendants) sendSignal(descendant.pid, 'SIGKILL');
  }
}

/** @param server The name of a global entry: the host tests no others. */
function resolveEnvRefs(server: string, map: object, env: Environment): Record<string, string> {
  const resolved = Object.entries(map).map(([key, value]) => {
    if (!isBoundedLine(value)) throw new Error(`MCP ${key} 不合法`);
    const text = replaceEnvReferences(value, (name) => {
      const variable = mayReferToVariable(name, server) && env[name];
      // A forbidden variable and a missing one give the same message, which names the variable but
      // not its value.
      if (!variable || !isSingleLine(variable)) throw new Error(`MCP 环境变量缺失：${name}`);
      return variable;
    });
    // Catches what was not taken as a reference, such as `{env:1-x}`, and also a value that itself
    // contains one. Only the key can be named here.
    if (/\{env:[^}]*\}/.test(text)) throw new Error(`MCP 环境变量缺失：${key}`);
    return [key, text];
  });
  return Object.fromEntries(resolved);
}

async function storedAccessToken(name: string, url: string, env: Environment | undefined): Promise<string | undefined> {
  const credentials = await listMcpOAuthCredentials(name, url, env).catch((cause) => {
    throw new Error('无法读取 MCP 的本机授权，请重试', { cause });
  });
  const credential = credentials.find(({ active }) => active);
  // Nothing is refreshed here. Without a usable token the request goes out unsigned, and the
  // server's refusal leads to the advice to connect the account.
  if (!credential || hasExpired(credential)) return undefined;
  // A line break would make the header invalid.
  return isSingleLine(credential.access) && credential.access.trim() ? credential.access : undefined;
}
