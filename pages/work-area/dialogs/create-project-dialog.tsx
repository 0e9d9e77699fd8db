/*
 * Asks for a project's name and, optionally, an existing folder, and passes both to the caller's
 * `onCreate`. The form is mounted only while the dialog is open, so each opening starts with empty
 * fields. One error text serves for failures of the folder picker and of the creation: known
 * refusal codes appear at the name field, other messages below the folder. While the creation
 * runs, the inputs are locked and the dialog cannot be dismissed.
 */
import { Input, type InputRef } from 'antd';
import { Folder, FolderPlus, X } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { pickFolder } from '../../shell/host/folder-picker.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';

/**
 * Needed in two places, because the field's `maxLength` limits typing but not a name that is set
 * from a folder.
 */
const MAX_NAME_LENGTH = 80;

/** The host's codes for a name that it cannot make a folder of. */
const NAME_REFUSALS = new Map<string, MessageKey>([
  ['already_exists', 'halden.createProject.alreadyExists'],
  ['invalid_name', 'halden.createProject.invalidName'],
]);

interface CreateProjectDialogProps {
  open: boolean;
  onClose(): void;
  /** Without a folder, a new one is wanted. The message of a rejection is shown in the dialog. */
  onCreate(name: string, folder: string | null): Promise<void>;
}

export function CreateProjectDialog({ open, ...props }: CreateProjectDialogProps) {
  return open ? <ProjectForm {...props} /> : null;
}

function ProjectForm({ onClose, onCreate }: Omit<CreateProjectDialogProps, 'open'>) {
  const { t } = useTranslation();
  const [name, setName] = useState('');
  const [folder, setFolder] = useState<string | null>(null);
  const [creating, setCreating] = useState(false);
  const [error, setError] = useState('');
  const errorId = useId();
  const nameField = useRef<InputRef>(null);
  // A ref changes at once, so the dialog can already see the new value when `onClose` runs right
  // after it. A state would keep its old value until the next render.
  const created = useRef(false);
  // `error` holds either a host code or a readable message. A code found in the table marks the
  // name field as invalid, and anything else is shown as it is.
  const nameRefusal = NAME_REFUSALS.get(error);

  const showFailure = (failure: unknown) => setError(messageOf(failure) || String(failure));
  const changeFolder = (path: string | null) => {
    setFolder(path);
    setError('');
    // The pressed button goes away. From the name, Enter creates the project.
    nameField.current?.focus();
  };

  // Rejects when the picker reports an error, which the button's handler passes to `showFailure`.
  // Cancelling changes nothing, not even an error that is shown.
  const chooseFolder = async () => {
    const picked = await pickFolder();
    if (picked.error) throw new Error(picked.error);
    if (!picked.folder) return;
    const folderName = nameOfFolder(picked.folder);
    changeFolder(picked.folder);
    // The name is tested in the updater, so the current one counts and not that from before the
    // picker opened. A typed `Demo` stays, while an empty or blank name becomes the folder's.
    setName((typed) => (typed.trim() ? typed : folderName));
  };

  /** Also removes the name that the folder has given, or the next folder's project would have it. */
  const removeFolder = (path: string) => {
    changeFolder(null);
    // For `/work/site` the name `site` is cleared, but `site 2` stays, since the user has edited
    // it.
    setName((typed) => (typed === nameOfFolder(path) ? '' : typed));
  };

  const create = () => {
    // Enter in the field does not pass through the button and its disabled state, so both
    // conditions are checked again. A read-only field still receives keys, and a second Enter
    // would otherwise create the project twice.
    if (!name.trim() || creating) return;
    setCreating(true);
    setError('');
    // `showFailure` is the second argument of `then`, so it handles a rejection of `onCreate` and
    // not an error thrown by `onClose`. The `finally` unlocks the form in either case, so that the
    // user can correct the name and try again.
    void onCreate(name.trim(), folder)
      .then(() => {
        created.current = true;
        onClose();
      }, showFailure)
      .finally(() => setCreating(false));
  };

  return (
    <Dialog
      title={t('halden.createProject.title')}
      width={520}
      onDismiss={creating ? undefined : onClose}
      leadsOn={created}
    >
      <Input
        ref={nameField}
        data-autofocus
        className="mt-2"
        value={name}
        maxLength={MAX_NAME_LENGTH}
        readOnly={creating}
        placeholder={t('halden.createProject.namePlaceholder')}
        aria-label={t('halden.createProject.namePlaceholder')}
        aria-invalid={nameRefusal !== undefined}
        aria-describedby={errorId}
        status={nameRefusal && 'error'}
        onChange={({ target }) => {
          setName(target.value);
          // The refusal concerned the old name, so it goes away with the first edit.
          setError('');
        }}
        onKeyDown={(event) => {
          // While an input method is composing, Enter accepts its suggestion and must not create
          // the project.
          if (event.key !== 'Enter' || isComposing(event)) return;
          event.preventDefault();
          create();
        }}
      />
      {nameRefusal && <Failure id={errorId} text={t(nameRefusal)} />}

      <h3 className="mt-4 mb-1.5 text-ink-2 text-row">{t('halden.createProject.sourceFolders')}</h3>
      {folder ? (
        <div className="flex h-13 items-center gap-2 rounded-8 border border-line bg-surface-2 px-3">
          <Folder className="shrink-0 text-ink-2" />
          <code title={folder} className="min-w-0 flex-1 truncate text-cap">
            {folder}
          </code>
          <IconButton size={28} title={t('common.remove')} disabled={creating} onClick={() => removeFolder(folder)}>
            <X size={14} />
          </IconButton>
        </div>
      ) : (
        <div className="flex min-h-13 flex-wrap items-center justify-between gap-2 rounded-8 border border-line-2 border-dashed px-3 py-2.5">
          <p className="flex-1 basis-48 text-ink-3 text-row">{t('halden.createProject.emptySource')}</p>
          <Button
            size="small"
            icon={<FolderPlus size={14} />}
            aria-haspopup="dialog"
            disabled={creating}
            onClick={() => void chooseFolder().catch(showFailure)}
          >
            {t('halden.createProject.addFolder')}
          </Button>
        </div>
      )}
      {error && !nameRefusal && <Failure id={errorId} text={error} />}

      <DialogActions>
        <Button disabled={creating} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="primary" busy={creating} disabled={!name.trim()} onClick={create}>
          {t(creating ? 'halden.creatingWorkspace' : 'halden.createProject.create')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * Splits at both kinds of separator and takes the last part that is not empty, so `/work/site/`
 * gives `site` despite the slash at its end. A bare `/` has no such part and gives an empty name.
 */
const nameOfFolder = (path: string) => (path.split(/[\\/]/).findLast(Boolean) ?? '').slice(0, MAX_NAME_LENGTH);

/**
 * Used in two places with the same id. Their conditions exclude each other, so the id that the
 * name field refers to occurs once at most.
 */
function Failure({ id, text }: { id: string; text: string }) {
  return (
    <p id={id} role="alert" className="mt-1.5 select-text text-bad text-cap wrap-anywhere">
      {text}
    </p>
  );
}
