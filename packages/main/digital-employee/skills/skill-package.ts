/*
 * Turns a skill's folder into one self-contained value that holds the entry's text, all packed
 * files as base64 and a hash over them. The walk collects files within the limits, then the entry
 * is validated, and the hash also supplies the default version. Any problem throws, so a caller
 * gets a whole package or none.
 */
import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { SkillPackage, SkillPackageFile, SkillSnapshot } from '@velmor/shared/digital-employee/employee';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import { SKILL_FILE } from '../../tools/skills/skill-folders.ts';
import { validateSkill } from '../../tools/skills/skill-validation.ts';

const MAX_FILES = 512;
const MAX_PACKAGE_BYTES = 8 * 1024 * 1024;
export const MAX_ENTRY_BYTES = 64 * 1024;

export type PackagedSkill = SkillSnapshot & { package: SkillPackage };

/** Reads all files of a skill's folder. Throws with a message for the user. */
export function readSkillPackage(
  folder: string,
  overrides: Partial<Pick<SkillSnapshot, 'id' | 'name' | 'version'>> = {},
): PackagedSkill {
  // `lstatSync` does not follow links, so a link to a folder is refused just like a missing path.
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('技能目录不合法');
  const files = readFiles(folder);
  const entry = files.find(({ path }) => path === SKILL_FILE);
  if (!entry) throw new Error('技能包缺少 SKILL.md');

  const instruction = Buffer.from(entry.base64, 'base64').toString();
  const skill = validateSkill(instruction, folder);
  if (!skill.ok) throw new Error(`技能格式不合法：${skill.message}`);
  if (skill.needsNameRepair) throw new Error('技能名称须与目录名一致');

  const { name, description } = skill;
  const hash = skillPackageHash(files);
  return {
    id: overrides.id ?? name,
    name: overrides.name ?? name,
    description,
    version: overrides.version ?? `sha256:${hash.slice(0, 12)}`,
    instruction,
    package: { name, hash, files },
  };
}

/** The hash depends on the order of the files. */
export function skillPackageHash(files: readonly SkillPackageFile[]): string {
  // Picks the fields in a fixed key order, so extra fields or another key order in a stored
  // package leave the hash unchanged.
  return sha256(JSON.stringify(files.map(({ path, base64, executable }) => ({ path, base64, executable }))));
}

function readFiles(root: string): SkillPackageFile[] {
  const files: SkillPackageFile[] = [];
  let total = 0;

  function walk(folder: string, prefix: string): void {
    // The order of `readdirSync` may differ between file systems, and the hash depends on it.
    for (const name of readdirSync(folder).sort()) {
      if (name.startsWith('.')) continue;
      const file = join(folder, name);
      const path = prefix + name;
      const found = lstatSync(file);
      if (found.isSymbolicLink()) throw new Error(`技能包不支持符号链接：${path}`);
      if (found.isDirectory()) {
        walk(file, `${path}/`);
        continue;
      }
      if (!found.isFile()) throw new Error(`技能包包含不支持的文件：${path}`);
      total += found.size;
      // Checked before the file is read, so an oversized one is never loaded. The 512th file still
      // passes, the 513th throws.
      if (total > MAX_PACKAGE_BYTES || files.length >= MAX_FILES) throw new Error('技能包超过 8 MiB 或 512 个文件');
      if (path === SKILL_FILE && found.size > MAX_ENTRY_BYTES) throw new Error('技能入口超过 64 KiB');
      files.push({ path, base64: readRegularFile(file).toString('base64'), executable: (found.mode & 0o111) !== 0 });
    }
  }

  walk(root, '');
  return files;
}
