import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { FEISHU_CLI_NAME, isGlobalMcpOfApp } from '@velmor/shared/mcp-entry';
import { type Environment, inheritedEnvironment } from '../../agent-config/programs/sidecar-env.ts';
import { type EngineLayout, networkVariables } from '../../agent-server/service/server-environment.ts';
import type { FeishuCliCredentials } from './feishu-credentials.ts';
import type { McpCredentialInputs } from './mcp-credential-inputs.ts';

const STORED_CREDENTIAL = /^VELMOR_(MCP_INPUT_|FEISHU_APP_(ID|SECRET)$)/;
const ISOLATED_HOME = /^(XDG_\w+_HOME|ZARN_TEST_HOME)$/;
const APP_SECRET = /^(PLEXA_|HALDEN_\w*TOKEN$|VELMOR_(PROVIDER_KEY|BROWSER)_|BRANTLE_SSO_TOKEN$|SKILL_API_KEY$)/;

interface McpEnvironmentNeeds {
  layout: EngineLayout;
  getOrchestratorEnv(): Environment | null;
  feishuCredentials: FeishuCliCredentials;
  inputs: McpCredentialInputs;
}

/** The environments of the programs that the host itself starts for MCP. They hold secrets and are never logged. */
export class McpEnvironment {
  constructor(private readonly needs: McpEnvironmentNeeds) {}

  /** For the agent program, and for finding its credential database. */
  buildZarnCliEnv(): Environment {
    const { layout, getOrchestratorEnv } = this.needs;
    return { ...hostEnvironment(), ...getOrchestratorEnv(), ...layout.env, ZARN_CONFIG_DIR: layout.configDir };
  }

  /** For MCP servers: with the credentials that are stored now, not those of the agent server's last start. */
  buildMcpRuntimeEnv(): Environment {
    const { PATH = '' } = inheritedEnvironment();
    return { ...without(this.buildZarnCliEnv(), STORED_CREDENTIAL), PATH, ...this.storedCredentials() };
  }

  /** Where and with what the host starts a server of the global file: as the agent server does. */
  launchOf(name: string, { type }: StoredMcpEntry): { cwd: string; zarnEnv: Environment } {
    const { layout } = this.needs;
    if (name === FEISHU_CLI_NAME) return { cwd: layout.configDir, zarnEnv: this.buildServedEnv() };
    const zarnEnv = this.buildMcpRuntimeEnv();
    if (type !== 'local' || isGlobalMcpOfApp(name)) return { cwd: process.cwd(), zarnEnv };
    return { cwd: homedir(), zarnEnv: withUserHome(zarnEnv) };
  }

  /** Only what the agent server hands on, so that a test here proves something about the sessions. */
  private buildServedEnv(): Environment {
    const inherited = { ...inheritedEnvironment(), ...networkVariables(process.env), ...sessionBusVariable() };
    return { ...inherited, ...this.needs.layout.env, ...this.storedCredentials() };
  }

  /** What the user has typed for this entry alone. */
  typedFor(sourceDir: string, name: string, entry: StoredMcpEntry): Environment {
    return this.needs.inputs.valuesOf(sourceDir, name, entry);
  }

  storedCredentials(): Environment {
    return { ...this.needs.feishuCredentials.feishuCredentialEnv(), ...this.needs.inputs.mcpInputEnv() };
  }
}

/**
 * Where the system's keyring is reached. The agent server hands it to the Feishu CLI alone, which keeps its login there:
 * any other program could read all of the user's passwords with it.
 */
export function sessionBusVariable(env = process.env): Environment {
  const socket = env.XDG_RUNTIME_DIR && join(env.XDG_RUNTIME_DIR, 'bus');
  const address = env.DBUS_SESSION_BUS_ADDRESS || (socket && existsSync(socket) && `unix:path=${socket}`);
  return address ? { DBUS_SESSION_BUS_ADDRESS: address } : {};
}

/** For programs that must find the user's own settings, not those of the isolated home. */
export function withUserHome(env: Environment): Environment {
  const home = homedir();
  return { ...without(env, ISOLATED_HOME), HOME: home, PWD: home };
}

export function hostEnvironment(): Environment {
  return Object.fromEntries(
    Object.entries(process.env).filter((pair): pair is [string, string] => pair[1] !== undefined),
  );
}

/**
 * What a foreign program may inherit: neither the app's keys nor the credentials of other entries. As in the agent
 * server, it gets a secret only where its entry refers to it.
 */
export function withoutSecrets(env: Environment): Environment {
  return without(without(env, APP_SECRET), STORED_CREDENTIAL);
}

function without(env: Environment, names: RegExp): Environment {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !names.test(name)));
}
