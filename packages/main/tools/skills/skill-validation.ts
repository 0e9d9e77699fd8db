/*
 * Checks the text of a SKILL.md against the name of its folder and prepares the text to be stored.
 * The folder name is tested first, then the front matter, then the description, and the first
 * failure decides the refusal. The folder's name wins over the one in the text, so a difference
 * only leads to a second, corrected text beside the original. Nothing is written here.
 */
import { basename } from 'node:path';
import { isQuoted, rawValueOf, type SkillFrontMatter, splitFrontMatter } from './front-matter.ts';

interface RefusedSkill {
  ok: false;
  code: 'invalid_folder_name' | 'invalid_frontmatter' | 'missing_description';
  message: string;
  folderName: string;
  frontmatterName?: string;
  canRepair: false;
}

interface AcceptedSkill {
  ok: true;
  folderName: string;
  /** Always the folder's name. */
  name: string;
  /** The name that the front matter gives. */
  sourceName?: string;
  description: string;
  content: string;
  /** The content with the folder's name as its `name`. */
  repairedContent: string;
  needsNameRepair: boolean;
}

export type SkillValidation = RefusedSkill | AcceptedSkill;

/**
 * `pdf-tools` and `a1` pass; `PDF`, `a--b` and `-a` do not.
 */
const KEBAB_CASE = /^[a-z0-9]+(-[a-z0-9]+)*$/;

/** Checks the text of a "SKILL.md". A wrong `name` is no refusal, because it can be repaired. */
export function validateSkill(content: string, folderPath: string): SkillValidation {
  const folderName = basename(folderPath.trim());
  const refusal = { ok: false, folderName, canRepair: false } as const;
  if (!KEBAB_CASE.test(folderName)) {
    const message = `Skill folder name must be kebab-case: ${folderName || '(empty)'}`;
    return { ...refusal, code: 'invalid_folder_name', message };
  }
  const pieces = splitFrontMatter(content);
  if (!pieces) {
    return {
      ...refusal,
      code: 'invalid_frontmatter',
      message: 'SKILL.md must start with a closed YAML frontmatter block',
    };
  }
  const sourceName = unquoted(rawValueOf(pieces.block, 'name'));
  const description = unquoted(rawValueOf(pieces.block, 'description'));
  if (!description?.trim()) {
    const message = 'SKILL.md frontmatter is missing description';
    return { ...refusal, code: 'missing_description', message, frontmatterName: sourceName };
  }
  // A missing `name` is a mismatch too, and the repair then adds the line.
  const needsNameRepair = sourceName?.trim() !== folderName;
  const repairedContent = needsNameRepair ? withName(pieces, folderName) : content;
  return { ok: true, folderName, name: folderName, sourceName, description, content, repairedContent, needsNameRepair };
}

function unquoted(value: string | undefined): string | undefined {
  if (value && isQuoted(value, "'")) return value.slice(1, -1).replaceAll("''", "'");
  // A plain value is returned as it stands; only a double-quoted one goes on to have its escapes
  // resolved.
  if (!value || !isQuoted(value, '"')) return value;
  try {
    return JSON.parse(value);
  } catch {
    // YAML allows escapes that JSON does not.
    return value.slice(1, -1);
  }
}

function withName({ opening, block, rest }: SkillFrontMatter, name: string): string {
  const nameLine = `name: ${JSON.stringify(name)}`;
  const lines = block.split(/\r?\n/);
  // Ignoring case, `Name: x` is replaced and not joined by a second key. An indented `name:`
  // belongs to a nested map and does not match.
  const index = lines.findIndex((line) => /^name\s*:/i.test(line));
  // Without a name line, the new one goes to the top of the block, where it cannot land inside a
  // nested or multi-line value.
  return opening + (index < 0 ? [nameLine, ...lines] : lines.with(index, nameLine)).join('\n') + rest;
}
