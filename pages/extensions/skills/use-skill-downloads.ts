/*
 * Downloads hub skills and remembers which ones succeeded, so cards can show them as installed
 * before the installed list catches up. When the server answers that the user's own skill is in
 * the way, the download ends, and a confirmed question starts it again with permission to replace.
 */
import { OWN_SKILL_IN_PLACE } from '@velmor/shared/actions/skill';
import type { HubSource } from '@velmor/shared/hub';
import { useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { requestSkillDownload } from '../model/skills/skill-client.ts';
import type { MarketSkill } from '../model/skills/skill-records.ts';

/** Installs skills of the hub for all workspaces, one at a time. */
export function useSkillDownloads(source: HubSource['source']) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const [downloadingKey, setDownloadingKey] = useState<string | null>(null);
  const [downloadedKeys, setDownloadedKeys] = useState<string[]>([]);

  // replaceOwn is true only on the second attempt, from askToReplace; the returned download does
  // not expose it.
  async function download(skill: MarketSkill, onInstalled: () => Promise<void>, replaceOwn = false): Promise<void> {
    const { key, name, version } = skill;
    if (downloadingKey) return;
    setDownloadingKey(key);
    try {
      const { code, msg } = await requestSkillDownload(key, undefined, version, { source, replaceOwn });
      // The finally block still runs on this return, so no download is marked as running while the
      // question is open. If the same code comes back with replaceOwn set, it is treated as a
      // plain failure instead of asking again.
      if (code === OWN_SKILL_IN_PLACE && !replaceOwn) return askToReplace(skill, onInstalled);
      if (code !== 0) throw new Error(msg);
      toast.success(t('halden.skills.downloaded', { name }));
      // The set keeps a key from being listed twice after a repeated download.
      setDownloadedKeys((keys) => [...new Set([...keys, key])]);
      // Not awaited, so the download counts as finished while the list is still reloading.
      void onInstalled();
    } catch (error) {
      toast.error(messageOf(error) || t('halden.skills.downloadFailed'));
    } finally {
      setDownloadingKey(null);
    }
  }

  function askToReplace(skill: MarketSkill, onInstalled: () => Promise<void>): void {
    confirm({
      title: t('halden.skills.replaceOwnTitle'),
      description: t('halden.skills.replaceOwnConfirm', { folder: skill.key }),
      confirmText: t('halden.skills.replaceOwn'),
      danger: true,
      async onConfirm() {
        await download(skill, onInstalled, true);
        return true;
      },
    });
  }

  return {
    downloadingKey,
    downloadedKeys,
    download: (skill: MarketSkill, onInstalled: () => Promise<void>) => void download(skill, onInstalled),

    /** @param names The skill's name and that of its folder. */
    forget(...names: (string | undefined)[]): void {
      // With "pdf-tools" and "csv" remembered, forget("pdf", "pdf-tools") leaves "csv". An
      // undefined name matches nothing.
      setDownloadedKeys((keys) => keys.filter((key) => !names.includes(key)));
    },
  };
}
