import { randomUUID } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SkillPackage, SkillPackageFile, SkillSnapshot } from '@velmor/shared/digital-employee/employee';
import { SKILL_FILE } from '../../tools/skills/skill-folders.ts';
import { skillPackageHash } from './skill-package.ts';

const SHOWN_DESCRIPTION_LENGTH = 512;
const PRIVATE_FOLDER = { recursive: true, mode: 0o700 } as const;

/**
 * Read-only copies of skills outside all projects. Each lies in a folder that is named after its content. Every use
 * compares the copy with its package, because any program of the user can change it.
 */
export class SkillSnapshots {
  /** @param root The folder of all copies, which `skillSnapshotRoot` names. */
  constructor(readonly root: string) {}

  /** What a prompt says about a skill. The agent reads the rest when it needs it. */
  skillPromptBlock(skill: SkillSnapshot): string {
    const title = `【${skill.name} ${skill.version}】`;
    if (!skill.package) return title + skill.instruction;
    return [
      title,
      `适用条件：${skill.description.slice(0, SHOWN_DESCRIPTION_LENGTH)}`,
      `技能入口：${JSON.stringify(this.materializeSkillSnapshot(skill))}`,
    ].join('\n');
  }

  /** Returns the path of the copy's "SKILL.md". */
  materializeSkillSnapshot(skill: Pick<SkillSnapshot, 'package'>): string {
    const content = verified(skill.package);
    const folder = join(this.root, `${content.name}-${content.hash}`);
    if (!isIntact(folder, content.files)) this.write(folder, content.files);
    return join(folder, SKILL_FILE);
  }

  private write(folder: string, files: SkillPackageFile[]): void {
    mkdirSync(this.root, PRIVATE_FOLDER);
    const staging = join(this.root, `.staging-${randomUUID()}`);
    try {
      for (const file of files) {
        const path = join(staging, file.path);
        mkdirSync(dirname(path), PRIVATE_FOLDER);
        writeFileSync(path, Buffer.from(file.base64, 'base64'), { flag: 'wx' });
        // `chmod`, because the process's umask would remove bits from the mode of `writeFileSync`.
        chmodSync(path, file.executable ? 0o500 : 0o400);
      }
      rmSync(folder, { recursive: true, force: true });
      renameSync(staging, folder);
    } finally {
      rmSync(staging, { recursive: true, force: true });
    }
  }
}

/** Checks a package before it is written to disk: it comes from the database. */
function verified(content: SkillPackage | undefined): SkillPackage {
  const isWhole =
    content !== undefined &&
    /^[a-z0-9]+(-[a-z0-9]+)*$/.test(content.name) &&
    /^[0-9a-f]{64}$/.test(content.hash) &&
    content.hash === skillPackageHash(content.files);
  if (!isWhole) throw new Error('技能快照校验失败');
  const paths = content.files.map(({ path }) => path);
  if (!paths.every(isInnerPath) || new Set(paths).size < paths.length) throw new Error('技能快照文件路径不合法');
  if (!paths.includes(SKILL_FILE)) throw new Error('技能快照缺少入口');
  return content;
}

function isInnerPath(path: string): boolean {
  return !/[\\:\0]/.test(path) && path.split('/').every((segment) => !['', '.', '..'].includes(segment));
}

function isIntact(folder: string, files: SkillPackageFile[]): boolean {
  try {
    const found = filesBelow(folder);
    return found.length === files.length && files.every((file) => found.includes(file.path) && isSame(folder, file));
  } catch {
    // A file is missing, or the folder was changed so that it cannot be read.
    return false;
  }
}

/** Throws at anything but folders and regular files. */
function filesBelow(folder: string, prefix = ''): string[] {
  if (!lstatSync(folder).isDirectory()) throw new Error(`${folder} is no folder`);
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? prefix + entry.name : filesBelow(join(folder, entry.name), `${prefix}${entry.name}/`),
  );
}

function isSame(folder: string, { path, base64, executable }: SkillPackageFile): boolean {
  const file = join(folder, path);
  const { mode } = lstatSync(file);
  return (
    (mode & 0o222) === 0 &&
    ((mode & 0o111) !== 0) === executable &&
    readFileSync(file).equals(Buffer.from(base64, 'base64'))
  );
}
