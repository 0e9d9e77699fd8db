/*
 * Answers the actions on MCP server entries: listing, installing and removing them in the global
 * configuration or a workspace's folder, and connecting to a global server to inspect it or call a
 * tool. The handlers pass their work to mcpResult as a function, so what it throws ends up there.
 * The configuration is read again for each action, and nothing is remembered here in between. The
 * Feishu connector's entry takes a path of its own: its sign-in state comes from the connector, it
 * is installed switched off, and it is released before it is removed.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { McpOAuthState, McpServerListing, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { FEISHU_CLI_NAME, isAppMcpName, isFeishuCliEntry } from '@velmor/shared/mcp-entry';
import { CONFIG_NAME } from '../../../agent-config/files/config-file.ts';
import type { Logger } from '../../../core/base/host-logger.ts';
import type { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import {
  listMcpEntryNames,
  readGlobalMcpEntry,
  readMcpEntry,
  readMcpSection,
  removeMcpEntry,
  upsertMcpEntry,
  workspaceAgentDir,
  writeAgentConfigAtomic,
} from '../agent-config-file.ts';
import { assertValidMcpConfig } from '../mcp-entry-check.ts';
import type { McpEnvironment } from '../mcp-environment.ts';
import { mcpOAuthState } from '../mcp-oauth-store.ts';
import { mcpResult, refusal } from './mcp-results.ts';

interface McpActionNeeds {
  configDir: string;
  environment: McpEnvironment;
  /** The Feishu connector, which owns its entry while it connects. */
  cli: {
    /**
     * Called before an install or a removal touches the connector's entry, so that neither
     * interferes with a running connection.
     */
    assertNotConnecting(code: number): void;
    feishuCliAuthState(entry: StoredMcpEntry): Promise<McpOAuthState>;
    /**
     * The text, if there is one, reaches the caller of the removal as loginLeft.
     */
    release(name: string): Promise<string | null>;
  };
  log: Logger;
}

/**
 * Counted on the arguments as JSON text, so quotes, braces and keys count too.
 */
const MAX_ARGUMENT_CHARACTERS = 32_000;

/** Lists, adds, removes and probes the entries of the global and the workspaces' configuration. */
export function registerMcpActions(actions: ActionDispatcher, needs: McpActionNeeds): void {
  registerGlobalEntries(actions, needs);
  registerWorkspaceEntries(actions, needs);
  registerProbes(actions, needs);
}

function registerGlobalEntries(actions: ActionDispatcher, { configDir, environment, cli, log }: McpActionNeeds): void {
  function listGlobal(): Promise<McpServerListing[]> {
    const { exists, mcp } = readMcpSection(configDir);
    log.info(`[mcp:listGlobal] configDir=${configDir}, exists=${exists}`);
    const env = environment.buildZarnCliEnv();
    // The sign-in states are looked up side by side, and Promise.all keeps the order of the file.
    // One lookup that rejects fails the whole list.
    const listings = Object.entries(mcp).map(async ([name, entry]): Promise<McpServerListing> => {
      // An entry may be null in the file. It is still listed, so that the user can see and remove
      // it.
      const config = fieldsOf(entry);
      const isCli = isFeishuCliEntry(name, config);
      const authorization = await (isCli ? cli.feishuCliAuthState(config) : mcpOAuthState(name, config, env));
      return { name, config, source: 'global', cli: isCli, authorization };
    });
    return Promise.all(listings);
  }

  function installGlobal(name: string, config: StoredMcpEntry): null {
    if (name === FEISHU_CLI_NAME) cli.assertNotConnecting(-1);
    // The connector switches its entry on once it has verified it.
    const entry = isFeishuCliEntry(name, config) ? { ...config, enabled: false } : config;
    // Checks the entry in the form in which it will be written, and before the write, so a refused
    // one leaves the file as it was.
    assertValidMcpConfig(name, entry, (error) => log.warn(`[mcp:installGlobal] Invalid config for "${name}":`, error));
    log.info(`[mcp:installGlobal] configDir=${configDir}, name=${name}`);
    upsertMcpEntry(configDir, name, entry);
    log.info(`[mcp:installGlobal] Updated MCP "${name}" in ${join(configDir, CONFIG_NAME)}`);
    return null;
  }

  async function removeGlobal(name: string): Promise<{ loginLeft: string } | null> {
    if (name === FEISHU_CLI_NAME) cli.assertNotConnecting(-1);
    // The connector's entry is recognised by its content as well as its name, so it must be read
    // while it is still in the file.
    const isCli = isFeishuCliEntry(name, readMcpEntry(configDir, name));
    const loginLeft = isCli ? await cli.release(name) : null;
    // Read only after the release has been awaited: a document read earlier could be out of date
    // by now, and writing it back would undo changes made in the meantime.
    const { file, exists, document, mcp } = readMcpSection(configDir);
    if (!exists) throw refusal('zarn.jsonc not found');
    // The app writes its own entries again at every start, and only "off" lasts.
    if (isAppMcpName(name) && isRecord(mcp[name])) mcp[name] = { ...mcp[name], enabled: false };
    else delete mcp[name];
    // The other keys of the document are written back with the changed section, so settings
    // outside "mcp" survive.
    writeAgentConfigAtomic(configDir, file, { ...document, mcp });
    log.info(`[mcp:removeGlobal] Removed MCP "${name}" from global zarn.jsonc`);
    return loginLeft === null ? null : { loginLeft };
  }

  actions.on('mcp:listGlobal', () => mcpResult(log, 'mcp:listGlobal', listGlobal, { data: [] }));
  actions.on('mcp:installGlobal', ({ name, config }) =>
    mcpResult(log, 'mcp:installGlobal', () => installGlobal(name, config), {
      fallback: 'Failed to install global MCP',
    }),
  );
  actions.on('mcp:removeGlobal', ({ name }) =>
    mcpResult(log, 'mcp:removeGlobal', () => removeGlobal(name), { fallback: 'Failed to remove global MCP' }),
  );
}

function registerWorkspaceEntries(actions: ActionDispatcher, { configDir, log }: McpActionNeeds): void {
  function installWorkspace(workspacePath: string, name: string, config: StoredMcpEntry): null {
    // An empty path is refused before a folder is derived from it.
    if (!workspacePath) throw refusal('workspacePath is required');
    // The agent server would ignore it.
    if (isAppMcpName(name)) {
      throw refusal(`名称 ${name} 由应用自带的 MCP 使用，请换一个名称`, { key: 'mcpNameReserved', values: { name } });
    }
    // The name and the entry are checked before the disk is touched.
    assertValidMcpConfig(name, config);
    const dir = workspaceAgentDir(workspacePath);
    // An install does not create the folder: a workspace without one is refused.
    if (!existsSync(dir)) throw refusal('工作区 .zarn 目录不存在');
    log.info(`[mcp:installWorkspace] workspace=${workspacePath}, name=${name}`);
    upsertMcpEntry(dir, name, config);
    log.info(`[mcp:installWorkspace] Updated MCP "${name}" in ${join(dir, CONFIG_NAME)}`);
    return null;
  }

  actions.on('mcp:installWorkspace', ({ workspacePath, name, config }) =>
    mcpResult(log, 'mcp:installWorkspace', () => installWorkspace(workspacePath, name, config), {
      fallback: 'Failed to install workspace MCP',
    }),
  );
  // The folder is worked out inside the callback, so an error from that step reaches mcpResult
  // just as one from the removal does.
  actions.on('mcp:removeWorkspace', ({ workspacePath, name }) =>
    mcpResult(log, 'mcp:removeWorkspace', () => ({ removed: removeMcpEntry(workspaceAgentDir(workspacePath), name) })),
  );
  actions.on('mcp:listConfigNames', ({ workspacePath }) =>
    mcpResult(log, 'mcp:listConfigNames', () => ({
      workspace: listMcpEntryNames(workspaceAgentDir(workspacePath)),
      global: listMcpEntryNames(configDir),
    })),
  );
}

function registerProbes(actions: ActionDispatcher, { configDir, environment, log }: McpActionNeeds): void {
  async function inspect(name: string) {
    // Loaded on the first probe, so registering the actions does not need the client.
    const { inspectMcpServer } = await import('../mcp-runtime-client.ts');
    const entry = readGlobalMcpEntry(configDir, name);
    // The entry is passed on as configured, and launchOf derives from it what the start of the
    // server needs.
    return inspectMcpServer(name, entry, environment.launchOf(name, entry));
  }

  async function callTool(name: string, tool: string, args: unknown = {}) {
    // The default covers only missing arguments. With {"q":"..."} the frame takes 8 characters, so
    // a text of 31,992 plain characters just fits. The check comes first, so arguments that are
    // refused start no server.
    if (!isRecord(args) || JSON.stringify(args).length > MAX_ARGUMENT_CHARACTERS) {
      throw new Error('工具参数必须是 32000 字符以内的 JSON 对象');
    }
    const { callMcpServerTool } = await import('../mcp-runtime-client.ts');
    const entry = readGlobalMcpEntry(configDir, name);
    return callMcpServerTool(name, entry, tool, args, environment.launchOf(name, entry));
  }

  actions.on('mcp:inspectGlobal', ({ name }) =>
    mcpResult(log, 'mcp:inspectGlobal', () => inspect(name), { fallback: 'MCP 连接失败', level: 'warn' }),
  );
  actions.on('mcp:callGlobalTool', ({ name, tool, arguments: args }) =>
    mcpResult(log, 'mcp:callGlobalTool', () => callTool(name, tool, args), {
      fallback: 'MCP 工具调用失败',
      level: 'warn',
    }),
  );
}
