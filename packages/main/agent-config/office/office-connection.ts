/*
 * Connects an office app's MCP server to the agent of one workspace and reports the tools it then
 * offers. It first compares what the agent server reports and what the configuration files hold
 * with the commands that this or an earlier setup would write, and stops if a foreign or disabled
 * entry is in the way. Only after that does it write the entry, sync, connect and wait for the
 * tools, in that order. A global setup ends early when the workspace has a connection of its own.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { fieldsOf } from '@velmor/shared/is-record';
import { SCRIPT_RUNTIME } from '../writer/builtin-mcp-servers.ts';
import {
  isConfined,
  type OfficeApp,
  type OfficeScope,
  type OfficeSetup,
  officeApps,
  PLUGIN_FOLDER,
  ROOT_OPTIONS,
  withTimeout,
} from './office-apps.ts';
import { type OfficeWorkspace, recordsOf, requestWorkspace } from './office-workspace.ts';

const CALL_LIMIT_MS = 90_000;
/** An app may work on a large document for minutes. */
const TOOL_TIMEOUT_MS = 600_000;

/**
 * Relies on the order of ROOT_OPTIONS: the read option comes first, the write option second.
 */
const [READ_ROOT, WRITE_ROOT] = ROOT_OPTIONS;
/** The agent server starts a global entry once for each workspace, in that workspace's folder. */
const SCOPED_SHELL_SCRIPT = `root=$(/bin/pwd -P) && [ -n "$root" ] && exec "$1" mcp ${READ_ROOT} "$root" ${WRITE_ROOT} "$root"`;

type Entry = Record<string, unknown>;

export interface ConnectionNeeds {
  configDir: string;
  platform: NodeJS.Platform;
  /** The program that runs our scripts. */
  scriptRuntime: string;
  /** Where the app's program may have been when an earlier setup wrote its entry. */
  knownPrograms(app: OfficeApp): string[];
  /** The agent's configuration files, whose MCP entries a later subsystem owns. */
  entries: {
    workspaceAgentDir(workspacePath: string): string;
    readMcpEntry(dir: string, name: string): Entry | undefined;
    upsertMcpEntry(dir: string, name: string, entry: object): void;
  };
}

export type OfficeSetupReply =
  | { status: 'ready'; scope: OfficeScope; tools: unknown[] }
  | { status: 'configured'; scope: OfficeScope; message: string };

/** Writes the app's MCP entry and has the agent server connect it. An entry that is not ours is never overwritten. */
export async function connectOfficeAppMcp(
  needs: ConnectionNeeds,
  setup: OfficeSetup,
  workspace: OfficeWorkspace,
  programPath: string,
): Promise<OfficeSetupReply> {
  const { entries, configDir } = needs;
  const { app, scope } = setup;
  const name = officeApps[app];
  const ask = serverCalls(workspace, setup);
  const launches = launchesOf(needs, app, programPath, workspace.directory);
  const folders = { global: configDir, workspace: entries.workspaceAgentDir(workspace.directory) };

  const item = recordsOf(fieldsOf(await ask('/mcp')).items).find((each) => each.name === app);
  const stored = {
    global: entries.readMcpEntry(folders.global, app),
    workspace: entries.readMcpEntry(folders.workspace, app),
  };
  // An entry that starts the app from a former place still counts as ours. If it names
  // /usr/bin/fennor-cli and the program is now in /opt/quenby/usr/bin, the entry is accepted here,
  // found outdated below and rewritten.
  const earlier = needs.knownPrograms(app).map((program) => launchesOf(needs, app, program, workspace.directory));
  const runs = (entry: unknown, which: OfficeScope) =>
    [launches, ...earlier].some((each) => matchesCommand(fieldsOf(entry), each[which].command));
  // The server's report is not enough for the global scope: the entry must not come from the
  // project, and the file in the global folder must hold our command as well.
  const live = {
    workspace: runs(item?.config, 'workspace'),
    global: item?.source !== 'config.project' && runs(item?.config, 'global') && runs(stored.global, 'global'),
  };
  const hasOwnConnection =
    stored.workspace !== undefined ||
    live.workspace ||
    item?.source === 'config.project' ||
    item?.source === 'config.remote';
  // A global setup must not disturb a connection that belongs to the workspace. The global entry
  // is still saved, but this workspace is not connected to it, so the reply is "configured" and
  // not "ready".
  const shadowed = scope === 'global' && !live.global && hasOwnConnection;
  const existing = stored[scope];
  // Refuses before anything is written, in two cases: the server reports a connection that is
  // neither ours nor merely shadowing, or the file for this scope has an entry with another
  // command or a disabled one.
  if ((item && !live.workspace && !live.global && !shadowed) || (existing && !runs(existing, scope))) {
    throw new Error(`The workspace already has a different or disabled ${name} connection. Check it in MCP settings.`);
  }

  const { command } = launches[scope];
  // Variables that were added to the entry by hand survive, but ours win where the names are the
  // same.
  const environment = { ...fieldsOf(existing?.environment), ...launches[scope].environment };
  const wanted = { command, environment, timeout: TOOL_TIMEOUT_MS };
  // Without an existing entry each field differs from undefined, so a first setup counts as
  // outdated and is written.
  const outdated = Object.entries(wanted).some(([field, value]) => !isDeepStrictEqual(existing?.[field], value));
  if (outdated) {
    const entry = { type: 'local', command, enabled: true, codemode: false, environment, timeout: TOOL_TIMEOUT_MS };
    entries.upsertMcpEntry(folders[scope], app, { ...existing, ...entry });
  }
  // Also syncs when the file is already right but the server does not yet run the entry.
  if (outdated || !(live[scope] || shadowed)) await ask('/engine/sync', {});
  if (shadowed) return { status: 'configured', scope, message: `${name} 全局配置已保存，当前工作区保留原有连接。` };

  // The status was read before the write, so after a change "connected" may still refer to the old
  // command, and the app is connected again.
  if ((outdated || item?.status !== 'connected') && (await ask(`/zarn2/mcp/${app}/connect`, {})) !== true) {
    throw new Error(`${name} MCP could not connect`);
  }
  const readiness = async (method: string) =>
    fieldsOf(fieldsOf(await ask(`/zarn2/api/rpc/halden.mcp-readiness/${method}`, { input: { server: app } })).output);
  // The wait must come before the catalog is read, or the list could still be empty.
  const { ready } = await readiness('waitForTools');
  const { tools } = await readiness('catalog');
  if (!ready || !Array.isArray(tools) || tools.length === 0) {
    throw new Error(`${name} is configured, but its tools are unavailable`);
  }
  return { status: 'ready', scope, tools };
}

/** The command and the environment of the app's MCP server, for each scope. */
export function launchesOf(
  { configDir, platform, scriptRuntime }: Omit<ConnectionNeeds, 'entries' | 'knownPrograms'>,
  app: OfficeApp,
  program: string,
  root: string,
): Record<OfficeScope, { command: string[]; environment: Record<string, string> }> {
  const environment = { QUENBY_AUTO_OPEN: '1' };
  const workspace = { command: [program, 'mcp', READ_ROOT, root, WRITE_ROOT, root], environment };
  if (!isConfined(app, 'global')) return { workspace, global: { command: [program, 'mcp'], environment } };
  // The shell receives the program as $1, after "velmor-office" as $0, so a path with spaces,
  // quotes or a dollar sign is never parsed as script text.
  if (platform !== 'win32') {
    return {
      workspace,
      global: { command: ['/bin/sh', '-c', SCOPED_SHELL_SCRIPT, 'velmor-office', program], environment },
    };
  }
  const command = [scriptRuntime, join(configDir, PLUGIN_FOLDER, 'scoped-mcp'), program];
  return { workspace, global: { command, environment: { ...environment, ...SCRIPT_RUNTIME } } };
}

/**
 * The command must be equal word for word and in order. A missing "enabled" counts as enabled.
 */
function matchesCommand({ type, enabled, disabled, command }: Entry, wanted: string[]): boolean {
  return type === 'local' && enabled !== false && disabled !== true && isDeepStrictEqual(command, wanted);
}

/**
 * Each call gets its own time limit, so a setup of several calls may last longer than one limit,
 * while the setup's signal ends whichever call is running.
 */
function serverCalls(workspace: OfficeWorkspace, { app, signal }: OfficeSetup) {
  return async (path: string, body?: object): Promise<unknown> => {
    const { ok, status, json } = await requestWorkspace(workspace, path, withTimeout(signal, CALL_LIMIT_MS), body);
    // The configuration is loaded then; the tools that are still missing may be those of any other server.
    const synced = path === '/engine/sync' && status === 503 && fieldsOf(json).code === 'mcp_tools_not_ready';
    if (!ok && !synced) throw new Error(`${officeApps[app]} workspace connection failed (HTTP ${status})`);
    return json;
  };
}
