import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { FEISHU_CLI_NAME } from '@velmor/shared/mcp-entry';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';
import { withoutSecrets, withUserHome } from '../mcp/mcp-environment.ts';
import { type CliOptions, findExecutableOnPath, runCliProcess } from './cli-process.ts';

const PACKAGE = '@larksuiteoapi/lark-mcp';
const VERSION = '0.5.1';
const MIN_NODE_VERSION = 20;
const INSTALL_LIMIT_MS = 240_000;
const LOGIN_LIMIT_MS = 90_000;
export const FEISHU_REQUEST_LIMIT_MS = 30_000;
/**
 * This file is in the install folder until npm has finished, because the CLI may be unpacked long before its
 * dependencies.
 */
const UNFINISHED_MARK = '.installing';
const ACCOUNT_HOSTS = 'accounts.feishu.cn,accounts.larksuite.com';

/** The published Feishu CLI in its folder below the agent's configuration, run by the user's own Node.js. */
export class FeishuCli {
  constructor(
    private readonly configDir: string,
    readonly node: string,
    /** The result of `buildMcpRuntimeEnv`. */
    private readonly env: Environment,
    private readonly signal?: AbortSignal,
  ) {}

  /** The entry that starts the CLI as an MCP server. */
  entry(enabled: boolean): StoredMcpEntry {
    const script = feishuCliScript(this.configDir);
    return {
      type: 'local',
      command: [this.node, script, 'mcp', '--oauth', '--token-mode', 'user_access_token', '-l', 'zh'],
      environment: { APP_ID: '{env:VELMOR_FEISHU_APP_ID}', APP_SECRET: '{env:VELMOR_FEISHU_APP_SECRET}' },
      enabled,
      timeout: FEISHU_REQUEST_LIMIT_MS,
    };
  }

  async install(): Promise<void> {
    const folder = feishuCliDir(this.configDir);
    const mark = join(folder, UNFINISHED_MARK);
    // npm would take a half-unpacked package for a whole one.
    if (existsSync(mark)) await rm(join(folder, 'node_modules'), { recursive: true, force: true });
    replaceFile(mark, '');
    // Makes npm install here. "--prefix" would also change where it looks for the settings of the whole machine.
    mkdirSync(join(folder, 'node_modules'), { recursive: true });
    const flags = ['--no-audit', '--no-fund', '--no-package-lock', '--save-exact'];
    const [program, ...args] = npmCommand(this.node, this.env);
    await runCliProcess(program, [...args, 'install', ...flags, `${PACKAGE}@${VERSION}`], {
      cwd: folder,
      signal: this.signal,
      timeoutMs: INSTALL_LIMIT_MS,
      // Its settings are there, such as the registry of the user's company.
      env: withUserHome(withoutSecrets(this.env)),
    });
    rmSync(mark);
    if (!isFeishuCliInstalled(this.configDir)) throw new Error('CLI 安装不完整，请重试');
  }

  async isLoggedIn(appId: string, timeoutMs?: number): Promise<boolean> {
    return whoamiShowsLogin(await this.runScript(['whoami'], { timeoutMs }), appId);
  }

  /** Resolves when the user has logged in through the browser. */
  async login(onAuthorizationUrl: (url: string) => void): Promise<void> {
    const onOutput = (output: string) => {
      const url = findAuthorizationUrl(output);
      if (url) onAuthorizationUrl(url);
    };
    await this.runScript(['login'], { timeoutMs: LOGIN_LIMIT_MS, onOutput });
  }

  async logout(appId: string): Promise<void> {
    await this.runScript(['logout', '-a', appId]);
  }

  /** The secret goes through the environment, never the command line. */
  private runScript(args: string[], options?: Partial<CliOptions>): Promise<string> {
    const { VELMOR_FEISHU_APP_ID: APP_ID = '', VELMOR_FEISHU_APP_SECRET: APP_SECRET = '' } = this.env;
    const env = { ...withoutSecrets(this.env), APP_ID, APP_SECRET };
    return this.runNode([feishuCliScript(this.configDir), ...args], { ...options, env });
  }

  private runNode(args: string[], options?: Partial<CliOptions>): Promise<string> {
    const { configDir: cwd, signal } = this;
    return runCliProcess(this.node, args, { cwd, signal, env: withoutSecrets(this.env), ...options });
  }
}

export function isFeishuCliInstalled(configDir: string): boolean {
  if (existsSync(join(feishuCliDir(configDir), UNFINISHED_MARK))) return false;
  const { name, version } = readFieldsOrNone(join(packageFolder(configDir), 'package.json'));
  return name === PACKAGE && version === VERSION && existsSync(feishuCliScript(configDir));
}

/**
 * The program file of the user's Node.js. On the search path may be a version manager in its place, which finds its
 * settings only in the user's own home folder, and so not for the agent.
 */
export async function findNode(cwd: string, env: Environment, signal?: AbortSignal): Promise<string> {
  const found = findExecutableOnPath(process.platform === 'win32' ? 'node.exe' : 'node', env);
  const options = { cwd, signal, env: withUserHome(withoutSecrets(env)) };
  const output = await runCliProcess(found, ['-p', 'process.version + " " + process.execPath'], options);
  const [, major = 0, program = ''] = /^v(\d+)\.\S+ (.+)$/m.exec(output) ?? [];
  if (Number(major) < MIN_NODE_VERSION) throw new Error('需要 Node.js 20 或以上版本，请升级后重试');
  return program;
}

/** Windows cannot start npm's shim without a shell, so there npm is a script for Node.js. */
function npmCommand(node: string, env: Environment): [string, ...string[]] {
  if (process.platform !== 'win32') return [findExecutableOnPath('npm', env)];
  const script = join(dirname(node), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  if (!existsSync(script)) throw new Error('未找到 npm，请重新安装 Node.js 后重试');
  return [node, script];
}

/** "whoami" prints one block for each application that it knows. */
export function whoamiShowsLogin(output: string, appId: string): boolean {
  const [, ...blocks] = stripVTControlCharacters(output).split('📱 App ID:');
  return blocks.some((block) => block.trim().split(/\s/, 1)[0] === appId && /AccessToken Expired:\s*false/.test(block));
}

/** The page gets this address as a link, so only the CLI's own login page and Feishu's account hosts count. */
export function findAuthorizationUrl(output: string, env = process.env): string | undefined {
  const accountHosts = (env.VELMOR_FEISHU_ACCOUNT_HOSTS || ACCOUNT_HOSTS).split(',');
  const addresses = stripVTControlCharacters(output).match(/https?:\/\/[^\s<>"']+/g) ?? [];
  return addresses.find((address) => {
    if (!URL.canParse(address)) return false;
    const { origin, hostname, pathname, username, password } = new URL(address);
    const isLoginPage = origin === 'http://localhost:3000' && pathname === '/authorize';
    return (
      !username && !password && (isLoginPage || (accountHosts.includes(hostname) && pathname.includes('/authen/')))
    );
  });
}

function feishuCliDir(configDir: string): string {
  return join(configDir, 'mcp-cli', FEISHU_CLI_NAME);
}

function feishuCliScript(configDir: string): string {
  return join(packageFolder(configDir), 'dist', 'cli.js');
}

function packageFolder(configDir: string): string {
  return join(feishuCliDir(configDir), 'node_modules', PACKAGE);
}
