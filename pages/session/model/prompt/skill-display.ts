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
  return skills.map((skill) => {
    if (!skill.path || !entries[skill.path]) return skill;
    const { displayName, descriptionZh, fromHub } = fieldsOf(entries[skill.path]);
    return {
      ...skill,
      displayName: skill.displayName || textOrNone(displayName),
      descriptionZh: skill.descriptionZh || textOrNone(descriptionZh),
      ...(fromHub === true && { fromHub }),
    };
  });
}
