/*
 * Lists the files that were set aside as damaged, each as its path with a translated line about
 * what the file held. The component keeps no state: the caller owns the list and unmounts the
 * notice once `onClose` runs. The OK button and the dialog's own dismissal both end in that
 * callback.
 */
import { TriangleAlert } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';

/**
 * A name may stand anywhere in the path, and the first entry that fits wins. A path such as
 * `/data/zarn.db.old` contains `zarn.db` and so gets the text about credentials. `as const` keeps
 * the translation keys literal.
 */
const CONTENTS = [
  { name: 'sessions.db', content: 'configRecovery.damagedSessions' },
  { name: 'zarn.db', content: 'configRecovery.damagedCredentials' },
  { name: 'velmor.sqlite', content: 'configRecovery.damagedEmployees' },
  { name: 'zarn.jsonc', content: 'configRecovery.damagedConfig' },
  { name: 'velmor-workspaces.json', content: 'configRecovery.damagedProjects' },
] as const;

interface DamagedDatabasesNoticeProps {
  files: readonly string[];
  onClose(): void;
}

/** Says which data has begun anew, and where the old files are. */
export function DamagedDatabasesNotice({ files, onClose }: DamagedDatabasesNoticeProps) {
  const { t } = useTranslation();
  const title = (
    <span className="flex items-center gap-2">
      <TriangleAlert size={20} className="shrink-0 text-dot-run" />
      {t('configRecovery.databaseDamagedTitle')}
    </span>
  );
  return (
    <Dialog title={title} width={520} onDismiss={onClose} maskCloses={false}>
      {/* The focus is on no button, so that a blank which the user types does not close the notice unread. */}
      <p tabIndex={-1} data-autofocus className="text-ink-2 outline-none">
        {t('configRecovery.databaseDamagedText')}
      </p>
      <ul className="mt-3 flex flex-col gap-2">
        {files.map((file) => {
          // A path that fits no entry is still listed, only without a description.
          const known = CONTENTS.find(({ name }) => file.includes(name));
          return (
            <li key={file} className="rounded-8 bg-code px-3 py-2 text-row">
              {known && <p>{t(known.content)}</p>}
              <code className="select-text break-all text-cap text-ink-3">{file}</code>
            </li>
          );
        })}
      </ul>
      <DialogActions>
        <Button look="primary" onClick={onClose}>
          {t('common.ok')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
