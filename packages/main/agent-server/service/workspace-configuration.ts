import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { PermissionMode, WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import { AGENT_FOLDER, agentFile } from '../../agent-config/files/agent-folder.ts';
import { CONFIG_NAME, readConfigFile } from '../../agent-config/files/config-file.ts';
import type { ConfigRepair } from '../../agent-config/repair/config-repair.ts';
import { normalizePreset, type WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { ConfigInjector } from '../../agent-config/writer/config-injector.ts';
import { CONFIG_INJECT_VERSION } from '../../agent-config/writer/legacy-config.ts';
import { permissionForMode } from '../../agent-config/writer/permission-modes.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ServerEnvironment } from './server-environment.ts';

/** From the most permissive to the strictest. */
const MODES: readonly PermissionMode[] = ['allow', 'smart', 'ask', 'deny'];

export function isPermissionMode(value: unknown): value is PermissionMode {
  return MODES.some((mode) => mode === value);
}

/**
 * The only writer of a workspace's configuration. Callers cannot pass a mode: it is read from the workspace's record
 * at every write, so that no start or restart can give a workspace the mode of another.
 */
export class WorkspaceConfiguration {
  constructor(
    private readonly injector: ConfigInjector,
    private readonly repair: Pick<ConfigRepair, 'fullResetConfigFile'>,
    private readonly environment: Pick<ServerEnvironment, 'getEngineLayout'>,
    private readonly workspaces: () => Pick<WorkspaceState, 'getWorkspaceByPath' | 'listWorkspaces'>,
    private readonly log: Logger,
  ) {}

  writeGlobalZarnConfigIfChanged(): 'written' | 'unchanged' | 'skipped' {
    return this.injector.writeGlobalConfig(this.environment.getEngineLayout());
  }

  /** Returns whether everything was written. A folder that is no longer listed keeps the mode in its file. */
  injectWorkspaceConfig(folder: string): boolean {
    return this.injectWith(folder, this.modeToWrite(folder));
  }

  /** Moves the workspace's file away and writes a new one with the same mode and preset. */
  resetWorkspaceConfig(folder: string): boolean {
    const mode = this.modeToWrite(folder);
    const file = join(folder, AGENT_FOLDER, CONFIG_NAME);
    return this.repair.fullResetConfigFile(file, false, () => this.injectWith(folder, mode));
  }

  resetGlobalConfig(): boolean {
    const file = join(this.environment.getEngineLayout().configDir, CONFIG_NAME);
    return this.repair.fullResetConfigFile(file, true, () => this.writeGlobalZarnConfigIfChanged() !== 'skipped');
  }

  /**
   * Whether the configuration is a link. The host writes nothing through it, and the agent asks for every permission.
   */
  isLinked(folder: string): boolean {
    return agentFile(folder, CONFIG_NAME) === null;
  }

  /** Writes the global configuration and then this workspace's. */
  writeAll(folder: string): boolean {
    this.writeGlobalZarnConfigIfChanged();
    return this.injectWorkspaceConfig(folder);
  }

  /** Writes the file only if another version of the app wrote it, or if its mode differs from the record's. */
  bringUpToDate({ name, path }: WorkspaceRecord): void {
    const mode = this.workspaces().getWorkspaceByPath(path)?.permissionMode;
    if (!this.injector.needsWorkspaceReinject(path) && this.readWorkspacePermissionMode(path) === mode) return;
    if (this.injectWorkspaceConfig(path)) {
      this.log.info(`[Halden] Injected default workspace config for ${name} (v${CONFIG_INJECT_VERSION})`);
    } else {
      this.log.warn(`[Halden] injectWorkspaceConfig failed for ${name}: ${path}`);
    }
  }

  /** The record's mode, or a stricter one that the user has written into the workspace's file. */
  effectivePermissionMode({ path, permissionMode }: WorkspaceRecord): PermissionMode {
    const written = this.readWorkspacePermissionMode(path);
    return MODES.indexOf(permissionMode) > MODES.indexOf(written) ? permissionMode : written;
  }

  private modeToWrite(folder: string): PermissionMode {
    return this.workspaces().getWorkspaceByPath(folder)?.permissionMode ?? this.readWorkspacePermissionMode(folder);
  }

  private injectWith(folder: string, mode: PermissionMode): boolean {
    const layout = this.environment.getEngineLayout();
    const recorded = this.injector.writeWorkspacePermissions(layout, this.workspaces().listWorkspaces());
    const preset = normalizePreset(this.workspaces().getWorkspaceByPath(folder)?.preset);
    return this.injector.injectWorkspace(folder, mode, preset) && recorded;
  }

  private readWorkspacePermissionMode(folder: string): PermissionMode {
    const file = join(folder, AGENT_FOLDER, CONFIG_NAME);
    try {
      const config = readConfigFile(file);
      if (config !== 'broken') return modeOf(config?.permission);
    } catch {
      // Logged below, like a broken file.
    }
    this.log.warn(`[HaldenBridge] Failed to read workspace permission: ${file}`);
    return 'allow';
  }
}

function modeOf(permission: unknown): PermissionMode {
  if (permission === 'ask' || permission === 'deny') return permission;
  const written = MODES.find((mode) => isDeepStrictEqual(permissionForMode(mode), permission));
  const { read, edit, write, bash } = fieldsOf(permission);
  return written ?? (read === 'allow' && [edit, write, bash].every((action) => action === 'ask') ? 'smart' : 'allow');
}
