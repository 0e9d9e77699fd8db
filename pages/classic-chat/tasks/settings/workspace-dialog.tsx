/*
 * Shows the form that creates a workspace or edits an existing one; whether `workspace` is set
 * picks the mode, the texts and the API call. The fields are filled once from that workspace and
 * live in local state until `save` sends them. When the call succeeds the dialog closes first and
 * then awaits `onChanged`, so the owner can reload its list. A failed call shows a toast and
 * leaves the dialog open with what was typed.
 */
import type { WorkTaskWorkspace } from '@velmor/shared/actions/work-task';
import { Input } from 'antd';
import { useId, useState } from 'react';
import { Field } from '../../../settings/frame/settings-card.tsx';
import { messageOf } from '../../../shell/base/error-message.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { callHost } from '../../../shell/host/page-bridge.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../../shell/kit/dialog.tsx';
import { toast } from '../../../shell/kit/toast.ts';
import { workTaskApi } from '../../model/task-api.ts';
import { workspaceName } from '../../model/task-rules.ts';

interface WorkspaceDialogProps {
  /** The workspace to edit. Without it, the dialog creates one. */
  workspace: WorkTaskWorkspace | undefined;
  onClose(): void;
  onChanged(): Promise<void>;
}

export function WorkspaceDialog({ workspace, onClose, onChanged }: WorkspaceDialogProps) {
  const { t } = useTranslation();
  const [nameId, pathId, descriptionId] = [useId(), useId(), useId()];
  // The initial values count on mount only. A dialog that stayed mounted while `workspace` changed
  // would keep the old texts, so the owner has to unmount it between two edits.
  const [name, setName] = useState(workspace ? workspaceName(workspace, t) : '');
  // When editing, the path is neither shown nor sent, but it still has to be non-blank to pass the
  // check in `save`.
  const [path, setPath] = useState(workspace?.path ?? '');
  const [description, setDescription] = useState(workspace?.description ?? '');
  const [saving, setSaving] = useState(false);
  const succeeded = t(workspace ? 'work.workspace.updateSuccess' : 'work.workspace.createSuccess');
  const failed = t(workspace ? 'work.workspace.updateFailed' : 'work.workspace.createFailed');

  async function selectFolder() {
    try {
      const { code, data } = await callHost('dialog:openDirectory');
      // A cancelled picker or a non-zero code yields an empty list, so `folder` is undefined and
      // the path chosen before stays. If several folders come back, the first one counts.
      const [folder] = code === 0 && data && !data.canceled ? data.filePaths : [];
      if (folder) setPath(folder);
    } catch {
      toast.error(t('work.workspace.selectFolderFailed'));
    }
  }

  async function save() {
    // The field shows a translation of the default workspace's internal name, which stays unless the user changes it.
    const isUnchanged = workspace && name.trim() === workspaceName(workspace, t);
    // Texts go out trimmed: ' Docs ' is sent as 'Docs', and a description of blanks becomes
    // undefined.
    const texts = {
      name: isUnchanged ? workspace.name : name.trim(),
      description: description.trim() || undefined,
    };
    // Leaves before `saving` is set, so the button does not turn busy for an incomplete form.
    if (!texts.name || !path.trim()) return toast.warning(t('work.workspace.fillRequired'));
    setSaving(true);
    try {
      // An update carries no path: this dialog sets a workspace's folder at creation and not
      // afterwards.
      const stored = workspace
        ? await workTaskApi.updateWorkspace(workspace.id, texts)
        : await workTaskApi.createWorkspace(texts.name, path.trim(), texts.description);
      // The `finally` block runs after this return too, so the button is released for another try.
      if (!stored) return toast.error(failed);
      toast.success(succeeded);
      onClose();
      await onChanged();
    } catch (error) {
      // The error's own message goes first; the general text steps in when that message is empty.
      toast.error(messageOf(error) || failed);
    } finally {
      setSaving(false);
    }
  }

  return (
    <Dialog
      title={t(workspace ? 'work.workspace.edit' : 'work.workspace.new')}
      width={480}
      maskCloses={false}
      onDismiss={onClose}
    >
      <Field required label={t('work.workspace.workspaceName')} htmlFor={nameId}>
        <Input
          data-autofocus
          id={nameId}
          maxLength={50}
          placeholder={t('work.workspace.namePlaceholder')}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      {!workspace && (
        <Field required label={t('work.workspace.workDir')} htmlFor={pathId}>
          <div className="flex gap-2">
            <Input readOnly id={pathId} title={path} placeholder="/path/to/project" value={path} />
            <Button aria-haspopup="dialog" onClick={() => void selectFolder()}>
              {t('common.select')}
            </Button>
          </div>
          <p className="mt-1.5 text-cap text-ink-3">{t('work.workspace.workDirHint')}</p>
        </Field>
      )}
      <Field label={t('work.workspace.descOptional')} htmlFor={descriptionId}>
        <Input.TextArea
          id={descriptionId}
          rows={3}
          maxLength={200}
          placeholder={t('work.workspace.descPlaceholder')}
          value={description}
          onChange={({ target }) => setDescription(target.value)}
        />
      </Field>
      <DialogActions>
        <Button onClick={onClose}>{t('common.cancel')}</Button>
        <Button look="primary" busy={saving} onClick={() => void save()}>
          {t(workspace ? 'common.save' : 'common.create')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
