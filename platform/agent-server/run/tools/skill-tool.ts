/*
 * Hands the model the text of a configured skill, after permission, together with the folder that
 * its relative paths start from.
 */
import { dirname } from 'node:path';
import * as z from 'zod';
import { locate, permit } from '../permissions/permits.ts';
import { readPlainFile } from './files/file-content.ts';
import { defineTool } from './tool.ts';

const MAX_SKILL_BYTES = 1024 * 1024;

export const skillTool = defineTool({
  name: 'skill',
  permission: 'skill',
  concurrent: true,
  isOffered: ({ configuration }) => configuration.skills.length > 0,
  description: 'Loads the instructions of one of the listed skills. Follow them for the task at hand.',
  input: z.object({ name: z.string().describe('The name of the skill') }),
  async run({ name }, scope) {
    // The lookup comes before the permission, so the user is never asked about a name that does
    // not exist.
    const skill = scope.configuration.skills.find((one) => one.name === name);
    if (!skill) throw new Error(`There is no skill "${name}"`);
    await permit(scope, 'skill', name);
    // Read at each call, so a changed file takes effect without a new configuration.
    const text = readPlainFile(locate(scope, skill.path), MAX_SKILL_BYTES).toString();
    return { output: `Folder of this skill, where its relative paths start: ${dirname(skill.path)}\n\n${text}` };
  },
});
