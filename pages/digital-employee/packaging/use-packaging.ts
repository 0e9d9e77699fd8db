import { type DeliveryScheme, type PackageStatus, SCHEME_CHANGED } from '@velmor/shared/digital-employee/packaging';
import { useEffect, useRef, useState } from 'react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { digitalEmployeeClient } from '../model/digital-employee-client.ts';

type Answer = { code: number; msg: string };

/** The build schemes of one workspace and its current or last run. Another workspace needs a new instance. */
export function usePackaging(workspaceId: string) {
  const { t } = useTranslation();
  const [schemes, setSchemes] = useState<DeliveryScheme[]>([]);
  /** Null until the workspace's file has been read. */
  const [configured, setConfigured] = useState<boolean | null>(null);
  const [unreadable, setUnreadable] = useState('');
  const [selectedId, setSelectedId] = useState('');
  const [status, setStatus] = useState<Partial<PackageStatus>>({ status: 'IDLE' });
  const [error, setError] = useState('');
  const [saving, setSaving] = useState(false);

  const shown = useRef(false);
  useEffect(() => {
    shown.current = true;
    void digitalEmployeeClient.listPackageSchemes(workspaceId).then(({ code, data, msg }) => {
      if (!shown.current) return;
      if (code !== 0 || !data) return setUnreadable(msg);
      setSchemes(data.schemes ?? []);
      setConfigured(data.configured);
    });
    void digitalEmployeeClient.getPackageStatus(workspaceId).then(({ code, data }) => {
      if (!shown.current || code !== 0 || !data) return;
      setStatus(data);
      // The user may have chosen another one meanwhile.
      setSelectedId((chosen) => chosen || (data.schemeId ?? ''));
    });
    return () => {
      shown.current = false;
    };
  }, [workspaceId]);

  useHubEvent('digitalEmployee:packageProgress', (progress) => {
    if (progress.workspaceId === workspaceId) setStatus(progress);
  });

  /** Resolves to the host's answer, or to null after a refusal, whose message is shown. */
  async function attempt<Reply extends Answer>(request: Promise<Reply>, fallback: MessageKey): Promise<Reply | null> {
    setError('');
    const answer = await request;
    if (answer.code === 0) return answer;
    setError(answer.msg || t(fallback));
    return null;
  }

  async function run(scheme: DeliveryScheme): Promise<void> {
    setError('');
    const { code, data, msg } = await digitalEmployeeClient.packageApp(workspaceId, scheme);
    if (code === 0) {
      if (data) setStatus(data);
    } else if (code === SCHEME_CHANGED) {
      if (await reload()) setError(t('halden.digitalEmployeeText.text196'));
    } else setError(msg || t('halden.digitalEmployeeText.text155'));
  }

  /** Resolves to the schemes that the file holds now, or to null when it cannot be read. */
  async function reload(): Promise<DeliveryScheme[] | null> {
    const answer = await attempt(
      digitalEmployeeClient.listPackageSchemes(workspaceId),
      'halden.digitalEmployeeText.text158',
    );
    return answer ? show(answer.data?.schemes ?? []) : null;
  }

  function show(stored: DeliveryScheme[]): DeliveryScheme[] {
    setSchemes(stored);
    setConfigured(stored.length > 0);
    return stored;
  }

  /**
   * Resolves to whether the list was saved.
   * @param change Is given what the file holds now: the agent or an editor may have written it since it was loaded.
   */
  async function save(change: (stored: DeliveryScheme[]) => DeliveryScheme[]): Promise<boolean> {
    setSaving(true);
    try {
      const stored = await reload();
      if (!stored) return false;
      const next = change(stored);
      const request = digitalEmployeeClient.savePackageSchemes(workspaceId, next);
      const answer = await attempt(request, 'halden.digitalEmployeeText.text158');
      if (!answer) return false;
      show(answer.data?.schemes ?? next);
      return true;
    } finally {
      setSaving(false);
    }
  }

  return {
    schemes,
    configured,
    /** The reason why the file cannot be read. Saving a scheme would then overwrite the whole file. */
    unreadable,
    /** The scheme that the user or the last run has selected, else the first one. */
    selected: schemes.find(({ id }) => id === selectedId) ?? schemes[0],
    select: setSelectedId,
    status,
    error,
    saving,
    run,
    save,
    openOutput: () =>
      void attempt(digitalEmployeeClient.openPackageOutput(workspaceId), 'halden.digitalEmployeeText.text156'),
    openArtifact: () =>
      void attempt(digitalEmployeeClient.openPackageArtifact(workspaceId), 'halden.digitalEmployeeText.text157'),
  };
}

export type Packaging = ReturnType<typeof usePackaging>;
