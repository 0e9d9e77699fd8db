import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { AppMcpName } from '@velmor/shared/mcp-entry';
import type { Logger } from '../../core/base/host-logger.ts';
import { type Installation, resolveResourcesDir, resolveSidecarExecutable } from '../../core/base/resource-folders.ts';
import type { ServiceOrigins } from '../../core/base/service-origins.ts';
import type { McpServerEntry } from '../files/config-file.ts';

export interface BuiltinMcpNeeds {
  installation: Installation;
  origins: Pick<ServiceOrigins, 'mcpApi' | 'brantle'>;
  getCurrentUserToken(): string | null;
  log: Logger;
}

/** Makes the host's executable run a script instead of the app. */
export const SCRIPT_RUNTIME = { VELMOR_RUN_AS_SCRIPT: '1' };
const BROWSER_SCRIPT = 'velmor-browser-mcp';
/** Longer than the browser's slowest operation, so that its own failure arrives first. */
const BROWSER_TIMEOUT_MS = 45_000;

/** The app's own MCP servers, in the order of the global file. A server whose script is missing has no entry. */
export const builtinMcpServers: readonly {
  name: AppMcpName;
  build(needs: BuiltinMcpNeeds): McpServerEntry | null;
}[] = [
  {
    name: 'pellum',
    build: ({ origins, getCurrentUserToken }) => ({
      type: 'remote',
      url: `${origins.mcpApi}/api/v1/mcp`,
      // The agent server reads the session token from its environment, so that no file contains it.
      ...(getCurrentUserToken() && { headers: { Authorization: 'Bearer {env:BRANTLE_SSO_TOKEN}' } }),
    }),
  },
  {
    name: 'brantle-forge',
    build: ({ installation, origins, log }) => {
      const script = join(resolveResourcesDir(installation), 'brantle-forge', 'forge-mcp');
      const exists = existsSync(script);
      log.debug(`[builtin-mcps] Checking brantle-forge entry: ${script} exists: ${exists}`);
      return exists ? scriptEntry(installation, script, { BRANTLE_BASE_URL: origins.brantle }) : null;
    },
  },
  {
    name: 'velmor-artifacts',
    build: ({ installation }) => {
      const script = findScript(installation, 'velmor-artifacts', 'artifact-mcp');
      return script ? { ...scriptEntry(installation, script), codemode: false } : null;
    },
  },
  {
    name: 'velmor-board',
    build: ({ installation }) => {
      const script = findScript(installation, 'velmor-board', 'board-mcp');
      return script ? scriptEntry(installation, script) : null;
    },
  },
];

/** The entry "velmor-browser", or null when it could not be started. */
export function browserMcpEntry({ installation, log }: BuiltinMcpNeeds): McpServerEntry | null {
  const script = [
    join(installation.paths.app, 'src', 'modules', 'work', 'browser', BROWSER_SCRIPT),
    join(resolveResourcesDir(installation), 'browser', BROWSER_SCRIPT),
  ].find(existsSync);
  if (!script) log.warn(`[ConfigInjector] ${BROWSER_SCRIPT} not found`);
  if (!script || !existsSync(resolveSidecarExecutable(installation))) return null;
  return { ...scriptEntry(installation, script), timeout: BROWSER_TIMEOUT_MS };
}

function findScript(installation: Installation, server: string, developmentFolder: string): string | undefined {
  const name = `${server}-mcp`;
  const built = join(resolveResourcesDir(installation), server, name);
  const inDevelopment = join(installation.paths.app, 'src', 'modules', 'halden', developmentFolder, name);
  return (installation.packaged ? [built] : [built, inDevelopment]).find(existsSync);
}

function scriptEntry(installation: Installation, script: string, variables: Record<string, string> = {}) {
  return {
    type: 'local',
    command: [resolveSidecarExecutable(installation), script],
    environment: { ...SCRIPT_RUNTIME, ...variables },
  } satisfies McpServerEntry;
}
