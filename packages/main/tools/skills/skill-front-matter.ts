import { isUtf8 } from 'node:buffer';
import { existsSync, lstatSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import type { SkillDisplayMetadata } from '@velmor/shared/actions/skill';
import { writeIfChanged } from '../../agent-config/files/config-file.ts';
import { textsOf } from '../../core/base/json-texts.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { isQuoted, rawValueOf, splitFrontMatter } from './front-matter.ts';
import { INSTALL_MARKER_FILE, SKILL_FILE, withSlashes } from './skill-folders.ts';

const MAX_PATHS = 500;
const SKILL_FOLDERS = ['/.zarn/skills/', '/.claude/skills/', '/.config/zarn/skills/'];
const CHINESE = /[\u3400-\u9fff]/;

/**
 * The metadata of those paths that name a "SKILL.md" in a skills folder, by the path as it was given.
 * @param globalFolder The folder of the user's own skills. Those of a project are shared with others, by git for example, and
 * stay as they are.
 */
export function displayMetadataOf(paths: unknown, globalFolder: string): Record<string, SkillDisplayMetadata> {
  const accepted = textsOf(Array.isArray(paths) && paths.slice(0, MAX_PATHS)).filter(isSkillFile);
  return Object.fromEntries(
    accepted.map((path) => [
      path,
      { ...readSkillFrontMatter(resolve(path), globalFolder), ...(isFromHub(path) && { fromHub: true }) },
    ]),
  );
}

/** What the pages show of a skill. A Chinese heading is written into the user's file as its display name, once. */
function readSkillFrontMatter(path: string, globalFolder: string): SkillDisplayMetadata {
  const bytes = readSkillFile(path);
  const pieces = splitFrontMatter(bytes.toString());
  if (!pieces) return {};
  const { opening, block, rest, body } = pieces;
  const displayName = textOf(block, 'display_name') ?? textOf(block, 'displayName');
  const heading = /^#[ \t]+(\S.*)$/m.exec(body)?.[1]?.trimEnd();
  const isOwn = pathInside(globalFolder, path) !== null;
  if (isOwn && !displayName && heading && CHINESE.test(heading) && isUtf8(bytes)) {
    const lineEnd = rest.startsWith('\r') ? '\r\n' : '\n';
    // A second line with the same key would make the block invalid YAML.
    const others = block.replace(/(^|\r?\n)display_name[ \t]*:[ \t]*(""|'')?[ \t]*$/m, '');
    repair(path, `${opening}${others}${lineEnd}display_name: ${JSON.stringify(heading)}${rest}`);
  }
  return { displayName: displayName ?? heading, descriptionZh: textOf(block, 'description_zh') };
}

function isSkillFile(path: string): boolean {
  const resolved = withSlashes(resolve(path));
  return (
    basename(path).toLowerCase() === SKILL_FILE.toLowerCase() &&
    SKILL_FOLDERS.some((folder) => resolved.includes(folder))
  );
}

/** Empty for a file that cannot be read. */
function readSkillFile(path: string): Buffer {
  try {
    return readRegularFile(path);
  } catch {
    return Buffer.alloc(0);
  }
}

function textOf(block: string, key: string): string | undefined {
  const value = rawValueOf(block, key) ?? '';
  const bare = isQuoted(value, '"') || isQuoted(value, "'") ? value.slice(1, -1) : value;
  return bare.replaceAll('\\"', '"').replaceAll("''", "'") || undefined;
}

function isFromHub(path: string): boolean {
  return existsSync(join(dirname(path), INSTALL_MARKER_FILE));
}

/** A skill from the hub stays as it was verified, and a link may lead to a file that is no skill of ours. */
function repair(path: string, content: string): void {
  try {
    if (!isFromHub(path) && lstatSync(path).isFile()) writeIfChanged(path, content);
  } catch {
    // A read-only skill is still shown under its heading.
  }
}
