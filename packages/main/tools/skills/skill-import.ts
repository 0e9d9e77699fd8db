/*
 * Brings a skill folder from the user's disk into a skills folder. SKILL.md is read, decoded and
 * validated first, and a refusal returns before anything is written. If a skill of that name is
 * installed, its files are compared with the new ones, and only then does the placement build the
 * folder: the source's files, then the installed ones that the source lacks, then the repaired
 * SKILL.md. When source and target are the same folder, nothing is copied and at most SKILL.md is
 * rewritten.
 */
import { isUtf8 } from 'node:buffer';
import { existsSync, lstatSync, readFileSync, readlinkSync, realpathSync, statSync, symlinkSync } from 'node:fs';
import { cp, rm } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import type { ActionResult } from '@velmor/shared/action-message';
import {
  type ImportedSkill,
  OWN_SKILL_IN_PLACE,
  type SkillImportConflict,
  type SkillImportRefusal,
} from '@velmor/shared/actions/skill';
import { decodeText } from '@velmor/shared/text-encoding';
import { isTaken } from '../../agent-config/files/agent-folder.ts';
import { writeIfChanged } from '../../agent-config/files/config-file.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { INSTALL_MARKER_FILE, SKILL_FILE } from './skill-folders.ts';
import { filesIn, holdsOwnContent } from './skill-origin.ts';
import type { SkillPlacement } from './skill-placement.ts';
import { validateSkill } from './skill-validation.ts';

export type ImportResult = ActionResult<ImportedSkill | SkillImportRefusal | SkillImportConflict>;

/** Copies a skill's folder over the one of its name in `skillsFolder`, whose other files stay. */
export async function importSkill(
  { sourcePath, repairName, replaceOwn }: { sourcePath: string; repairName: boolean; replaceOwn: boolean },
  skillsFolder: string,
  placement: SkillPlacement,
): Promise<ImportResult> {
  const source = resolve(sourcePath);
  if (!sourcePath || !statOf(source)?.isDirectory()) return { code: 404, msg: 'Skill folder not found', data: null };
  const skillFile = join(source, SKILL_FILE);
  if (!statOf(skillFile)?.isFile()) return { code: 422, msg: 'SKILL.md not found in selected folder', data: null };

  const bytes = readRegularFile(skillFile);
  const text = isUtf8(bytes) ? bytes.toString() : decodeText(bytes);
  // The agent reads only UTF-8, and some Windows editors save as GBK or UTF-16.
  const isConverted = !isUtf8(bytes) && !text.includes('\uFFFD');
  // The resolved path is passed, so that a source given as "." is still checked under its folder's
  // actual name.
  const skill = validateSkill(text, source);
  const { folderName } = skill;
  if (!skill.ok) {
    const { code: reason, message, canRepair, frontmatterName } = skill;
    return { code: 422, msg: message, data: { reason, canRepair, folderName, frontmatterName } };
  }
  const repaired = skill.needsNameRepair;
  // The first call answers 409 with both names and writes nothing; the same call with `repairName`
  // set then goes through.
  if (repaired && !repairName) {
    const data = { reason: 'name_mismatch', canRepair: true, folderName, frontmatterName: skill.sourceName } as const;
    return { code: 409, msg: `Skill name does not match folder name: ${folderName}`, data };
  }

  const targetPath = join(skillsFolder, folderName);
  const installed = existsSync(targetPath) ? realpathSync(targetPath) : null;
  // A conversion alone needs the write too: with a correct name, `repairedContent` is simply the
  // decoded text, and it has to replace the bytes in the old encoding.
  const repairIn = (folder: string) =>
    (repaired || isConverted) && writeIfChanged(join(folder, SKILL_FILE), skill.repairedContent);
  // Real paths are compared because the installed entry may be a link to the source. Such a folder
  // is repaired where it is, not swapped for a copy of itself.
  if (installed === realpathSync(source)) repairIn(targetPath);
  else {
    if (installed && !replaceOwn && (await replacesOwnFile(installed, source, skill.repairedContent))) {
      const msg = `A skill named ${folderName} with other files is already installed`;
      return { code: OWN_SKILL_IN_PLACE, msg, data: { ownSkill: folderName } };
    }
    await placement.place(skillsFolder, folderName, async (folder) => {
      // Given a source that is itself a link, the filter in `copySkill` would recreate the link
      // instead of copying the folder, hence the real path.
      await copySkill(realpathSync(source), folder);
      if (installed) await copyMissingFiles(installed, folder);
      // The text is the user's now, even if either folder came from the hub.
      await rm(join(folder, INSTALL_MARKER_FILE), { force: true });
      // Comes after the copy, which brings SKILL.md in the source's form.
      repairIn(folder);
    });
  }
  const msg = repaired ? 'Skill imported and repaired' : 'Skill imported';
  return { code: 0, msg, data: { name: folderName, targetPath, repaired } };
}

/** Whether the copy would change a file that only the installed skill has in this form. */
async function replacesOwnFile(installed: string, source: string, skillText: string): Promise<boolean> {
  if (!(await holdsOwnContent(installed))) return false;
  return (await filesIn(source)).some((path) => {
    const name = relative(source, path);
    const present = join(installed, name);
    // Only a file on both sides can lose its content. One that just the installed skill has is
    // carried over by `copyMissingFiles`.
    if (!statOf(path)?.isFile() || !statOf(present)?.isFile()) return false;
    // Compared in its repaired form, so that importing the same misnamed skill twice is no
    // conflict.
    const text = name === SKILL_FILE ? Buffer.from(skillText) : readFileSync(path);
    return !text.equals(readFileSync(present));
  });
}

/** A link inside the skill leads to the copied file. One that leads out of the skill still leads to the same place. */
function copySkill(from: string, to: string): Promise<void> {
  const filter = (source: string, target: string) => {
    if (!lstatSync(source).isSymbolicLink()) return true;
    // In `/a/skill`, a link to `../shared` means `/a/shared`. Copied verbatim, it would point
    // beside the new folder, so it is created here with the absolute path, and `false` keeps `cp`
    // from copying it too.
    const goal = resolve(dirname(source), readlinkSync(source));
    if (pathInside(from, goal) !== null) return true;
    symlinkSync(goal, target);
    return false;
  };
  return cp(from, to, { recursive: true, verbatimSymlinks: true, filter });
}

/** Replaces nothing, and follows no link on either side. */
function copyMissingFiles(from: string, to: string): Promise<void> {
  // A folder on both sides must still be entered: with `notes/` in each, a missing `notes/own.md`
  // is copied while an existing `notes/a.md` stays.
  const filter = (source: string, target: string) =>
    !isTaken(target) || [source, target].every((path) => lstatSync(path).isDirectory());
  return cp(from, to, { recursive: true, verbatimSymlinks: true, filter });
}

/**
 * Follows links, so a link whose goal is gone counts as absent.
 */
function statOf(path: string) {
  return existsSync(path) ? statSync(path) : undefined;
}
