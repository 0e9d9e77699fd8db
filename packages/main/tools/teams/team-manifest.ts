/*
 * Turns the text of "manifest.json" into a typed manifest, or throws at the first rule that is
 * broken. `readTeamManifest` checks the plain fields first, then the agents, the dependencies and
 * the file list, each on its own. Only then does `checkReferences` compare these lists with each
 * other and with the paths really in the package, so it can rely on their form. The checks start
 * from `unknown`, and each `demand` also narrows the types for the code after it.
 */
import type { HubFileEntry } from '@velmor/shared/hub';
import { fieldsOf } from '@velmor/shared/is-record';
import { SKILL_FILE } from '../skills/skill-folders.ts';
import { demand, exactFields, invalidPackage, isExactVersion, isSlug, PROFILE } from './package-rules.ts';
import { checkPackageFileList } from './team-package-files.ts';

/**
 * The entry agent counts too, which leaves room for 16 others.
 */
const MAX_AGENTS = 17;
const MAX_SKILLS_PER_AGENT = 32;
const MAX_MCPS = 16;

const MANIFEST_KEYS = [
  'schemaVersion',
  'kind',
  'slug',
  'version',
  'profile',
  'entryAgentId',
  'agents',
  'dependencies',
  'files',
] as const;

interface PackageAgent {
  id: string;
  /** "agents/<name>.md" */
  entry: string;
  /** Folders: "skills/<name>". */
  skills: string[];
}

export interface PackageMcp {
  kind: 'mcp';
  slug: string;
  version: string;
  required: boolean;
  /** Set when the package contains the configuration itself. */
  path?: string;
}

/** The file "manifest.json" of a team package. */
export interface TeamPackageManifest {
  schemaVersion: 2;
  kind: 'agent';
  slug: string;
  version: string;
  profile: typeof PROFILE;
  entryAgentId: string;
  agents: PackageAgent[];
  dependencies: PackageMcp[];
  files: HubFileEntry[];
}

/** Checks a manifest, and compares it with the paths in the package. */
export function readTeamManifest(text: string, packagePaths: ReadonlySet<string>): TeamPackageManifest {
  // Works with a fixed set of keys, so the object built below carries over every field of the
  // manifest.
  const fields = exactFields(parseManifest(text), MANIFEST_KEYS);
  const { schemaVersion, kind, slug, version, profile, entryAgentId } = fields;
  demand(
    schemaVersion === 2 && kind === 'agent' && profile === PROFILE && isSlug(slug) && isExactVersion(version),
    '包类型、标识、版本或 profile 无效',
  );
  const agents = readAgents(fields.agents);
  // `readAgents` has already refused duplicate ids, so a match here is the only one.
  demand(isSlug(entryAgentId) && agents.some(({ id }) => id === entryAgentId), '入口必须指向包内唯一的专家 ID');
  const dependencies = readDependencies(fields.dependencies);
  // `false` means that the list must not contain the manifest, which couldn't state its own
  // digest. The map keeps the order of the list.
  const files = [...checkPackageFileList(fields.files, false).values()];
  const manifest = { schemaVersion, kind, slug, version, profile, entryAgentId, agents, dependencies, files } as const;
  checkReferences(manifest, packagePaths);
  return manifest;
}

/** The members are in the manifest's order. */
export function splitTeamAgents({ agents, entryAgentId }: TeamPackageManifest) {
  // `entry` is typed as possibly undefined, but a manifest from `readTeamManifest` has one.
  // `members` is empty for a package with a single agent.
  return {
    entry: agents.find(({ id }) => id === entryAgentId),
    members: agents.filter(({ id }) => id !== entryAgentId),
  };
}

function parseManifest(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Replaces the parser's SyntaxError, so that a broken manifest fails with the same kind of
    // error as the other package checks.
    throw invalidPackage('manifest.json 不是有效 JSON');
  }
}

function readAgents(list: unknown): PackageAgent[] {
  demand(Array.isArray(list) && list.length >= 1 && list.length <= MAX_AGENTS, '专家数量必须为 1–17（包含入口负责人）');
  const agents: PackageAgent[] = [];
  for (const agent of list) {
    const { id, entry, skills } = exactFields(agent, ['id', 'entry', 'skills']);
    // Ids and entries are compared with the agents accepted so far, which makes them unique in the
    // whole team. Skills must be unique only within one agent, so two agents may share a skill
    // folder.
    demand(
      isSlug(id) &&
        namesSlug(entry, /^agents\/(.*)\.md$/) &&
        agents.every((other) => other.id !== id && other.entry !== entry) &&
        Array.isArray(skills) &&
        skills.length <= MAX_SKILLS_PER_AGENT &&
        new Set(skills).size === skills.length,
      '角色 ID、入口或 Skill 引用无效/重复',
    );
    // "skills/aa" yields the slug "aa". "skills/aa/bb" yields "aa/bb", which is no slug, so a
    // reference can't point below a skill's top folder.
    demand(
      skills.every((skill) => namesSlug(skill, /^skills\/(.*)$/)),
      'Skill 引用必须为包内完整目录',
    );
    agents.push({ id, entry, skills });
  }
  return agents;
}

function readDependencies(list: unknown): PackageMcp[] {
  demand(Array.isArray(list) && list.length <= MAX_MCPS, 'MCP 依赖数量无效');
  const mcps: PackageMcp[] = [];
  for (const dependency of list) {
    // The presence of the key decides, not its value: a `path` that is present but null is
    // compared with the expected path and refused.
    const carried = 'path' in fieldsOf(dependency);
    const keys = ['kind', 'slug', 'version', 'required', ...(carried ? ['path'] : [])];
    const { kind, slug, version, required, path } = exactFields(dependency, keys);
    // Built before `slug` is checked, which does no harm: the value is only compared here, and the
    // slug is checked before anything is stored.
    const ownPath = `mcps/${slug}.json`;
    demand(!carried || path === ownPath, '包内 MCP 路径必须为 mcps/<slug>.json');
    demand(
      kind === 'mcp' &&
        isSlug(slug) &&
        mcps.every((other) => other.slug !== slug) &&
        isExactVersion(version) &&
        typeof required === 'boolean',
      'MCP 需要唯一标识和精确 SemVer 版本',
    );
    // Spreading `false` adds nothing, so a dependency from the hub has no `path` key at all. Later
    // code tells the two kinds apart by this.
    mcps.push({ kind, slug, version, required, ...(carried && { path: ownPath }) });
  }
  return mcps;
}

/** Checks that every file is referenced, and every reference has a file. */
function checkReferences({ agents, dependencies, files }: TeamPackageManifest, packagePaths: ReadonlySet<string>) {
  const mcpPaths = dependencies.flatMap(({ path }) => path ?? []);
  const entries = agents.map(({ entry }) => entry);
  const skills = agents.flatMap((agent) => agent.skills);
  // The file list allows only three top folders here, so the last branch handles skills. It cuts a
  // path to its first two parts: "skills/aa/lib/run.mjs" becomes "skills/aa", which some agent
  // must reference.
  for (const { path } of files) {
    if (path.startsWith('mcps/')) demand(mcpPaths.includes(path), '存在未声明的 MCP 配置');
    else if (path.startsWith('agents/')) demand(entries.includes(path), '存在未声明的 Agent 入口');
    else demand(skills.includes(path.split('/', 2).join('/')), '存在未引用的 Skill 目录');
  }
  // The opposite direction. A skill counts as present only with its SKILL.md; other files in its
  // folder aren't enough.
  const isPresent = (path: string) => packagePaths.has(path);
  demand(mcpPaths.every(isPresent), '缺少包内 MCP 配置');
  demand(
    [...entries, ...skills.map((skill) => `${skill}/${SKILL_FILE}`)].every(isPresent),
    '缺少成员入口或 Skill 的 SKILL.md',
  );
}

/**
 * `form` needs one capture group for the name and no `g` flag, since `exec` would then start the
 * next call where the last match ended. Without a match, `isSlug` receives undefined.
 */
function namesSlug(value: unknown, form: RegExp): value is string {
  return typeof value === 'string' && isSlug(form.exec(value)?.[1]);
}
