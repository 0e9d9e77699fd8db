import { existsSync, lstatSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectSkill } from '@velmor/shared/digital-employee/employee-context';
import { messageOf } from '../../core/base/error-message.ts';
import { namesIn } from '../../core/base/names-in.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { SKILL_FILE } from '../../tools/skills/skill-folders.ts';
import { readSkillPackage } from '../skills/skill-package.ts';

/** Of two skills with one name, the one in the first folder counts. */
const SKILL_FOLDERS = ['.zarn/skills', '.claude/skills'];
/** Each is stored with the work item and described in its prompt. */
const MAX_SKILLS = 100;

/** The skills that a project brings along. What is wrong with one adds a warning and leaves it out. */
export function scanProjectSkills(projectPath: string | null | undefined, warnings: string[]): ProjectSkill[] {
  if (!projectPath) return [];
  const skills = new Map<string, ProjectSkill>();
  for (const folder of SKILL_FOLDERS.filter((each) => existsSync(join(projectPath, each)))) {
    const root = join(projectPath, folder);
    if (pathInside(realpathSync(projectPath), realpathSync(root)) === null) {
      warnings.push(`项目技能目录超出项目范围：${folder}`);
      continue;
    }
    for (const name of namesIn(root)) {
      const directory = join(root, name);
      const path = join(directory, SKILL_FILE);
      if (name.startsWith('.') || !existsSync(path) || !statSync(directory).isDirectory()) continue;
      if (lstatSync(path).isSymbolicLink() || pathInside(realpathSync(root), realpathSync(path)) === null) {
        warnings.push(`项目技能路径不合法：${folder}/${name}`);
      } else if (skills.has(name)) {
        warnings.push(`忽略同名项目技能：${folder}/${name}，优先使用 .zarn/skills`);
      } else if (skills.size >= MAX_SKILLS) {
        warnings.push(`项目技能超过 ${MAX_SKILLS} 项，其余未加载`);
        return [...skills.values()];
      } else {
        try {
          const skill = readSkillPackage(directory);
          skills.set(name, { name, path, instruction: skill.instruction, skill });
        } catch (error) {
          warnings.push(`跳过项目技能 ${name}：${messageOf(error)}`);
        }
      }
    }
  }
  return [...skills.values()];
}
