import { rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isTaken } from '../../agent-config/files/agent-folder.ts';
import { withSlashes, workspaceSkillsFolder } from './skill-folders.ts';

/** A skill's folder is directly in a skills folder, or in a group there. */
const SKILL_FILE_PATH = /\/skills\/([^/]+\/){1,2}SKILL\.md$/i;

export function deleteGlobalSkill(skillsFolder: string, name: string): Promise<void> {
  return deleteNamedSkill(skillsFolder, name, 'skill directory not found');
}

export async function deleteWorkspaceSkill(workspacePath: string, name: string): Promise<void> {
  const skillsFolder = workspaceSkillsFolder(workspacePath);
  await deleteNamedSkill(skillsFolder, name, `skill not found: ${join(skillsFolder, name)}`);
}

/** @param path Of the skill's "SKILL.md". */
export async function deleteSkillByPath(path: string): Promise<void> {
  const file = resolve(path);
  if (!SKILL_FILE_PATH.test(withSlashes(file))) throw new Error(`invalid skill path: ${path}`);
  await deleteFolder(dirname(file), `path not found: ${dirname(file)}`);
}

async function deleteNamedSkill(skillsFolder: string, name: string, notFound: string): Promise<void> {
  if (['', '.', '..'].includes(name) || /[/\\]/.test(name)) throw new Error(notFound);
  await deleteFolder(join(skillsFolder, name), notFound);
}

/** If the skill is a link, only the link is deleted. */
async function deleteFolder(folder: string, notFound: string): Promise<void> {
  if (!isTaken(folder)) throw new Error(notFound);
  await rm(folder, { recursive: true, force: true });
}
