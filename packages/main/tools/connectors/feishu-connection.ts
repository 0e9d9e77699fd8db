/*
 * Takes one MCP entry from merely stored to working: it finds Node.js, installs the CLI if needed,
 * makes sure of a login, and has the server list its tools before the entry is switched on. The
 * steps of a run write their progress into one shared state, and one AbortController both marks
 * the run as active and cancels it. Disconnecting and removing share the reverse path, which
 * switches the entry off, logs out, forgets the credentials and tries to restart the agent server.
 */
import { existsSync } from 'node:fs';
import type { ActionResult } from '@velmor/shared/action-message';
import type { FeishuCliState, McpOAuthState, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { isFeishuCliEntry } from '@velmor/shared/mcp-entry';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { textsOf } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { mcpResult, ok } from '../mcp/actions/mcp-results.ts';
import { assertNoActiveSessions, type RestartableServer } from '../mcp/active-sessions.ts';
import { readGlobalMcpEntry, replaceGlobalMcpEntry } from '../mcp/agent-config-file.ts';
import type { FeishuCliCredentials } from '../mcp/feishu-credentials.ts';
import type { McpEnvironment } from '../mcp/mcp-environment.ts';
import { FEISHU_REQUEST_LIMIT_MS, FeishuCli, findNode, isFeishuCliInstalled } from './feishu-cli.ts';

interface FeishuConnectionNeeds {
  configDir: string;
  credentials: FeishuCliCredentials;
  environment: Pick<McpEnvironment, 'buildMcpRuntimeEnv' | 'launchOf'>;
  service: RestartableServer;
  log: Logger;
}

const LISTING_LIMIT_MS = 10_000;

/**
 * The guided set-up of the Feishu CLI as an MCP server: install, application credentials, login, probe. The page asks
 * once and polls the state meanwhile. The entry stays switched off until its server has listed tools.
 */
export class FeishuConnection {
  /**
   * Kept after a run ends, so the page still finds its outcome; null before the first run and once
   * the credentials are forgotten.
   */
  private state: FeishuCliState | null = null;
  private running: AbortController | null = null;

  constructor(private readonly needs: FeishuConnectionNeeds) {}

  registerActions(actions: ActionDispatcher): void {
    actions.on('mcp:connectCli', ({ name, credentials }) => this.connect(name, credentials));
    actions.on('mcp:cliState', () => ok(this.state));
    actions.on('mcp:cancelCli', () => {
      this.cancel();
      return ok(null);
    });
    actions.on('mcp:disconnectCli', async ({ name }) => {
      const result = await mcpResult(this.needs.log, 'mcp:disconnectCli', () => this.disconnect(name));
      return result.data?.restartRequired ? { ...result, msg: '已解绑，请重新打开Velmor以刷新会话工具' } : result;
    });
  }

  /**
   * Only signals. The field stays set until connect has unwound, so no new run can start beside
   * one that is still ending. Without a run it does nothing.
   */
  cancel(): void {
    this.running?.abort();
  }

  /** @param code What the refused action answers. */
  assertNotConnecting(code: number): void {
    if (this.running) throw new Refusal('请先取消正在进行的连接', code);
  }

  /**
   * For a switched-on entry this starts the CLI, so the wait is limited to 10 seconds. No
   * installed CLI or no application id gives needs-auth; an error, such as the timeout, gives
   * unknown.
   */
  async feishuCliAuthState(entry: StoredMcpEntry): Promise<McpOAuthState> {
    if (entry.enabled === false) return 'needs-auth';
    try {
      const login = await this.storedLogin(async () => programOf(entry));
      return (await login?.cli.isLoggedIn(login.appId, LISTING_LIMIT_MS)) ? 'authorized' : 'needs-auth';
    } catch {
      return 'unknown';
    }
  }

  private async connect(name: string, credentials: unknown): Promise<ActionResult<FeishuCliState>> {
    if (this.running) return { code: 409, data: null, msg: '已有 CLI 连接正在进行' };
    // No await lies between the check and this line, so two calls cannot both start a run.
    this.running = new AbortController();
    const { signal } = this.running;
    this.state = { phase: 'checking', message: '正在检查运行环境…' };
    try {
      this.state = await this.runConnection(name, credentials, signal);
      return ok(this.state);
    } catch (error) {
      // The page offers to correct it.
      const appId = this.needs.credentials.feishuCredentialEnv().VELMOR_FEISHU_APP_ID;
      // The signal decides and not the error, because an abort can surface as the error of
      // whatever step was under way.
      this.state = signal.aborted
        ? { phase: 'cancelled', message: '已取消连接，可稍后继续', appId }
        : { phase: 'failed', message: messageOf(error), appId };
      return { code: signal.aborted ? 499 : -1, data: this.state, msg: this.state.message, noError: true };
    } finally {
      this.running = null;
    }
  }

  private async runConnection(name: string, credentials: unknown, signal: AbortSignal): Promise<FeishuCliState> {
    const { configDir, environment } = this.needs;
    if (!isFeishuCliEntry(name, readGlobalMcpEntry(configDir, name))) {
      throw new Error('此 MCP 尚未提供自动安装与授权流程');
    }
    // Must come before the environment is built, which carries the stored application id and
    // secret.
    if (credentials) this.needs.credentials.saveFeishuCredentials(credentials);
    const env = environment.buildMcpRuntimeEnv();
    const cli = await this.prepareCli(env, signal);
    signal.throwIfAborted();
    // Written switched off, so a run that fails or is cancelled later leaves no active entry
    // behind.
    replaceGlobalMcpEntry(configDir, name, cli.entry(false));
    // The login is of use only where the agent server's program finds it too.
    const { cwd, zarnEnv } = environment.launchOf(name, cli.entry(true));
    // The same program and CLI, but with the environment in which the entry's server will run.
    const served = new FeishuCli(configDir, cli.node, zarnEnv, signal);
    // Checked only after the install, so the page asks for the credentials with the CLI in place;
    // a later call with them skips the download.
    if (!env.VELMOR_FEISHU_APP_ID || !env.VELMOR_FEISHU_APP_SECRET) {
      return { phase: 'needs-credentials', message: 'CLI 已准备好，请填写飞书应用信息后继续授权' };
    }

    await this.ensureLogin(cli, served, env.VELMOR_FEISHU_APP_ID);
    this.state = { phase: 'verifying', message: '正在检查 MCP 是否可用…' };
    const { inspectMcpServer } = await import('../mcp/mcp-runtime-client.ts');
    const probe = { cwd, zarnEnv, timeoutMs: FEISHU_REQUEST_LIMIT_MS, signal };
    const { toolCount } = await inspectMcpServer(name, cli.entry(true), probe);
    signal.throwIfAborted();
    if (toolCount === 0) throw new Error('飞书 MCP 未返回可用工具，请检查应用权限');

    // Reached only with at least one tool listed and no cancel until then.
    replaceGlobalMcpEntry(configDir, name, cli.entry(true));
    const message = (await this.refreshAgentServer())
      ? '已连接，可以在输入框中使用飞书'
      : '飞书已连接，请重新打开Velmor以在会话中使用';
    return { phase: 'connected', message, toolCount };
  }

  private async prepareCli(env: Environment, signal: AbortSignal): Promise<FeishuCli> {
    const { configDir } = this.needs;
    // findNode goes first because the install and the stored entry both depend on the program it
    // returns.
    const cli = new FeishuCli(configDir, await findNode(configDir, env, signal), env, signal);
    if (!isFeishuCliInstalled(configDir)) {
      this.state = { phase: 'installing', message: '正在下载并安装飞书 CLI，首次安装可能需要几分钟…' };
      await cli.install();
    }
    return cli;
  }

  private async ensureLogin(cli: FeishuCli, served: FeishuCli, appId: string): Promise<void> {
    this.state = { phase: 'checking', message: '正在检查飞书登录状态…' };
    if (await served.isLoggedIn(appId)) return;
    this.state = { phase: 'authorizing', message: '请在浏览器中完成飞书授权，完成后会自动返回检查' };
    // The callback may come with each chunk of output, and then simply writes the same state
    // again.
    await cli.login((authorizationUrl) => {
      this.state = { phase: 'authorizing', message: '请在浏览器中完成飞书授权', authorizationUrl };
    });
    if (await served.isLoggedIn(appId)) return;
    // Tells the two failures apart: if cli sees a login that served does not, it exists but is out
    // of the agent's reach.
    const isHidden = await cli.isLoggedIn(appId);
    throw new Error(
      isHidden ? '飞书已登录，但 Agent 无法读取系统密钥环中的登录' : '未检测到有效的飞书登录，请重新授权',
    );
  }

  private async disconnect(name: string): Promise<{ revoked: true; restartRequired?: true }> {
    this.assertNotConnecting(409);
    // Has to succeed before forget, because the logout needs the stored id and secret. If it
    // throws, the credentials stay for another try.
    await this.signOut(name);
    return (await this.forget()) ? { revoked: true } : { revoked: true, restartRequired: true };
  }

  /** For an entry that is about to be removed. Resolves to why its login could not be ended, or to null. */
  async release(name: string): Promise<string | null> {
    // Here a failed logout becomes the returned text instead, so the credentials are still
    // forgotten.
    const failure = await this.signOut(name).then(() => null, messageOf);
    await this.forget();
    return failure;
  }

  private async signOut(name: string): Promise<void> {
    const { configDir } = this.needs;
    const entry = readGlobalMcpEntry(configDir, name);
    if (!isFeishuCliEntry(name, entry)) throw new Error('此 MCP 不是飞书 CLI 连接');
    // Comes before the logout, so the entry stays off even if that fails.
    replaceGlobalMcpEntry(configDir, name, { ...entry, enabled: false });
    // After an update of Node.js, the program that the entry names may be gone.
    const login = await this.storedLogin(async (env) =>
      existsSync(programOf(entry)) ? programOf(entry) : findNode(configDir, env),
    );
    await login?.cli.logout(login.appId);
  }

  /** Returns whether sessions have lost the application's secret too. */
  private forget(): Promise<boolean> {
    this.needs.credentials.forgetFeishuCredentials();
    this.state = null;
    return this.refreshAgentServer();
  }

  /** Nothing when the CLI is not installed or no application is stored. */
  private async storedLogin(
    nodeFor: (env: Environment) => Promise<string>,
  ): Promise<{ cli: FeishuCli; appId: string } | undefined> {
    const { configDir, environment } = this.needs;
    if (!isFeishuCliInstalled(configDir)) return undefined;
    const env = environment.buildMcpRuntimeEnv();
    const appId = env.VELMOR_FEISHU_APP_ID;
    return appId ? { cli: new FeishuCli(configDir, await nodeFor(env), env), appId } : undefined;
  }

  /** Returns whether sessions now use the stored credentials. Running sessions are never interrupted for it. */
  private async refreshAgentServer(): Promise<boolean> {
    const { service, log } = this.needs;
    if (!service.isRunning()) return true;
    try {
      // A throw here, as for an active session, leaves the server as it is; connecting and
      // disconnecting then tell the user to reopen the program.
      await assertNoActiveSessions(service);
    } catch (error) {
      log.info(`[mcp:cli] The agent server is not restarted: ${messageOf(error)}`);
      return false;
    }
    return service.restartZarnForEnvRefresh();
  }
}

function programOf({ command }: StoredMcpEntry): string {
  return textsOf(command)[0] ?? '';
}
