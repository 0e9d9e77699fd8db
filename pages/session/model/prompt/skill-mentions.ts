/**
 * Finds every "/name" of a known skill that stands as a word of its own, and gives the text without them. Null when
 * the text mentions none.
 */
export function parseSkillMentions<Skill extends { name: string }>(
  text: string,
  skills: readonly Skill[],
): { skills: Skill[]; text: string } | null {
  // A name may hold a blank, so one name can be the first word of another.
  const candidates = skills.filter(({ name }) => name.trim() !== '').sort((a, b) => b.name.length - a.name.length);
  const mentioned: Skill[] = [];
  const pieces: string[] = [];
  let position = 0;
  for (const { index } of text.matchAll(/(?<!\S)\//g)) {
    if (index < position) continue;
    const skill = candidates.find(({ name }) => isWordAt(text, index + 1, name));
    if (!skill) continue;
    mentioned.push(skill);
    pieces.push(text.slice(position, index));
    position = index + 1 + skill.name.length;
  }
  if (mentioned.length === 0) return null;
  pieces.push(text.slice(position));
  const rest = pieces.reduce(joinAroundMention);
  return { skills: mentioned, text: rest.replace(/^\s*\n/, '').trimEnd() };
}

export function firstSkillMention<Skill extends { name: string }>(
  text: string,
  skills: readonly Skill[],
): { skill: Skill; text: string } | null {
  const mentions = parseSkillMentions(text, skills);
  const skill = mentions?.skills[0];
  return skill ? { skill, text: mentions.text } : null;
}

/** Closes the gap that a mention leaves in its line. All other blanks stay, because they may indent pasted code. */
function joinAroundMention(before: string, after: string): string {
  const isAtLineStart = before.slice(before.lastIndexOf('\n') + 1).trim() === '';
  if (isAtLineStart) return before + after.replace(/^[^\S\r\n]/, '');
  const next = after.replace(/^[^\S\r\n]+/, '');
  return before.trimEnd() + (/^\S/.test(next) ? ' ' : '') + next;
}

function isWordAt(text: string, start: number, word: string): boolean {
  return text.startsWith(word, start) && text.charAt(start + word.length).trim() === '';
}
