/*
 * Offers two ways to add a skill: importing a folder, or starting a prompt that asks the agent to
 * write one. An import may take several rounds: the host's answer can lead to a question, and
 * agreeing to it calls `importFolder` again with more consent. Failures are thrown up to the menu
 * item or the dialog's handler, which show them as a toast.
 */
import type { SkillImportRefusal } from '@velmor/shared/actions/skill';
import { FolderUp, Plus, Sparkles } from 'lucide-react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { pickFolder } from '../../shell/host/folder-picker.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { DropdownMenu } from '../../shell/kit/menus/dropdown-menu.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { type ImportConsent, importGlobalSkill } from '../model/skills/skill-client.ts';
import { usePreparedPrompt } from './use-prepared-prompt.ts';

/** Imports a skill's folder, or asks the agent to write a skill. */
export function AddSkillMenu({ onImported }: { onImported(name: string): void }) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const startWithPrompt = usePreparedPrompt();

  async function upload(): Promise<void> {
    console.debug('[SkillsPage] handleUploadSkill triggered');
    const { folder, error } = await pickFolder();
    if (error) throw new Error(error);
    // With neither a folder nor an error there is nothing to import, and the upload ends without a
    // message.
    if (folder) await importFolder(folder);
  }

  // Resolves as soon as a question is opened, without waiting for its answer. `onImported`
  // therefore runs only in the round that succeeds.
  async function importFolder(folder: string, consent: ImportConsent = {}): Promise<void> {
    const { code, msg, data } = await importGlobalSkill(folder, consent);
    // This has to come before the general failure check, which would turn the question into an
    // error.
    if (data && 'ownSkill' in data) return askToReplace(folder, data.ownSkill, consent);
    if (code === 409 && data && 'canRepair' in data && data.canRepair) return askToRepair(folder, data);
    // Success needs code 0 and an answer with `repaired`. Otherwise a given reason picks the
    // message; without one, 422 means that no skill file was found, and other codes show the
    // host's own text or a general one.
    if (code !== 0 || !data || !('repaired' in data)) {
      const refusal = data && 'reason' in data ? data : null;
      if (refusal) throw new Error(t(`halden.skills.refused.${refusal.reason}`, { folder: refusal.folderName }));
      throw new Error(code === 422 ? t('halden.skills.refused.no_skill_file') : msg || t('halden.skills.importFailed'));
    }
    toast.success(
      data.repaired ? t('halden.skills.importedRepaired') : t('halden.skills.imported', { name: data.name }),
    );
    onImported(data.name);
  }

  function askToRepair(folder: string, { folderName, frontmatterName }: SkillImportRefusal): void {
    // The skill's file may give no name, and the question then shows a placeholder for it.
    const name = frontmatterName || t('halden.skills.missingName');
    confirm({
      title: t('halden.skills.repairTitle'),
      description: t('halden.skills.repairConfirm', { folder: folderName, name }),
      confirmText: t('halden.skills.repairAndImport'),
      async onConfirm() {
        // The failure is caught here, so the handler returns true even when the import fails.
        await importFolder(folder, { repairName: true }).catch(showFailure);
        return true;
      },
    });
  }

  function askToReplace(folder: string, name: string, consent: ImportConsent): void {
    confirm({
      title: t('halden.skills.replaceOwnTitle'),
      description: t('halden.skills.importOverOwnConfirm', { folder: name }),
      confirmText: t('halden.skills.replaceOwn'),
      danger: true,
      async onConfirm() {
        // Earlier consent is kept: after an agreed repair, `{ repairName: true }` becomes `{
        // repairName: true, replaceOwn: true }`, and the repair is not asked about again.
        await importFolder(folder, { ...consent, replaceOwn: true }).catch(showFailure);
        return true;
      },
    });
  }

  const items = [
    {
      key: 'upload',
      label: t('halden.skills.upload'),
      icon: <FolderUp size={14} />,
      // The menu does not wait for `run`, so a rejection has to be caught here.
      run: () => void upload().catch(showFailure),
    },
    {
      key: 'create',
      label: t('halden.skills.create'),
      icon: <Sparkles size={14} />,
      run: () => startWithPrompt(t('halden.skills.createPrompt')),
    },
  ];
  return (
    <DropdownMenu items={items} onItemClick={({ run }) => run()}>
      <Button look="primary" aria-haspopup="menu" icon={<Plus size={14} />}>
        {t('halden.skills.add')}
      </Button>
    </DropdownMenu>
  );
}

function showFailure(error: unknown): void {
  // The fixed text covers an error whose message is empty.
  toast.error(messageOf(error) || 'Upload failed');
}
