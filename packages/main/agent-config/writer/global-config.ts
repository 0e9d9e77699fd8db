import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { configTemplateDir } from '../../core/base/resource-folders.ts';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';
import {
  type AgentConfigFile,
  CONFIG_NAME,
  jsonWithLineBreak,
  readConfigFile,
  writeIfChanged,
} from '../files/config-file.ts';
import { type BuiltinMcpNeeds, browserMcpEntry, builtinMcpServers } from './builtin-mcp-servers.ts';
import { isLegacyControlChrome, LEGACY_BROWSER } from './legacy-config.ts';

const STAMP_NAME = 'velmor-global-config.json';
/** With this stamp the legacy browser entry is gone; one that appears later is the user's own. */
const GLOBAL_MIGRATION_VERSION = 6;
const BROWSER = 'velmor-browser';
/** Digital employees and installed teams put their agents into the global file themselves. */
const EMPLOYEE_KEY = /^velmor-employee-[a-zA-Z0-9_-]+$/;

/**
 * Puts a built configuration in the place of the global one, of which the user's MCP servers and the employees' agents
 * stay. Our own servers stay off if the user has switched them off. Tells whether the file changed.
 */
export function replaceGlobalConfig(
  configDir: string,
  build: AgentConfigFile,
  needs: BuiltinMcpNeeds & { setAside(brokenFile: string): void },
): boolean {
  const { installation, log } = needs;
  const file = join(configDir, CONFIG_NAME);
  const stored = readConfigFile(file);
  const existing = fieldsOf(stored);

  const browser = browserMcpEntry(needs);
  const migrate = isMigrationDue(configDir, browser !== null, log);
  const storedMcp = fieldsOf(existing.mcp);
  const mcp = { ...fieldsOf(build.mcp), ...withoutOurServers(storedMcp, migrate, log) };
  const ours = builtinMcpServers.map((server) => [server.name, server.build(needs)] as const);
  for (const [name, entry] of [...ours, [BROWSER, browser] as const]) {
    const isOff = fieldsOf(storedMcp[name]).enabled === false;
    mcp[name] = entry && isOff ? { ...entry, enabled: false } : (entry ?? undefined);
  }
  if (!browser)
    log.error(`[ConfigInjector] ${BROWSER} sidecar is unavailable; built-in browser MCP was not configured`);

  const employees = Object.entries(fieldsOf(existing.agents)).filter(([key]) => EMPLOYEE_KEY.test(key));
  const agents = employees.length > 0 ? { ...fieldsOf(build.agents), ...Object.fromEntries(employees) } : build.agents;

  copyTemplateFiles(configTemplateDir(installation), configDir);
  if (stored === 'broken') needs.setAside(file);
  // Keys without a value do not reach the text. Permissions are a matter of each workspace.
  const written = writeIfChanged(file, JSON.stringify({ ...build, permission: undefined, agents, mcp }, null, 2));
  if (browser) stampGlobalConfigMigrationVersion(configDir, log);
  return written;
}

/** The old browser entry is removed only when the new one can replace it. */
function isMigrationDue(configDir: string, hasBrowser: boolean, log: Logger): boolean {
  const stored = readMigrationVersion(configDir);
  const due = hasBrowser && (stored ?? 0) < GLOBAL_MIGRATION_VERSION;
  log.info(
    `[ConfigInjector] global browser migration check stored=${stored ?? 'none'}`,
    `target=${GLOBAL_MIGRATION_VERSION} sidecar=${hasBrowser} migrate=${due}`,
  );
  return due;
}

function withoutOurServers(entries: Record<string, unknown>, migrate: boolean, log: Logger): Record<string, unknown> {
  const ours: string[] = [...builtinMcpServers.map(({ name }) => name), BROWSER];
  if (LEGACY_BROWSER in entries) {
    const recognized = isLegacyControlChrome(entries[LEGACY_BROWSER]);
    log.info(`[ConfigInjector] legacy ${LEGACY_BROWSER} found recognized=${recognized}`);
    if (recognized && migrate) {
      ours.push(LEGACY_BROWSER);
      log.info(`[ConfigInjector] Removed legacy ${LEGACY_BROWSER} from global config`);
    }
  }
  return Object.fromEntries(Object.entries(entries).filter(([name]) => !ours.includes(name)));
}

function copyTemplateFiles(templateDir: string, configDir: string): void {
  for (const entry of readdirSync(templateDir, { withFileTypes: true })) {
    if (!entry.isFile() || entry.name === CONFIG_NAME) continue;
    writeIfChanged(join(configDir, entry.name), readFileSync(join(templateDir, entry.name)));
  }
}

/** A lost stamp does no harm: the migration runs again. */
function readMigrationVersion(configDir: string): number | null {
  const { migrationVersion } = readFieldsOrNone(join(configDir, STAMP_NAME));
  return typeof migrationVersion === 'number' ? migrationVersion : null;
}

function stampGlobalConfigMigrationVersion(configDir: string, log: Logger): void {
  try {
    writeIfChanged(join(configDir, STAMP_NAME), jsonWithLineBreak({ migrationVersion: GLOBAL_MIGRATION_VERSION }));
  } catch (error) {
    log.warn(`[ConfigInjector] stampGlobalConfigMigrationVersion failed: ${messageOf(error)}`);
  }
}
