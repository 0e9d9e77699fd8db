import { basename, join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { JSON_SCHEMA, loadAll } from 'js-yaml';
import type { ServerLog } from '../log/server-log.ts';
import type { AgentDefinition, Configuration, ConfiguredRule, WorkFolder } from './configuration-contract.ts';
import { agentEntrySchema, agentFileSchema, type GlobalFile, type WorkspaceFile } from './configuration-schema.ts';
import { FileCache, visibleNames } from './file-cache.ts';
import { frontMatterText, splitFrontMatter, withoutFrontMatterKey } from './front-matter.ts';
import { opensPlace, rulesOfEmployee, rulesOfMap, tightening } from './permission-rules.ts';
import { modelChoiceOf } from './providers.ts';

/** What one place says about an agent. Its rules are added to those before it; everything else replaces. */
type Layer = Partial<Omit<AgentDefinition, 'name' | 'native'>>;

/** Of an agent file whose restrictions cannot be read: they may be for an agent that exists without the file. */
const ASK_ALWAYS: Layer = { permissions: [tightening({ permission: '*', pattern: '*', action: 'ask' })] };

const LANGUAGE_RULE = 'Answer in the language of the user.';

const VELMOR = {
  ...builtIn('velmor', 'primary', 'velmor default agent', 'You are Velmor, an assistant on the desktop.'),
  native: false,
};

const BUILT_IN = [
  VELMOR,
  builtIn('build', 'primary', 'Works on the files of the folder with all tools', 'You are a careful developer.'),
  builtIn(
    'general',
    'subagent',
    'Researches a question or carries out a task of several steps on its own',
    'You carry out one task for another agent, which reads only your last message: put the whole result there.',
  ),
];

/** Puts the agents of a folder together: built in, employees, agent files, and the `agent` maps on top. */
export class AgentFinder {
  private readonly files = new FileCache((text, path) => {
    const layer = layerOfFile(text);
    if (!layer || layer === ASK_ALWAYS)
      this.log.warn('configuration', `The agent file ${path} is skipped: its front matter is not valid`);
    return layer;
  });

  constructor(private readonly log: ServerLog) {}

  /** @param restricted The user chose a mode other than full access, which no `agent` map may widen. */
  agents(
    folder: WorkFolder,
    global: GlobalFile,
    local: WorkspaceFile,
    restricted: boolean,
  ): Pick<Configuration, 'agents' | 'defaultAgent'> {
    const agents = new Map(BUILT_IN.map((agent) => [agent.name, agent]));
    const add = (name: string, layer: Layer) => agents.set(name, merged(name, agents.get(name), layer));

    for (const [name, employee] of Object.entries(global.agents)) {
      const { description, mode, hidden, system } = employee;
      add(name, { description, mode, hidden, prompt: system, permissions: rulesOfEmployee(employee) });
    }
    for (const [name, layer] of this.fileLayers(folder)) if (layer !== ASK_ALWAYS || agents.has(name)) add(name, layer);
    for (const name of Object.keys({ ...global.agent, ...local.agent })) {
      const entry = agentEntrySchema.safeParse({ ...fieldsOf(global.agent[name]), ...fieldsOf(local.agent[name]) });
      if (!entry.success || entry.data.disable) {
        agents.delete(name);
        continue;
      }
      const { model, permission, disable: _, ...plain } = entry.data;
      const rules = rulesOfMap(permission);
      const permissions = restricted ? [...placesOpenedBy(global, name), ...rules.map(tightening)] : rules;
      const ofFolder = Object.hasOwn(local.agent, name) || undefined;
      add(name, { ...plain, ofFolder, model: modelChoiceOf(model), permissions });
    }

    const wanted = local.default_agent ?? global.default_agent;
    if (wanted !== undefined && agents.has(wanted)) return { agents, defaultAgent: wanted };
    if (!agents.has(VELMOR.name)) agents.set(VELMOR.name, VELMOR);
    return { agents, defaultAgent: VELMOR.name };
  }

  forget(): void {
    this.files.clear();
  }

  private *fileLayers({ workspace, run }: WorkFolder): Generator<[string, Layer]> {
    for (const root of new Set([workspace, run])) {
      const folder = join(root, '.zarn', 'agents');
      for (const file of visibleNames(folder)) {
        const layer = file.endsWith('.md') && this.files.readInside(workspace, join(folder, file));
        if (layer) yield [basename(file, '.md'), layer];
      }
    }
  }
}

/** Only the host writes the global file, so it may open the folder of the employees' skills in any mode. */
function placesOpenedBy(global: GlobalFile, name: string): ConfiguredRule[] {
  return rulesOfMap(agentEntrySchema.safeParse(global.agent[name]).data?.permission).filter(opensPlace);
}

/** The agent files of a cloned folder can only restrict: their rules and tool switches never allow more. */
function layerOfFile(text: string): Layer | undefined {
  const { block, body } = splitFrontMatter(text);
  try {
    const { model, permission, tools = {}, ...plain } = agentFileSchema.parse(fieldsOfBlock(block));
    return {
      ...plain,
      ofFolder: true,
      prompt: body || undefined,
      model: modelChoiceOf(model),
      permissions: rulesOfMap(permission).map(tightening),
      tools: Object.fromEntries(Object.entries(tools).filter(([, offered]) => !offered)),
    };
  } catch {
    return /^(permission|tools)[ \t]*:/m.test(block) ? ASK_ALWAYS : undefined;
  }
}

function fieldsOfBlock(block: string): unknown {
  // A few nested aliases grow into gigabytes.
  const load = (text: string) => loadAll(text, { schema: JSON_SCHEMA, maxAliases: 0 })[0] ?? {};
  try {
    return load(block);
  } catch {
    // Many a description holds a colon, which YAML refuses.
    const others = load(withoutFrontMatterKey(block, 'description'));
    return { ...fieldsOf(others), description: frontMatterText(block, 'description') };
  }
}

function merged(name: string, below: AgentDefinition | undefined, layer: Layer): AgentDefinition {
  return {
    name,
    description: layer.description ?? below?.description ?? '',
    mode: layer.mode ?? below?.mode ?? 'all',
    native: below?.native ?? false,
    ofFolder: layer.ofFolder ?? below?.ofFolder,
    hidden: layer.hidden ?? below?.hidden ?? false,
    prompt: layer.prompt ?? below?.prompt ?? LANGUAGE_RULE,
    model: layer.model ?? below?.model,
    temperature: layer.temperature ?? below?.temperature,
    permissions: [...(below?.permissions ?? []), ...(layer.permissions ?? [])],
    tools: { ...below?.tools, ...layer.tools },
  };
}

function builtIn(name: string, mode: AgentDefinition['mode'], description: string, role: string): AgentDefinition {
  return { name, description, mode, native: true, hidden: false, prompt: `${role} ${LANGUAGE_RULE}`, permissions: [] };
}
