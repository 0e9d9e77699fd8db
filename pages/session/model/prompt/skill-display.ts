import { fieldsOf } from '@velmor/shared/is-record';
import { textOrNone } from '../../../shell/base/text-values.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

interface SkillDisplay {
  displayName?: string;
  descriptionZh?: string;
  fromHub?: boolean;
}

/** Adds the display names and Chinese descriptions from the skill files. A skill without them is not changed. */
export async function enrichSkillDisplayMetadata<Skill extends SkillDisplay & { path?: string }>(
  skills: readonly Skill[],
): Promise<(Skill & SkillDisplay)[]> {
  const paths = skills.flatMap(({ path }) => path || []);
  if (paths.length === 0) return [...skills];
  const answer = await callHost('skill:getDisplayMetadata', { paths }, SILENT).catch(() => null);
  const entries = fieldsOf(answer?.data);
  const named = skills.map((skill): Skill & SkillDisplay => {
    if (!skill.path || !entries[skill.path]) return skill;
    const { displayName, descriptionZh, fromHub } = fieldsOf(entries[skill.path]);
    return {
      ...skill,
      displayName: skill.displayName || textOrNone(displayName),
      descriptionZh: skill.descriptionZh || textOrNone(descriptionZh),
      ...(fromHub === true && { fromHub }),
    };
  });
  return withoutSharedNames(named);
}

/** The display name may be the first heading, which can be the same in many skills. These are known by their names. */
function withoutSharedNames<Skill extends SkillDisplay>(skills: Skill[]): Skill[] {
  const names = skills.map(({ displayName }) => displayName);
  const isShared = (name?: string) => name !== undefined && names.indexOf(name) !== names.lastIndexOf(name);
  return skills.map((skill) => (isShared(skill.displayName) ? { ...skill, displayName: undefined } : skill));
}
