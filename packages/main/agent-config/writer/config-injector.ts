import { dirname, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { PermissionMode, WorkspacePreset, WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { configTemplateDir } from '../../core/base/resource-folders.ts';
import type { ServiceOrigins } from '../../core/base/service-origins.ts';
import { agentPath } from '../files/agent-folder.ts';
import {
  type AgentConfigFile,
  CONFIG_NAME,
  jsonWithLineBreak,
  readConfigFile,
  readIfPresent,
  setBrokenFileAside,
  writeIfChanged,
} from '../files/config-file.ts';
import { readInjectVersion, readMetadataPreset } from '../files/workspace-metadata.ts';
import { normalizePreset } from '../workspaces/workspace-state.ts';
import { VELMOR_APP_INSTRUCTIONS } from './app-instructions.ts';
import type { BuiltinMcpNeeds } from './builtin-mcp-servers.ts';
import { IMAGE_AGENT, type ModelSources, withModels } from './config-models.ts';
import { ConfigSchemaCache } from './config-schema-cache.ts';
import {
  applyDigitalEmployeeAgentProfile,
  hasDigitalEmployeeAgentProfile,
  skillSnapshotRoot,
} from './employee-agent-profile.ts';
import { replaceGlobalConfig } from './global-config.ts';
import { CONFIG_INJECT_VERSION, prepareLegacyRebuild, removeLegacyControlChrome } from './legacy-config.ts';
import { type Permission, permissionForMode } from './permission-modes.ts';
import { APP_INSTRUCTIONS_NAME, mergeWorkspaceConfig, normalizeInstructionList } from './workspace-config-merge.ts';
import { type PresetSources, WorkspacePresetFiles } from './workspace-preset-files.ts';
import { WorkspaceSupportFiles } from './workspace-support-files.ts';

const WORKSPACE_PERMISSIONS_NAME = 'workspace-permissions.json';

export interface ConfigInjectorNeeds extends BuiltinMcpNeeds, ModelSources, PresetSources {
  origins: ServiceOrigins;
  schemaUrl: string;
}

/**
 * Writes the files through which the agent is configured: the global one, and those in each workspace's agent folder.
 * Nothing here throws, and nothing is written that would not change.
 */
export class ConfigInjector {
  private readonly log: Logger;
  private readonly schema: ConfigSchemaCache;
  private readonly templateDir: string;
  private readonly snapshotRoot: string;
  private reportSetAside: (copy: string) => void = () => {};

  constructor(private readonly needs: ConfigInjectorNeeds) {
    const { installation, schemaUrl, log } = needs;
    const userDataFolder = installation.paths.userData;
    this.log = log;
    this.schema = new ConfigSchemaCache({ schemaUrl, userDataFolder, appVersion: installation.version, log });
    this.templateDir = configTemplateDir(installation);
    this.snapshotRoot = skillSnapshotRoot(userDataFolder);
  }

  /** `report` gets the path of each copy that is made of a file which cannot be parsed, before it is replaced. */
  onFileSetAside(report: (copy: string) => void): void {
    this.reportSetAside = report;
  }

  /** Learns from the schema which keys a workspace's configuration may keep. */
  refreshSchemaCache(): Promise<void> {
    return this.schema.refresh();
  }

  /** The template, filled with what only the host knows. Without a mode it is the global configuration. */
  buildConfig(mode?: PermissionMode): AgentConfigFile | null {
    const templateFile = join(this.templateDir, CONFIG_NAME);
    try {
      const template = readConfigFile(templateFile);
      if (template === 'broken') throw new Error(`${templateFile} holds no JSON object`);
      if (!template) {
        this.log.warn(`[ConfigInjector] source ${CONFIG_NAME} not found at "${templateFile}"`);
        return null;
      }
      if (mode) template.permission = permissionForMode(mode, this.needs.installation.paths.home);
      this.log.info('[ConfigInjector] buildConfig:', describeBuild(mode, template.permission));
      const config = { ...withModels(template, this.needs), $schema: this.needs.schemaUrl };
      applyDigitalEmployeeAgentProfile(config, this.snapshotRoot);
      return config;
    } catch (error) {
      this.log.warn('[ConfigInjector] Failed to build config:', error);
      return null;
    }
  }

  writeGlobalConfig({ configDir }: { configDir: string }): 'written' | 'unchanged' | 'skipped' {
    const build = this.buildConfig();
    if (!build) return 'skipped';
    try {
      if (!replaceGlobalConfig(configDir, build, { ...this.needs, setAside: (file) => this.setAside(file) }))
        return 'unchanged';
      this.log.info(`[ConfigInjector] Wrote global ${CONFIG_NAME}`);
      return 'written';
    } catch (error) {
      this.log.warn('[ConfigInjector] writeGlobalConfig failed:', error);
      return 'skipped';
    }
  }

  /**
   * Writes the rules of every restricted workspace beside the global configuration. The agent server applies them
   * whatever the workspace's own file says, so deleting or replacing that file cannot widen the mode.
   * @param others The rules of folders that are not in the list.
   */
  writeWorkspacePermissions(
    { configDir }: { configDir: string },
    workspaces: readonly WorkspaceRecord[],
    others: Record<string, unknown> = {},
  ): boolean {
    const { home } = this.needs.installation.paths;
    const listed = workspaces
      .filter(({ path }) => path)
      .map(({ path, permissionMode }) => [resolve(path), permissionForMode(permissionMode, home)]);
    const all = Object.entries({ ...others, ...Object.fromEntries(listed) });
    const restricted = Object.fromEntries(all.filter(([, permission]) => permission !== 'allow'));
    try {
      writeIfChanged(join(configDir, WORKSPACE_PERMISSIONS_NAME), jsonWithLineBreak(restricted));
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] Failed to write ${WORKSPACE_PERMISSIONS_NAME}:`, error);
      return false;
    }
  }

  /** What `writeWorkspacePermissions` wrote last, by folder. Null when it is missing or damaged. */
  readWorkspacePermissions({ configDir }: { configDir: string }): Record<string, unknown> | null {
    try {
      const rules = readConfigFile(join(configDir, WORKSPACE_PERMISSIONS_NAME));
      return rules === 'broken' ? null : rules;
    } catch (error) {
      this.log.warn(`[ConfigInjector] Failed to read ${WORKSPACE_PERMISSIONS_NAME}:`, error);
      return null;
    }
  }

  /**
   * Brings a workspace's agent folder up to date. Tells whether its configuration now holds the mode.
   * @param mode The mode of the workspace's record. It has no default, because that would have to be "allow".
   * @param ownRules Rules with restrictions of the user's own, for the file in place of those of the mode. The agent
   *   server applies a restricted mode in addition to them.
   */
  injectWorkspace(
    workspace: string,
    mode: PermissionMode,
    preset: WorkspacePreset = 'default',
    ownRules?: Permission,
  ): boolean {
    const build = this.buildConfig(mode);
    if (!build) return false;
    if (ownRules) build.permission = ownRules;
    if (preset === 'science') build.default_agent = 'research';
    // The global file has this agent, and follows the catalogue and the user's choice. A copy here would override it
    // with the model of the last injection.
    const { [IMAGE_AGENT]: _, ...agent } = fieldsOf(build.agent);
    build.agent = agent;
    try {
      const file = agentPath(workspace, CONFIG_NAME);
      const support = new WorkspaceSupportFiles(workspace, this.log);
      const presetFiles = new WorkspacePresetFiles(workspace, preset, this.needs);
      // First, because new metadata tells whether the configuration was there before.
      support.ensureWorkspaceFiles();
      const legacy = prepareLegacyRebuild(workspace, this.log);
      this.removeLegacyControlChrome(workspace);
      const managedInstructions = [...support.ensureInstructionFiles(), ...presetFiles.ensureInstructionFiles()];
      const permission = JSON.stringify(build.permission);
      this.log.info(
        `[ConfigInjector] injectWorkspace: path=${workspace}, permissionMode=${mode}, merged.permission=${permission}`,
      );
      this.mergeInto(file, build, { keepExisting: !legacy, managedInstructions });
      support.neutralizePlainConfig();
      support.copyAgentsFrom(join(this.templateDir, 'agents'));
      support.pruneEmptySkillDirs();
      support.retireLegacyRootFiles();
      presetFiles.ensureInstalled();
      support.stamp(CONFIG_INJECT_VERSION);

      if (legacy) {
        this.log.info(
          '[ConfigInjector] Legacy workspace config rebuilt successfully:',
          `workspace=${workspace}, version=${CONFIG_INJECT_VERSION}`,
        );
      }
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] Failed to inject config to ${workspace}:`, error);
      return false;
    }
  }

  /** Whether the workspace was configured by another version of the app, or has lost something of ours since. */
  needsWorkspaceReinject(workspace: string): boolean {
    try {
      const config = fieldsOf(readConfigFile(agentPath(workspace, CONFIG_NAME)));
      const instructions = normalizeInstructionList(config.instructions);
      const preset = normalizePreset(readMetadataPreset(workspace));
      return (
        (readInjectVersion(workspace) ?? 0) < CONFIG_INJECT_VERSION ||
        config.permission === undefined ||
        !hasDigitalEmployeeAgentProfile(config, this.snapshotRoot) ||
        IMAGE_AGENT in fieldsOf(config.agent) ||
        !instructions.includes(APP_INSTRUCTIONS_NAME) ||
        readIfPresent(agentPath(workspace, APP_INSTRUCTIONS_NAME))?.toString() !== VELMOR_APP_INSTRUCTIONS ||
        new WorkspacePresetFiles(workspace, preset, this.needs).lacksInstructions(instructions)
      );
    } catch {
      // The injection will meet the same failure, and log it.
      return true;
    }
  }

  removeLegacyControlChrome(workspace: string): boolean {
    return removeLegacyControlChrome(workspace, this.needs.installation.paths.home, this.log);
  }

  private setAside(file: string): void {
    this.reportSetAside(setBrokenFileAside(file, this.log));
  }

  /** A file that already means the same keeps its text, and with it the user's comments. */
  private mergeInto(
    file: string,
    build: AgentConfigFile,
    rules: { keepExisting: boolean; managedInstructions: string[] },
  ): void {
    const stored = readConfigFile(file);
    const allowedKeys = this.schema.allowedKeys();
    const { merged, pruned } = mergeWorkspaceConfig(fieldsOf(stored), build, { ...rules, allowedKeys });
    if (pruned.length > 0) this.log.info(`[ConfigInjector] Pruned unknown zarn keys: ${pruned.join(', ')}`);
    applyDigitalEmployeeAgentProfile(merged, this.snapshotRoot);

    const text = jsonWithLineBreak(merged);
    if (isDeepStrictEqual(stored, JSON.parse(text))) return;
    if (stored === 'broken') this.setAside(file);
    writeIfChanged(file, text);
    this.log.info(`[ConfigInjector] Wrote workspace ${CONFIG_NAME} -> ${dirname(file)}`);
  }
}

function describeBuild(mode: PermissionMode | undefined, permission: unknown): string {
  if (!mode) return 'global (permission omitted — stripped before global write), effectiveMode=allow';
  return `workspace permissionMode=${mode}, effectiveMode=${mode}, permission=${JSON.stringify(permission)}`;
}
