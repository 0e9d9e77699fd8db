/*
 * Keeps a list of installed skills in step with the function that fetches it, and deletes single
 * skills after a confirmation. A changed list function makes a new reload, whose effect then runs
 * it, so callers must memoize the function. Deleting goes from askToRemove through the confirm
 * dialog to remove, which reloads the list at the end.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { enrichSkillDisplayMetadata } from '../../session/model/prompt/skill-display.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { deleteSkillByPath } from '../model/skills/skill-client.ts';
import { type InstalledSkill, skillTitle } from '../model/skills/skill-records.ts';

export type InstalledSkills = ReturnType<typeof useInstalledSkills>;

/**
 * Skills that the agent server reports, and their deletion.
 * @param list Asked again whenever it changes. Null while there is nothing to ask.
 */
export function useInstalledSkills(
  list: (() => Promise<{ items?: InstalledSkill[] }>) | null,
  onDeleted?: (skill: InstalledSkill) => void,
) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const [state, setState] = useState({ skills: [] as InstalledSkill[], loading: list !== null, error: '' });
  const [removing, setRemoving] = useState<InstalledSkill | null>(null);
  // Number of the newest load. If load 1 answers after load 2 has begun, 1 no longer equals 2 and
  // its outcome is dropped.
  const latestLoad = useRef(0);

  const reload = useCallback(async () => {
    if (!list) return;
    const load = ++latestLoad.current;
    // The former skills stay in place during a reload.
    setState(({ skills }) => ({ skills, loading: true, error: '' }));
    // The outcome holds either skills or an error, never both. Merged over the state below, an
    // error therefore leaves the earlier skills untouched.
    const outcome = await list()
      .then(async ({ items = [] }) => ({ skills: await enrichSkillDisplayMetadata(items) }))
      .catch((error) => ({ error: messageOf(error) || 'Load failed' }));
    if (load === latestLoad.current) setState((before) => ({ ...before, ...outcome, loading: false }));
  }, [list]);
  useEffect(() => void reload(), [reload]);

  // Failures become a toast, so the promise resolves to true either way.
  async function remove(skill: InstalledSkill): Promise<boolean> {
    setRemoving(skill);
    try {
      const { code, msg } = await deleteSkillByPath(skill.path);
      if (code !== 0) throw new Error(msg || 'Delete failed');
      toast.success(t('halden.skills.deleted'));
      // Told before the reload, so the caller can drop its own marks first. The skill counts as
      // being removed until the reload has finished.
      onDeleted?.(skill);
      await reload();
    } catch (error) {
      toast.error(messageOf(error) || t('common.delete'));
    }
    setRemoving(null);
    return true;
  }

  function askToRemove(skill: InstalledSkill): void {
    confirm({
      title: t('halden.skills.deleteTitle'),
      description: t('halden.skills.deleteConfirm', { name: skillTitle(skill) }),
      confirmText: t('common.delete'),
      danger: true,
      onConfirm: () => remove(skill),
    });
  }

  return { ...state, reload, removing, askToRemove };
}
