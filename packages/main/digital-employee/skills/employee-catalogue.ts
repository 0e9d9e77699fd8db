import { lstatSync, realpathSync } from 'node:fs';
import { join, sep } from 'node:path';
import type {
  CatalogSkill,
  EmployeeCapabilities,
  EmployeeTool,
  EmployeeWorkflow,
} from '@velmor/shared/digital-employee/employee';
import { namesIn } from '../../core/base/names-in.ts';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';
import { INSTALL_MARKER_FILE, SKILL_FILE } from '../../tools/skills/skill-folders.ts';
import { validateSkill } from '../../tools/skills/skill-validation.ts';
import { MAX_SKILLS, normalizeCapabilities } from './capability-rules.ts';
import { listTools, listWorkflows, officialSkills } from './role-catalogue.ts';
import { MAX_ENTRY_BYTES, type PackagedSkill, readSkillPackage } from './skill-package.ts';

const MAX_RECEIPT_BYTES = 2048;
const MAX_VERSION_LENGTH = 100;
/** The version of a skill that did not come from the hub. */
const UNVERSIONED = 'installed';

interface InstalledGlobalSkill {
  /** "global:" and the folder's name. */
  id: string;
  name: string;
  description: string;
  version: string;
  source: 'global';
  directory: string;
}

interface CapabilityCatalog {
  skills: CatalogSkill[];
  workflows: EmployeeWorkflow[];
  tools: EmployeeTool[];
  limits: { skillsPerEmployee: number };
}

/** The skills that employees can use on this machine, and the rules for the capabilities of one employee. */
export class EmployeeCatalogue {
  constructor(private readonly globalSkillRoots: () => string[]) {}

  /** When two folders have a skill of the same name, the earlier folder counts. A broken skill is left out. */
  listInstalledGlobalSkills(): InstalledGlobalSkill[] {
    const skills = new Map<string, InstalledGlobalSkill>();
    for (const root of this.globalSkillRoots()) {
      for (const name of namesIn(root)) {
        const skill = skills.has(name) ? null : readInstalledSkill(root, name);
        if (skill) skills.set(name, skill);
      }
    }
    return [...skills.values()];
  }

  isInstalled(id: string): boolean {
    return this.findInstalled(id) !== undefined;
  }

  /** Null for a skill that is not installed. Throws for an installed one whose folder breaks the rules of packages. */
  findSkill(id: string): PackagedSkill | null {
    const official = officialSkills.get(id);
    const installed = this.findInstalled(id);
    if (!installed) return null;
    const version = installed.version === UNVERSIONED ? undefined : installed.version;
    return readSkillPackage(installed.directory, { id, name: official?.name, version });
  }

  listCatalogSkills(): CatalogSkill[] {
    const installed = this.listInstalledGlobalSkills();
    const official = [...officialSkills.values()]
      // The skill of a workflow is added with the workflow, so it is not offered by itself.
      .filter(({ id }) => !listWorkflows().some(({ skill }) => skill === id))
      .map(({ id, name, description }): CatalogSkill => {
        const found = installed.find((skill) => skill.name === id);
        return { id, name, description, version: found?.version ?? '', source: 'official', installed: !!found };
      });
    const others = installed
      .filter(({ name }) => !officialSkills.has(name))
      .map(({ id, name, description, version, source }) => ({
        id,
        name,
        description,
        version,
        source,
        installed: true,
      }));
    return [...official, ...others];
  }

  listCapabilityCatalog(): CapabilityCatalog {
    return {
      skills: this.listCatalogSkills(),
      workflows: listWorkflows(),
      tools: listTools(),
      limits: { skillsPerEmployee: MAX_SKILLS },
    };
  }

  /** @param checkInstalled Off for a listing, which must not fail because a skill was removed. */
  normalizeCapabilities(capabilities: unknown, roleId: string, checkInstalled = true): EmployeeCapabilities {
    const isAvailable = (id: string) => officialSkills.has(id) || this.isInstalled(id);
    return normalizeCapabilities(capabilities, roleId, checkInstalled ? isAvailable : undefined);
  }

  /** Reads only this skill, because feedback and imports build the context of many items in a row. */
  private findInstalled(id: string): InstalledGlobalSkill | undefined {
    const name = officialSkills.has(id) ? id : /^global:(.+)/.exec(id)?.[1];
    if (name === undefined) return undefined;
    for (const root of this.globalSkillRoots()) {
      const skill = readInstalledSkill(root, name);
      if (skill) return skill;
    }
    return undefined;
  }
}

function readInstalledSkill(root: string, name: string): InstalledGlobalSkill | null {
  try {
    const directory = join(root, name);
    if (name.startsWith('.') || !lstatSync(directory).isDirectory()) return null;
    const entry = join(directory, SKILL_FILE);
    if (!isPlainFile(entry, MAX_ENTRY_BYTES) || !realpathSync(entry).startsWith(realpathSync(root) + sep)) return null;
    const skill = validateSkill(readRegularFile(entry).toString(), directory);
    if (!skill.ok || skill.name !== name || skill.needsNameRepair) return null;
    const version = versionInReceipt(directory, name) ?? UNVERSIONED;
    return { id: `global:${name}`, name, description: skill.description, version, source: 'global', directory };
  } catch {
    return null;
  }
}

function versionInReceipt(directory: string, folderName: string): string | undefined {
  const file = join(directory, INSTALL_MARKER_FILE);
  if (!isPlainFile(file, MAX_RECEIPT_BYTES)) return undefined;
  const { slug, version } = readFieldsOrNone(file);
  const isVersion = typeof version === 'string' && version.trim() !== '' && version.length < MAX_VERSION_LENGTH;
  return slug === folderName && isVersion ? version : undefined;
}

function isPlainFile(path: string, maxBytes: number): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isFile() === true && found.size <= maxBytes;
}
