import { join, resolve } from 'node:path';
import type { PermissionMode, WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { isFolder } from '@velmor/shared/away-folder';
import { fieldsOf } from '@velmor/shared/is-record';
import { AGENT_FOLDER, agentFile } from '../../agent-config/files/agent-folder.ts';
import { CONFIG_NAME, readConfigFile } from '../../agent-config/files/config-file.ts';
import type { ConfigRepair } from '../../agent-config/repair/config-repair.ts';
import { strictestReading } from '../../agent-config/repair/surgical-delete.ts';
import { stricterMode } from '../../agent-config/workspaces/permission-mode.ts';
import { normalizePreset, type WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { ConfigInjector } from '../../agent-config/writer/config-injector.ts';
import { CONFIG_INJECT_VERSION } from '../../agent-config/writer/legacy-config.ts';
import {
  isOwnRestriction,
  type ModeRules,
  modeOfPermission,
  type Permission,
  permissionForMode,
  withOwnRestrictions,
} from '../../agent-config/writer/permission-modes.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import type { ServerEnvironment } from './server-environment.ts';

/**
 * The only writer of a workspace's configuration. Callers cannot pass a mode: it is read from the workspace's record
 * at every write, so that no start or restart can give a workspace the mode of another.
 */
export class WorkspaceConfiguration {
  /**
   * The rules that were in force when the program started. Those of folders without a record stay in force until
   * `settleLostRecords`, because a damaged list may have lost the records. Null when nobody knows the rules.
   */
  private earlierRules: Record<string, unknown> | null;

  constructor(
    private readonly injector: ConfigInjector,
    private readonly repair: Pick<ConfigRepair, 'fullResetConfigFile'>,
    private readonly environment: Pick<ServerEnvironment, 'getEngineLayout'>,
    private readonly workspaces: () => Pick<
      WorkspaceState,
      'getWorkspaceByPath' | 'listWorkspaces' | 'updatePermissionMode'
    >,
    private readonly isAway: (folder: string) => boolean,
    private readonly log: Logger,
  ) {
    this.earlierRules = injector.readWorkspacePermissions(environment.getEngineLayout());
  }

  writeGlobalZarnConfigIfChanged(): 'written' | 'unchanged' | 'skipped' {
    return this.injector.writeGlobalConfig(this.environment.getEngineLayout());
  }

  /**
   * Returns whether everything was written. While the folder is away, that is only the list of modes outside it. A
   * folder that is no longer listed keeps the mode in its file. Restrictions that the user has written there stay: a mode
   * is taken over into the record, and other rules stay in the file.
   */
  injectWorkspaceConfig(folder: string): boolean {
    if (this.isAway(folder)) return this.writeModes();
    const permission = this.readWorkspacePermission(folder);
    this.takeOverStricterMode(folder, modeOfPermission(permission));
    return this.injectWith(folder, this.modeToWrite(folder), isOwnRestriction(permission) ? permission : undefined);
  }

  /** For `writeChosenMode`. Call it before the record gets the new mode. */
  readRules(workspace: Pick<WorkspaceRecord, 'path' | 'permissionMode'>): ModeRules {
    const permission = this.readWorkspacePermission(workspace.path);
    return { mode: this.effectivePermissionMode(workspace), permission };
  }

  /**
   * Writes the global configuration and then the mode that the user has just chosen, which may also be a wider one. Their
   * own restrictions stay. Returns whether the agent follows the mode now.
   */
  writeChosenMode(folder: string, before: ModeRules): boolean {
    this.writeGlobalZarnConfigIfChanged();
    if (!isFolder(folder)) return false;
    const mode = this.modeToWrite(folder);
    if (this.injectWith(folder, mode, withOwnRestrictions(mode, before))) return true;
    // The workspace's disk may be full or read-only. A mode that is no wider than the old file holds without it.
    const written = modeOfPermission(this.readWorkspacePermission(folder)) ?? 'smart';
    return stricterMode(mode, written) === mode && this.writeModes();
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
  effectivePermissionMode({ path, permissionMode }: Pick<WorkspaceRecord, 'path' | 'permissionMode'>): PermissionMode {
    return stricterMode(permissionMode, this.readWorkspacePermissionMode(path));
  }

  /**
   * The mode for a folder that has lost its record. The folder's own file may be from anywhere, so it can only make the
   * mode stricter. What nobody knows, such as the file of a folder that is away, must not give full access.
   */
  modeWithoutRecord(folder: string): PermissionMode {
    const permission = this.readWorkspacePermission(folder);
    const written = permission === undefined ? 'smart' : modeOf(permission);
    const rules = this.earlierRules ? (this.earlierRules[resolve(folder)] ?? 'allow') : null;
    return stricterMode(written, modeOfPermission(rules) ?? 'smart');
  }

  /** Call when every folder that had lost its record has a new one. */
  settleLostRecords(): void {
    this.earlierRules = {};
  }

  private takeOverStricterMode(folder: string, written: PermissionMode | null): void {
    const record = this.workspaces().getWorkspaceByPath(folder);
    if (!record || !written || stricterMode(record.permissionMode, written) === record.permissionMode) return;
    this.workspaces().updatePermissionMode(record.id, written);
    this.log.info(`[HaldenBridge] Took over permission mode "${written}" from the configuration of ${record.name}`);
  }

  private modeToWrite(folder: string): PermissionMode {
    return this.workspaces().getWorkspaceByPath(folder)?.permissionMode ?? this.readWorkspacePermissionMode(folder);
  }

  private injectWith(folder: string, mode: PermissionMode, ownRules?: Permission): boolean {
    const recorded = this.writeModes();
    const preset = normalizePreset(this.workspaces().getWorkspaceByPath(folder)?.preset);
    return this.injector.injectWorkspace(folder, mode, preset, ownRules) && recorded;
  }

  private writeModes(): boolean {
    const layout = this.environment.getEngineLayout();
    return this.injector.writeWorkspacePermissions(layout, this.workspaces().listWorkspaces(), this.earlierRules ?? {});
  }

  private readWorkspacePermissionMode(folder: string): PermissionMode {
    return modeOf(this.readWorkspacePermission(folder));
  }

  /**
   * Undefined when the file has none, is missing or cannot be read. One that cannot be parsed may hold restrictions of
   * the user's own, which the new file will lack: then commands and changes have to be asked for.
   */
  private readWorkspacePermission(folder: string): unknown {
    const file = join(folder, AGENT_FOLDER, CONFIG_NAME);
    try {
      const config = readConfigFile(file);
      if (config !== 'broken') return config?.permission && strictestReading(config.permission);
      if (mayHoldRestrictions(readRegularText(file))) return permissionForMode('smart');
    } catch {
      // Logged below, like a broken file.
    }
    this.log.warn(`[HaldenBridge] Failed to read workspace permission: ${file}`);
    return undefined;
  }
}

/** The app's own text for full access is the only one that certainly restricts nothing. */
function mayHoldRestrictions(brokenText: string): boolean {
  return brokenText.includes('"permission"') && !/"permission"\s*:\s*"allow"/.test(brokenText);
}

function modeOf(permission: unknown): PermissionMode {
  const { read, edit, write, bash } = fieldsOf(permission);
  const isCareful = read === 'allow' && [edit, write, bash].every((action) => action === 'ask');
  return modeOfPermission(permission) ?? (isCareful ? 'smart' : 'allow');
}
