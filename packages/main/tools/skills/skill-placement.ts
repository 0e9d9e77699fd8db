import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isTaken } from '../../agent-config/files/agent-folder.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';

/** The agent does not look into folders whose names begin with a dot. */
const WORKING_PREFIX = '.skill-install-';
const TARGET_NOTE = 'target.json';

/** Puts skills into their folders whole: the agent finds the old version or the new one, never a part of either. */
export class SkillPlacement {
  private readonly active = new Set<string>();

  constructor(private readonly log: Logger) {}

  /** @param build Creates the folder that it is given, with the skill's files. */
  async place(skillsFolder: string, name: string, build: (folder: string) => Promise<void>): Promise<void> {
    mkdirSync(skillsFolder, { recursive: true });
    await this.recover(skillsFolder);
    const working = mkdtempSync(join(skillsFolder, WORKING_PREFIX));
    this.active.add(basename(working));
    try {
      writeFileSync(join(working, TARGET_NOTE), JSON.stringify({ name }));
      await build(join(working, 'new'));
      swapIn(working, join(skillsFolder, name));
    } catch (error) {
      if (await this.close(working, skillsFolder)) throw error;
      throw new Error(`安装失败，原技能备份保留在 ${working}`, { cause: error });
    } finally {
      this.active.delete(basename(working));
    }
    await this.close(working, skillsFolder);
  }

  /** Cleans up after installs that a crash has cut short. */
  async recover(skillsFolder: string): Promise<void> {
    if (!existsSync(skillsFolder)) return;
    const left = readdirSync(skillsFolder, { withFileTypes: true }).filter(
      (entry) => entry.isDirectory() && entry.name.startsWith(WORKING_PREFIX) && !this.active.has(entry.name),
    );
    for (const { name } of left) await this.close(join(skillsFolder, name), skillsFolder);
  }

  /** Puts back a version that nothing has replaced, then removes the working folder. False: it still holds that version. */
  private async close(working: string, skillsFolder: string): Promise<boolean> {
    const target = join(skillsFolder, basename(firstText(readFieldsOrNone(join(working, TARGET_NOTE)).name)));
    const previous = join(working, 'previous');
    // While "new" is there, the second rename of `swapIn` has not happened.
    if (isTaken(previous) && isTaken(join(working, 'new'))) {
      try {
        renameSync(previous, target);
      } catch (error) {
        this.log.error(`[SkillManager] Cannot restore ${previous}:`, error);
        return false;
      }
    }
    await rm(working, { recursive: true, force: true }).catch((error) =>
      this.log.warn(`[SkillManager] Cannot remove ${working}:`, error),
    );
    return true;
  }
}

function swapIn(working: string, target: string): void {
  if (isTaken(target)) renameSync(target, join(working, 'previous'));
  renameSync(join(working, 'new'), target);
}
