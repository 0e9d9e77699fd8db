import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { AGENT_FOLDER, agentPath } from '../../agent-config/files/agent-folder.ts';

export const SKILL_FILE = 'SKILL.md';
export const INSTALL_MARKER_FILE = '.velmor-install.json';

/** The content of `INSTALL_MARKER_FILE` in a skill that came from the hub. */
export interface SkillInstallMarker {
  slug: string;
  version: string;
  /** Of the files as they were installed. Older markers have none. */
  digest?: string;
}

export type SkillPaths = Readonly<Record<'userData' | 'home', string>>;

/** The folders in which the agent finds skills for every workspace. New ones go into the first. */
export function globalSkillRoots({ userData, home }: SkillPaths): [string, string] {
  const agentHome = join(userData, 'velmor-data', 'velmor-dev-data', 'home');
  const base = existsSync(agentHome) ? agentHome : home;
  return [join(base, AGENT_FOLDER, 'skills'), join(base, '.claude', 'skills')];
}

/** Throws when a link leads there: a cloned project could point it at any folder of the user. */
export function workspaceSkillsFolder(workspacePath: string): string {
  if (!isAbsolute(workspacePath)) throw new Error('工作区路径无效');
  return agentPath(workspacePath, 'skills');
}

/** A folder of this name beside a skill marks the skill as switched off. */
export function disabledMarkerOf(skillsFolder: string, slug: string): string {
  return join(skillsFolder, `.disabled_${slug}`);
}

export function withSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}
