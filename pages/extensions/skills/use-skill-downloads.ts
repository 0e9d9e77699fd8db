import type { HubSource } from '@velmor/shared/hub';
import { useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { toast } from '../../shell/kit/toast.ts';
import { requestSkillDownload } from '../model/skills/skill-client.ts';
import { type InstalledSkill, type MarketSkill, skillFolderName } from '../model/skills/skill-records.ts';

/** Installs skills of the hub for all workspaces, one at a time. */
export function useSkillDownloads(source: HubSource['source']) {
  const { t } = useTranslation();
  const [downloadingKey, setDownloadingKey] = useState<string | null>(null);
  const [downloadedKeys, setDownloadedKeys] = useState<string[]>([]);

  return {
    downloadingKey,
    downloadedKeys,

    /** Resolves to whether the skill was installed. */
    async download({ key, name, version }: MarketSkill): Promise<boolean> {
      if (downloadingKey) return false;
      setDownloadingKey(key);
      try {
        const { code, msg } = await requestSkillDownload(key, undefined, version, { source });
        if (code !== 0) throw new Error(msg);
        toast.success(t('halden.skills.downloaded', { name }));
        setDownloadedKeys((keys) => [...new Set([...keys, key])]);
        return true;
      } catch (error) {
        toast.error(messageOf(error) || t('halden.skills.downloadFailed'));
        return false;
      } finally {
        setDownloadingKey(null);
      }
    },

    forget(skill: InstalledSkill): void {
      setDownloadedKeys((keys) => keys.filter((key) => key !== skill.name && key !== skillFolderName(skill)));
    },
  };
}
