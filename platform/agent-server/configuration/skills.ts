/*
 * Looks through the skill and command folders of a workspace and of the home folder, and describes
 * each Markdown file found from its front matter. Folders are listed anew on each call, but the
 * parsed files stay in two caches until they change or forget is called. A file that cannot be
 * read is skipped without an error.
 */
import { basename, join } from 'node:path';
import type { Command, Skill } from './configuration-contract.ts';
import { FileCache, visibleNames } from './file-cache.ts';
import { frontMatterText, splitFrontMatter } from './front-matter.ts';

/**
 * The order matters: within one root, a skill in the first folder wins over one of the same name
 * in the second.
 */
const SKILL_FOLDERS = [join('.zarn', 'skills'), join('.claude', 'skills')];

/** Finds skills and commands, which are Markdown files with front matter. */
export class SkillFinder {
  private readonly descriptions = new FileCache(describe);
  private readonly commandFiles = new FileCache((text) => ({
    description: describe(text).description,
    body: splitFrontMatter(text).body.trim(),
  }));

  constructor(private readonly home: string) {}

  /** When two skills have the same name, the workspace's one is used. */
  skills(workspace: string | undefined, includeGlobal: boolean): Skill[] {
    const found = [
      ...(workspace === undefined ? [] : this.below(workspace, 'project')),
      ...(includeGlobal ? this.below(this.home, 'global') : []),
    ];
    const byName = new Map<string, Skill>();
    // The first one found is kept, so this relies on the workspace's skills coming before the
    // global ones above.
    for (const skill of found) if (!byName.has(skill.name)) byName.set(skill.name, skill);
    return [...byName.values()];
  }

  commands(workspace: string): Command[] {
    const folder = join(workspace, '.zarn', 'commands');
    return visibleNames(folder).flatMap((file) => {
      // The cached value is an object, so even an empty file gives a command; a missing file, or
      // one whose real path leaves the workspace, gives none.
      const command = file.endsWith('.md') && this.commandFiles.readInside(workspace, join(folder, file));
      return command ? [{ name: basename(file, '.md'), ...command }] : [];
    });
  }

  forget(): void {
    this.descriptions.clear();
    this.commandFiles.clear();
  }

  private below(root: string, scope: Skill['scope']): Skill[] {
    // The user's own skills may be links to any folder. Skills of a workspace must be inside it.
    const border = scope === 'project' ? root : undefined;
    // Returns undefined, not an empty list, when SKILL.md gives nothing, which makes the caller
    // try the subfolders. This goes one level down: "group/one/SKILL.md" is found,
    // "group/sub/one/SKILL.md" is not.
    const skillIn = (folder: string): Skill[] | undefined => {
      const path = join(folder, 'SKILL.md');
      const described = this.descriptions.readInside(border, path);
      return described && [{ name: basename(folder), path, scope, ...described }];
    };
    // A folder without a SKILL.md may be a group of skills.
    return SKILL_FOLDERS.flatMap((skills) => visiblePaths(join(root, skills))).flatMap(
      (folder) => skillIn(folder) ?? visiblePaths(folder).flatMap((member) => skillIn(member) ?? []),
    );
  }
}

function visiblePaths(folder: string): string[] {
  return visibleNames(folder).map((name) => join(folder, name));
}

function describe(text: string): Omit<Skill, 'name' | 'path' | 'scope'> {
  const { block } = splitFrontMatter(text);
  return {
    description: frontMatterText(block, 'description') ?? '',
    displayName: frontMatterText(block, 'display_name') ?? frontMatterText(block, 'displayName'),
    descriptionZh: frontMatterText(block, 'description_zh'),
    trigger: frontMatterText(block, 'trigger'),
  };
}
