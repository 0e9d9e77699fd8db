import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import {
  CallToolResultSchema,
  ErrorCode,
  McpError,
  PaginatedResultSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js';
import { fieldsOf } from '@velmor/shared/is-record';
import * as z from 'zod';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { type McpSettings, mcpEntrySchema } from '../configuration/configuration-schema.ts';
import type { ServerLog } from '../log/server-log.ts';
import { version } from '../package.json';
import type { ChildProcesses } from '../processes/child-processes.ts';
import { startProgram } from '../processes/start-program.ts';
import { unlessAborted } from '../waiting.ts';
import type { AccessTokens } from './access-tokens.ts';
import type { EntryVariables } from './entry-variables.ts';
import { LocalTransport } from './local-transport.ts';
import type { McpCaller, McpResult, McpTool } from './mcp-contract.ts';
import { resultOf, toolsOf } from './mcp-records.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const REMOTE_START_TIMEOUT_MS = 55_000;
/**
 * `npx` and the like download the program at its first start, which the entry's limit for a request does not cover. To
 * end `npx` meanwhile can damage its copy of the program for good.
 */
const LOCAL_START_TIMEOUT_MS = 5 * 60_000;
const MAX_TOOL_PAGES = 16;
const MAX_ERROR_CHARACTERS = 1000;

const toolPage = PaginatedResultSchema.extend({ tools: z.array(z.unknown()) });

export type ConnectionState =
  | { is: 'connecting' | 'connected' | 'closed' }
  /** "lost" was connected before. */
  | { is: 'failed' | 'needs_auth' | 'lost'; error: string; since: number };

export interface ConnectionNeeds {
  /** The folder that the server is for. */
  folder: string;
  variables: EntryVariables;
  children: ChildProcesses;
  tokens: AccessTokens;
  log: ServerLog;
}

/** The server turned a call away before it looked at it, so the call may be made again on a new connection. */
export class StaleConnection extends Error {}

/** One attempt to reach the server of one entry, and the connection if it succeeds. It is never opened twice. */
export class McpConnection {
  state: ConnectionState = { is: 'connecting' };
  tools: McpTool[] = [];
  runningCalls = 0;
  /** Resolves when the attempt has ended, in whatever way. */
  readonly settled: Promise<void>;

  private readonly ending = new AbortController();
  private line: { client: Client; transport: Transport } | undefined;
  private timeout = REQUEST_TIMEOUT_MS;
  /** The access token of the user's sign-in, when the server got one. */
  private token: string | undefined;
  private signIn: string | undefined;
  /** The server turns new calls away, but may still answer those that it has taken before. */
  private isStale = false;

  /**
   * Begins when its turn has come and the one before it has ended: two of one server in a folder would get in each
   * other's way.
   */
  constructor(
    readonly entry: McpEntry,
    private readonly needs: ConnectionNeeds,
    private readonly predecessorEnded?: Promise<void>,
    turn: Promise<void> = Promise.resolve(),
  ) {
    this.settled = this.attempt(turn);
  }

  /** @throws StaleConnection, an error with the server's own message, or the signal's reason */
  async call(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    caller?: McpCaller,
  ): Promise<McpResult> {
    const request = { method: 'tools/call', params: { name, arguments: input, _meta: { ...caller } } } as const;
    this.runningCalls += 1;
    try {
      const result = await unlessAborted(signal, (own) =>
        this.client().request(request, CallToolResultSchema, {
          signal: own,
          timeout: this.timeout,
          // The server reports progress only to a client that asks for it.
          onprogress: () => undefined,
          resetTimeoutOnProgress: true,
        }),
      );
      if (this.token) this.needs.tokens.prove(this.token);
      return resultOf(result);
    } catch (error) {
      signal.throwIfAborted();
      const status = httpStatusOf(error);
      // The token has expired, or the server has restarted: servers answer an unknown session id with 404 or 400.
      const lostSession = status === 404 || (status === 400 && this.line?.transport.sessionId !== undefined);
      if (status !== 401 && !lostSession) throw new Error(this.explain(error));
      // The next connection finds the new token.
      if (status === 401) await unlessAborted(signal, () => this.replacementOfToken());
      if (!this.isStale && !this.ending.signal.aborted) this.noteFailure('lost', error);
      this.isStale = true;
      throw new StaleConnection(this.explain(error));
    } finally {
      this.runningCalls -= 1;
      if (this.isStale && this.runningCalls === 0) void this.hangUp();
    }
  }

  /** The user has signed in anew since a sign-out has closed the connection, or the server has refused it. */
  get isSignedInAgain(): boolean {
    const { name, config } = this.entry;
    if (config.type !== 'remote' || !['closed', 'needs_auth'].includes(this.state.is)) return false;
    const signIn = this.needs.tokens.signInFor(name, String(config.url));
    return signIn !== undefined && signIn !== this.signIn;
  }

  /**
   * What a local server has printed last, when it has not answered yet or has ended: often the only hint at the cause,
   * such as a sign-in that it waits for. In between, it is only a log.
   */
  lastWords(): string {
    const transport = this.line?.transport;
    const isHint = transport instanceof LocalTransport && (this.state.is === 'connecting' || transport.hasEnded);
    return isHint ? transport.lastWords() : '';
  }

  /** For a connected server. When it does not answer, the list stays as it was. */
  async refreshTools(): Promise<void> {
    const tools = await this.listTools().catch(() => this.tools);
    if (this.state.is === 'connected') this.tools = tools;
  }

  /** For the connection that takes this one's place. */
  async makeWay(): Promise<void> {
    // It closes by itself after the last running call.
    if (!this.isStale) await this.close();
  }

  /** Resolves when a local server has ended with all its descendants. */
  async close(): Promise<void> {
    this.state = { is: 'closed' };
    await Promise.all([this.hangUp(), this.predecessorEnded]);
  }

  private async attempt(turn: Promise<void>): Promise<void> {
    let limit: NodeJS.Timeout | undefined;
    try {
      await unlessAborted(this.ending.signal, () => turn);
      const limitMs = this.entry.config.type === 'local' ? LOCAL_START_TIMEOUT_MS : REMOTE_START_TIMEOUT_MS;
      limit = setTimeout(() => this.fail('failed', new Error('The server did not answer in time')), limitMs);
      const tools = await unlessAborted(this.ending.signal, () => this.open());
      this.ending.signal.throwIfAborted();
      this.tools = tools;
      this.state = { is: 'connected' };
    } catch (error) {
      this.fail(httpStatusOf(error) === 401 ? 'needs_auth' : 'failed', error);
    } finally {
      clearTimeout(limit);
    }
  }

  private async open(): Promise<McpTool[]> {
    await this.predecessorEnded;
    const settings = settingsOf(this.entry);
    this.timeout = settings.timeout ?? REQUEST_TIMEOUT_MS;
    await (settings.type === 'local' ? this.openLocal(settings) : this.openRemote(settings));
    return this.client().getServerCapabilities()?.tools ? this.listTools() : [];
  }

  private openLocal({ command: [program, ...args], environment }: McpSettings & { type: 'local' }): Promise<void> {
    const { variables, children, folder: runFolder } = this.needs;
    const folder = variables.workingFolder(runFolder);
    const command = [program, ...args.map((text) => variables.resolve(text))] as const;
    // Set PWD like a shell: the working folder alone does not contain the name of a folder behind a link.
    const options = { cwd: folder, env: { ...variables.environment(environment), PWD: folder } };
    const withoutSecrets = (text: string) => variables.withoutSecrets(text);
    const newTransport = () => new LocalTransport(startProgram(children, command, options), withoutSecrets);
    return this.shakeHands(newTransport, LOCAL_START_TIMEOUT_MS);
  }

  private async openRemote({ url, headers: written, oauth }: McpSettings & { type: 'remote' }): Promise<void> {
    const { variables, tokens } = this.needs;
    const { name } = this.entry;
    this.signIn = tokens.signInFor(name, url);
    const headers = new Headers(variables.resolveAll(written));
    if (oauth === false || headers.has('Authorization')) return this.reach(url, headers);

    const reachWith = (token: string | undefined) => {
      this.token = token;
      if (token) headers.set('Authorization', `Bearer ${variables.handOut(token)}`);
      return this.reach(url, headers);
    };
    try {
      await reachWith(await tokens.tokenFor(name, url)).catch(async (error) => {
        const replacement = httpStatusOf(error) === 401 && (await this.replacementOfToken());
        if (!replacement) throw error;
        await reachWith(replacement);
        tokens.prove(replacement);
      });
      if (this.token) tokens.noteOutcome(name, url, this.token, false);
    } catch (error) {
      if (httpStatusOf(error) === 401) tokens.noteOutcome(name, url, this.token, true);
      throw error;
    }
  }

  private async replacementOfToken(): Promise<string | undefined> {
    const { name, config } = this.entry;
    return this.token && this.needs.tokens.replacementFor(name, String(config.url), this.token);
  }

  private async reach(url: string, headers: Headers): Promise<void> {
    const options = { requestInit: { headers }, fetch: fetchWithoutRedirect };
    try {
      await this.shakeHands(() => new StreamableHTTPClientTransport(new URL(url), options));
    } catch (error) {
      const status = httpStatusOf(error);
      if (status !== 404 && status !== 405) throw error;
      await this.shakeHands(() => new SSEClientTransport(new URL(url), options));
    }
  }

  private async shakeHands(newTransport: () => Transport, timeout = this.timeout): Promise<void> {
    this.ending.signal.throwIfAborted();
    const line = { client: new Client({ name: 'halden-server', version }), transport: newTransport() };
    this.line = line;
    await line.client.connect(line.transport, { timeout });
    line.client.setNotificationHandler(ToolListChangedNotificationSchema, () => this.refreshTools());
    line.client.onclose = () => this.fail('lost', new Error('The server has ended'));
    line.client.onerror = (error) => {
      // The older transport would reopen its stream automatically, without a new handshake.
      if (error instanceof SseError) this.fail('lost', error);
      // Only the error's class: its message may quote the server, and the log is part of the diagnostics export.
      else if (!this.ending.signal.aborted && !isLateProgress(error))
        this.needs.log.warn('mcp', `${this.entry.name}: protocol error (${error.name})`);
    };
  }

  /** Read without the library's schema, which refuses a whole server for one odd tool. */
  private async listTools(): Promise<McpTool[]> {
    const tools: unknown[] = [];
    let cursor: string | undefined;
    for (let pages = 0; pages < MAX_TOOL_PAGES; pages += 1) {
      const request = { method: 'tools/list', params: { cursor } } as const;
      const page = await this.client().request(request, toolPage, { timeout: this.timeout });
      tools.push(...page.tools);
      if (!page.nextCursor || page.nextCursor === cursor) break;
      cursor = page.nextCursor;
    }
    return toolsOf(this.entry.name, tools);
  }

  private client(): Client {
    if (!this.line) throw new Error('The server is not connected');
    return this.line.client;
  }

  private fail(kind: 'failed' | 'needs_auth' | 'lost', error: unknown): void {
    if (this.ending.signal.aborted) return;
    this.noteFailure(kind, error);
    void this.hangUp();
  }

  private noteFailure(kind: 'failed' | 'needs_auth' | 'lost', error: unknown): void {
    const is = kind === 'lost' && this.state.is === 'connecting' ? 'failed' : kind;
    this.state = { is, error: this.explain(error), since: Date.now() };
    // Without the server's message, because the log is part of the diagnostics export.
    this.needs.log.info('mcp', `${this.entry.name}: ${is}`);
  }

  private async hangUp(): Promise<void> {
    this.ending.abort();
    this.tools = [];
    await this.line?.transport.close();
  }

  private explain(error: unknown): string {
    const reasons = this.needs.variables.withoutSecrets(this.reasonsOf(error).filter(Boolean).join(': '));
    return [reasons.slice(0, MAX_ERROR_CHARACTERS), this.lastWords()].filter(Boolean).join(': ');
  }

  private reasonsOf(error: unknown): unknown[] {
    if (hasTimedOut(error)) {
      return [
        `The request timed out after ${this.timeout / 1000} seconds without progress. ` +
          'The server may still be working on it. ' +
          'The user can allow more time with "timeout", in milliseconds, in the configuration of this MCP server.',
      ];
    }
    // `fetch` says only that it failed; the reason is its cause.
    return error instanceof Error ? [error.message, error.cause instanceof Error && error.cause.message] : [];
  }
}

/** An entry with a dot in its name passes the check of the file, so it may be a bad one. */
function settingsOf({ config }: McpEntry): McpSettings {
  const { data, error } = mcpEntrySchema.safeParse(config);
  if (data) return data;
  throw new Error(error.issues.map(({ message, path }) => `${message} (${path.join('.')})`).join('; '));
}

/** By the clock on this side: a server's own error of this code has no such data. */
function hasTimedOut(error: unknown): boolean {
  return error instanceof McpError && error.code === ErrorCode.RequestTimeout && 'timeout' in fieldsOf(error.data);
}

/** Of a call that has been answered or stopped meanwhile. The library knows no other sign of it than this text. */
function isLateProgress({ message }: Error): boolean {
  return message.startsWith('Received a progress notification for an unknown token');
}

/** A redirect would send the headers to an address that the user has never seen. */
async function fetchWithoutRedirect(address: string | URL, init?: RequestInit): Promise<Response> {
  const response = await fetch(address, { ...init, redirect: 'manual' });
  const target = response.status >= 300 && response.headers.get('Location');
  if (!target) return response;
  await response.body?.cancel();
  throw new Error(
    `The server redirects to ${new URL(target, address)}. If it has moved there, enter that address instead.`,
  );
}

function httpStatusOf(error: unknown): number | undefined {
  return error instanceof StreamableHTTPError || error instanceof SseError ? error.code : undefined;
}
