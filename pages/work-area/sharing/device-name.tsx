/*
 * Loads the computer's name from the host once and shows it with an edit button, or as a field
 * while it is edited. Saving sends the trimmed draft, and the shown name changes only after the
 * host has accepted it.
 */
import { Input } from 'antd';
import { Check, Pencil } from 'lucide-react';
import { useEffect, useState } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { toast } from '../../shell/kit/toast.ts';

/** The name of this computer that phones see, with a field to change it. */
export function DeviceName() {
  const { t } = useTranslation();
  const [name, setName] = useState('');
  // Null means that the field is closed. An empty string is an open field whose text was deleted,
  // so the two must not be treated alike.
  const [draft, setDraft] = useState<string | null>(null);
  // False until the first save, so that the edit button does not take the focus when the dialog
  // opens.
  const [edited, setEdited] = useState(false);

  useEffect(() => {
    void callHost('halden:getDesktopName').then(({ code, data }) => {
      // A failed or empty answer leaves the name empty, which is shown as not set.
      if (code === 0 && data) setName(data);
    });
  }, []);

  const save = async () => {
    const wanted = draft?.trim();
    // A draft such as two spaces trims to nothing; no call is made and the field stays open.
    if (!wanted) return;
    // A refusal shows a toast, and the field stays open with its text.
    if ((await callHost('halden:setDesktopName', { name: wanted })).code !== 0) return;
    setName(wanted);
    setDraft(null);
    setEdited(true);
    toast.success(t('halden.phoneConsole.deviceNameUpdated'));
  };

  return (
    <div className="flex min-h-8 items-center gap-3">
      <span className="shrink-0 text-ink-2">{t('halden.deviceName')}</span>
      {draft === null ? (
        <>
          <span className="ml-auto min-w-0 truncate" title={name}>
            {name || t('common.notSet')}
          </span>
          {/* Takes the focus from the closed field. */}
          <IconButton autoFocus={edited} size={28} title={t('common.edit')} onClick={() => setDraft(name)}>
            <Pencil size={14} />
          </IconButton>
        </>
      ) : (
        <>
          <Input
            autoFocus
            aria-label={t('halden.deviceName')}
            className="min-w-0 flex-1"
            value={draft}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setDraft(target.value)}
            onPressEnter={(event) => !isComposing(event) && void save()}
          />
          <IconButton size={28} title={t('common.save')} onClick={() => void save()}>
            <Check size={14} />
          </IconButton>
        </>
      )}
    </div>
  );
}
