import { existsSync, lstatSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRecord } from '@velmor/shared/is-record';
import { isAppMcpName } from '@velmor/shared/mcp-entry';
import { isMcpInput } from '@velmor/shared/mcp-variables';
import type { AgentFolders, Variables } from '../environment/server-environment.ts';
import { realPathInside, requireFolder } from '../files/confinement.ts';
import { replaceFile, rewriteFile } from '../files/replace-file.ts';
import type { ServerLog } from '../log/server-log.ts';
import { Refusal } from '../refusal.ts';
import { AgentFinder } from './agents.ts';
import type { Configuration, ConfigurationSource, McpEntry, WorkFolder } from './configuration-contract.ts';
import { ConfigurationFiles, notJson, parseJsonObject, workspaceFilePath } from './configuration-files.ts';
import { mcpEntrySchema, type WorkspaceFile } from './configuration-schema.ts';
import { FileCache, readText, unlessInFile } from './file-cache.ts';
import { rulesOfMap, tightening } from './permission-rules.ts';
import { modelChoiceOf, providerKeyNames, providersOf } from './providers.ts';
import { SkillFinder } from './skills.ts';
import { referencedVariables } from './variable-references.ts';

type Scope = 'project' | 'global';

interface Needs {
  folders: AgentFolders;
  variables: Variables;
  log: ServerLog;
}

const ASK_ALWAYS = { permission: '*', pattern: '*', action: 'ask' } as const;
/** For a new file: MCP entries may hold keys. */
const MODE_WITH_KEYS = 0o600;
const MCP_NAME = /^[\w.][\w.-]{0,127}$/;

export function createConfigurationSource(needs: Needs): ConfigurationSource {
  return new FileConfigurationSource(needs);
}

/** Reads synchronously: a load only checks a few dozen file times, and no other writer of ours can interrupt it. */
class FileConfigurationSource implements ConfigurationSource {
  private readonly files: ConfigurationFiles;
  private readonly agentFinder: AgentFinder;
  private readonly skillFinder: SkillFinder;
  private readonly instructionFiles = new FileCache((text) => text);
  /** The host registers the plugin with the one workspace that it starts in, and not again after a change of keys. */
  private readonly officeSwitch: string;

  constructor(private readonly needs: Needs) {
    this.files = new ConfigurationFiles(needs.folders.configuration);
    this.officeSwitch = join(needs.folders.server, 'office-plugin');
    this.agentFinder = new AgentFinder(needs.log);
    this.skillFinder = new SkillFinder(needs.folders.home);
  }

  async load(folder: WorkFolder): Promise<Configuration> {
    const { global, local } = this.files.read(folder.workspace);
    const globalRules = rulesOfMap(global.permission);
    const localRules = rulesOfMap(local.permission);
    // The host does not write through a link, so a linked file never holds the user's mode.
    const linked = linksToWorkspaceFile(folder.workspace).length > 0;
    const chosen = this.files.chosenPermission(folder.workspace);
    // A file that was deleted, replaced or could not be written may only tighten the chosen mode.
    const foreign = linked || (chosen !== undefined && JSON.stringify(chosen) !== JSON.stringify(local.permission));
    // A cloned folder could take the app's own tools away by giving their names to something else.
    const localEntries = mcpEntries(local, 'config.project').filter(({ name }) => !isAppMcpName(name));
    const globalEntries = mcpEntries(global, 'config.global');
    const isReplaced = ({ name }: McpEntry) => localEntries.some((own) => own.name === name);
    const { skillFinder } = this;
    let skills: Configuration['skills'] | undefined;
    let commands: Configuration['commands'] | undefined;
    return {
      ...this.agentFinder.agents(folder, global, linked ? { ...local, agent: {} } : local, chosen !== undefined),
      model: modelChoiceOf(local.model ?? global.model),
      providers: providersOf(global.provider, this.needs.variables),
      providerKeyNames: providerKeyNames(global.provider),
      globalMcpInputs: referencedVariables(JSON.stringify(global.mcp)).filter(isMcpInput),
      instructions: this.instructions(folder.workspace, global.instructions, local.instructions),
      permissions: foreign
        ? [...(linked ? [ASK_ALWAYS] : []), ...globalRules, ...rulesOfMap(chosen), ...localRules.map(tightening)]
        : [...globalRules, ...localRules],
      // Only a run needs these. Each load would otherwise check the file of every skill, and a prompt loads twice.
      get skills() {
        skills ??= skillFinder.skills(folder.workspace, true);
        return skills;
      },
      get commands() {
        commands ??= skillFinder.commands(folder.workspace);
        return commands;
      },
      mcp: [...globalEntries.filter((entry) => !isReplaced(entry)), ...localEntries],
      replacedMcp: globalEntries.filter(isReplaced),
      officePlugin: existsSync(this.officeSwitch),
    };
  }

  async skills(workspace: string | undefined, includeGlobal: boolean) {
    return this.skillFinder.skills(workspace, includeGlobal);
  }

  async commands(workspace: string) {
    return this.skillFinder.commands(workspace).map(({ name, description }) => ({ name, description }));
  }

  forget(): void {
    this.files.forget();
    this.agentFinder.forget();
    this.skillFinder.forget();
    this.instructionFiles.clear();
  }

  async readFile(scope: Scope, workspace: string): Promise<string> {
    return readText(this.editablePath(scope, workspace)) ?? '';
  }

  async writeFile(scope: Scope, workspace: string, content: string): Promise<void> {
    const document = parseJsonObject(content);
    if (!document) throw new Refusal('invalid_request', 'The configuration is not a valid JSON object');
    const path = this.editablePath(scope, workspace);
    if (scope === 'global') replaceFile(path, content);
    else rewriteFile(path, content, document.mcp ? MODE_WITH_KEYS : undefined);
  }

  async writeMcpEntry(workspace: string, name: string, entry: Record<string, unknown>): Promise<void> {
    if (!MCP_NAME.test(name)) {
      throw new Refusal('invalid_request', 'An MCP name has up to 128 letters, digits, "_", "." and "-"');
    }
    if (isAppMcpName(name)) throw new Refusal('invalid_request', `The MCP name ${name} belongs to the app`);
    // A bad entry would keep the whole workspace from loading.
    const fault = mcpEntrySchema.safeParse(entry).error?.issues[0];
    if (fault) throw new Refusal('invalid_request', `${fault.message} (${['config', ...fault.path].join('.')})`);

    const path = this.editablePath('project', workspace);
    const document = parseJsonObject(readText(path) ?? '{}');
    if (!document) throw notJson(path);
    const { mcp = {} } = document;
    if (!isRecord(mcp)) throw notJson(path, '"mcp" is not a map');
    const content = `${JSON.stringify({ ...document, mcp: { ...mcp, [name]: entry } }, null, 2)}\n`;
    rewriteFile(path, content, MODE_WITH_KEYS);
  }

  async addPlugin(spec: string): Promise<void> {
    if (pathOfFileUrl(spec) !== join(this.needs.folders.configuration, 'velmor-office-plugin')) {
      throw new Refusal('invalid_request', 'Only the office plugin can be registered');
    }
    replaceFile(this.officeSwitch, '');
  }

  private instructions(workspace: string, globalNames: string[], localNames: string[]): Configuration['instructions'] {
    const { configuration } = this.needs.folders;
    const find = (name: string) => {
      const places = [
        { border: workspace, path: resolve(workspace, '.zarn', name) },
        { border: workspace, path: resolve(workspace, name) },
      ];
      // The folder also contains the global file and the office token, which must not be readable through a list of
      // texts.
      if (globalNames.includes(name) || name.endsWith('.md')) {
        places.push({ border: configuration, path: resolve(configuration, name) });
      }
      for (const { border, path } of places) {
        const text = this.instructionFiles.readInside(border, path);
        if (text !== undefined) return [{ path, text }];
      }
      return [];
    };
    const found = [...globalNames, ...localNames].flatMap(find);
    return [...new Map(found.map((instruction) => [instruction.path, instruction])).values()];
  }

  /** A cloned folder could make its file, or the folder around it, a link to any file of the user. */
  private editablePath(scope: Scope, workspace: string): string {
    if (scope === 'global') return this.files.globalPath;
    requireFolder(workspace);
    const link = linksToWorkspaceFile(workspace).find((step) => !existsSync(step) || !realPathInside(workspace, step));
    if (link) throw new Refusal('directory_outside_workspace', `${link} is a link to a place outside the workspace`);
    return workspaceFilePath(workspace);
  }
}

/** Those of the workspace's file and its folder that are symbolic links. */
function linksToWorkspaceFile(workspace: string): string[] {
  const path = workspaceFilePath(workspace);
  return [dirname(path), path].filter((step) =>
    unlessInFile(() => lstatSync(step, { throwIfNoEntry: false }))?.isSymbolicLink(),
  );
}

function mcpEntries(file: WorkspaceFile, source: McpEntry['source']): McpEntry[] {
  return Object.entries(file.mcp).map(([name, config]) => ({ name, source, config: isRecord(config) ? config : {} }));
}

function pathOfFileUrl(url: string): string | undefined {
  try {
    return resolve(fileURLToPath(url));
  } catch {
    return undefined;
  }
}
