/*
 * Answers the actions that start, cancel and revoke a sign-in to a remote MCP server. A start
 * checks the entry, fills in its variables and runs the browser flow, which passes the tokens on
 * to the agent program. One AbortController per flow carries both the user's cancel and the time
 * limit, and the `running` field keeps a second flow or a revocation out meanwhile. Expected
 * failures come back as answers with a code, not as exceptions.
 */
import type { ActionResult } from '@velmor/shared/action-message';
import type { McpInputTarget, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { isRecord } from '@velmor/shared/is-record';
import { mayReferToVariable, replaceEnvReferences } from '@velmor/shared/mcp-variables';
import type { ZarnCliCommand } from '../../../agent-config/programs/zarn-cli-path.ts';
import type { Logger } from '../../../core/base/host-logger.ts';
import { trimmedText } from '../../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { mcpSourceDir, readMcpEntry } from '../agent-config-file.ts';
import { isMcpName, isSingleLine } from '../entry-values.ts';
import type { McpEnvironment } from '../mcp-environment.ts';
import { listMcpOAuthCredentials, mcpIntegrationId, supportsMcpOAuth } from '../mcp-oauth-store.ts';
import { type AgentProgram, handOverTokens, removeStoredTokens } from './mcp-token-handover.ts';
import type { MetadataRepair } from './oauth-fetch.ts';

interface AuthorizationNeeds {
  configDir: string;
  environment: Pick<McpEnvironment, 'buildZarnCliEnv' | 'buildMcpRuntimeEnv' | 'typedFor'>;
  zarnCli(): ZarnCliCommand;
  openBrowser(url: string): Promise<void>;
  metadataRepair?: MetadataRepair;
  log: Logger;
  timeLimitMs?: number;
}

const TIME_LIMIT_MS = 180_000;
/**
 * The abort reason that tells the time limit from a cancel, which aborts without a reason of its
 * own.
 */
const TIMEOUT = 'timeout';

const answer = (code: number, msg: string): ActionResult<never> => ({ code, data: null, msg });
const NO_TARGET = answer(400, '请选择工作区和 MCP 连接');
const NO_OAUTH = answer(400, '此 MCP 未配置 OAuth');
const CANCELLED = answer(499, '已取消授权');

/** Authorises remote MCP servers in the user's browser, one at a time. The agent program keeps the tokens. */
export class McpAuthorizations {
  /**
   * Both the lock and the address for a cancel. It is set in the same turn as the check for it,
   * with no await between, so two starts cannot both pass.
   */
  private running: { key: string; controller: AbortController } | null = null;

  constructor(private readonly needs: AuthorizationNeeds) {}

  registerActions(actions: ActionDispatcher): void {
    actions.on('halden:mcpAuthorize', (target) => this.authorize(trimmed(target)));
    actions.on('halden:mcpRevoke', (target) => this.revoke(trimmed(target)));
    actions.on('halden:mcpAuthorizeCancel', (target) => {
      // A cancel for another entry leaves the running flow alone and is still answered with ok.
      if (this.running?.key === keyOf(trimmed(target))) this.cancel();
      return answer(0, 'ok');
    });
  }

  cancel(): void {
    this.running?.controller.abort();
  }

  private async authorize(target: McpInputTarget): Promise<ActionResult<null>> {
    if (!isComplete(target)) return NO_TARGET;
    if (this.running) return answer(409, '已有 MCP 授权正在进行');
    const controller = new AbortController();
    const { signal } = controller;
    this.running = { key: keyOf(target), controller };
    const timer = setTimeout(() => controller.abort(TIMEOUT), this.needs.timeLimitMs ?? TIME_LIMIT_MS);
    try {
      // The await matters: without it `finally` would stop the timer and release the lock while
      // the flow still runs, and `catch` would miss its failure.
      return await this.runFlow(target, signal);
    } catch (error) {
      // Asked before the error is looked at, because an abort can surface as any error from the
      // step it interrupts. Such an end is not logged.
      if (signal.aborted) return signal.reason === TIMEOUT ? answer(408, '授权超时，请重试') : CANCELLED;
      this.needs.log.warn(`[HaldenBridge] MCP authorization failed for ${target.name}:`, error);
      return answer(500, '授权未完成，请检查 MCP 配置或在服务商页面重试');
    } finally {
      clearTimeout(timer);
      this.running = null;
    }
  }

  private async runFlow(target: McpInputTarget, signal: AbortSignal): Promise<ActionResult<null>> {
    const entry = this.entryOf(target);
    if (!entry || entry.enabled === false || !supportsMcpOAuth(entry)) return NO_OAUTH;
    const missing = new Set<string>();
    const oauth = this.withVariables(target, entry, missing);
    if (missing.size > 0) return answer(400, `此 MCP 的 OAuth 配置引用了不可用的环境变量：${[...missing].join('、')}`);
    // Loaded after the checks, so a refused start does not pay for it.
    const { runOAuthFlow } = await import('./mcp-oauth-flow.ts');
    const outcome = await runOAuthFlow({
      name: target.name,
      serverUrl: entry.url,
      oauth,
      signal,
      metadataRepair: this.needs.metadataRepair,
      openBrowser: this.needs.openBrowser,
      // Called once the tokens are there. It shares the signal, so a cancel or the time limit also
      // reaches the hand-over.
      store: (credential) => handOverTokens(this.agentProgram(target), credential, signal),
    });
    return outcome === 'authorized' ? answer(0, '授权完成') : CANCELLED;
  }

  /**
   * Resolves the references in the client's id and secret. A project's entry may refer only to what the user has typed
   * for it.
   */
  private withVariables(target: McpInputTarget, entry: StoredMcpEntry, missing: Set<string>): unknown {
    const { name, scope } = target;
    const { oauth } = entry;
    if (!isRecord(oauth)) return oauth;
    const { environment } = this.needs;
    const variables =
      scope === 'workspace'
        ? environment.typedFor(this.folderOf(target), name, entry)
        : environment.buildMcpRuntimeEnv();
    const resolve = (text: unknown) =>
      typeof text !== 'string'
        ? text
        : replaceEnvReferences(text, (variable) => {
            const value = mayReferToVariable(variable, name) ? variables[variable] : undefined;
            // Collected rather than thrown, so that one answer can name several variables. A name
            // used in both id and secret appears once, because this is a set. The empty text
            // returned for a missing value is not used, since runFlow stops when the set has
            // entries.
            if (!value || !isSingleLine(value)) missing.add(variable);
            return value ?? '';
          });
    // The other fields, such as the scope, stay as they are written.
    return { ...oauth, clientId: resolve(oauth.clientId), clientSecret: resolve(oauth.clientSecret) };
  }

  private async revoke(target: McpInputTarget): Promise<ActionResult<{ revoked: boolean }>> {
    if (!isComplete(target)) return NO_TARGET;
    if (this.running) return answer(409, '请先结束正在进行的 MCP 授权');
    const { name } = target;
    try {
      // A missing entry becomes an empty object and fails the type check below. Unlike a start, a
      // revocation is also open to a disabled entry, so its tokens can still be removed.
      const { type, url, oauth } = this.entryOf(target) ?? {};
      if (type !== 'remote' || typeof url !== 'string' || oauth === false) return NO_OAUTH;
      const program = this.agentProgram(target);
      const credentials = await listMcpOAuthCredentials(name, url, program.env);
      for (const { id } of credentials) await removeStoredTokens(program, mcpIntegrationId(name, url), id);
      // Success is judged by what is left in the store, not by the removal calls having returned.
      const left = await listMcpOAuthCredentials(name, url, program.env);
      if (left.length > 0) throw new Error('A credential is still stored');
      return { code: 0, data: { revoked: credentials.length > 0 }, msg: 'ok' };
    } catch (error) {
      this.needs.log.warn(`[HaldenBridge] MCP revocation failed for ${name}:`, error);
      return answer(500, '无法断开本机授权，请重试');
    }
  }

  private entryOf(target: McpInputTarget) {
    return readMcpEntry(this.folderOf(target), target.name);
  }

  private folderOf({ workspacePath, scope }: McpInputTarget): string {
    return mcpSourceDir(this.needs.configDir, workspacePath, scope);
  }

  private agentProgram({ workspacePath }: McpInputTarget): AgentProgram {
    // Revocation lists tokens with this same environment, so listing and removing look at the same
    // store.
    return { ...this.needs.zarnCli(), cwd: workspacePath, env: this.needs.environment.buildZarnCliEnv() };
  }
}

function trimmed({ workspacePath, name, scope }: McpInputTarget): McpInputTarget {
  return { workspacePath: trimmedText(workspacePath), name: trimmedText(name), scope };
}

function isComplete({ workspacePath, name }: McpInputTarget): boolean {
  // Expects trimmed input: a path of mere spaces would pass here.
  return workspacePath !== '' && isMcpName(name);
}

function keyOf({ workspacePath, name }: McpInputTarget): string {
  // The scope is not part of the key, so a cancel matches by workspace and name alone.
  return `${workspacePath}::${name}`;
}
