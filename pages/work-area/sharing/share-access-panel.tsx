/*
 * Lays out the ways into a running workspace: an optional remote access card, the messaging setup,
 * the connection fields and a collapsible collaborator field. The panel holds only which fields
 * are revealed. Copying, the unsaved switch position and the save action belong to the parent and
 * arrive as props, so the panel never talks to the host itself.
 */
import { Switch } from 'antd';
import { useState } from 'react';
import type { Copying } from '../../conversation/parts/copied-key.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { arrangeFields, type ShareField } from '../model/share-fields.ts';
import { ExpandableSection } from './expandable-section.tsx';
import { ShareFieldRows } from './share-field-row.tsx';
import { Notice } from './share-notice.tsx';

export interface RemoteAccessChoice {
  /**
   * The saved state, in contrast to `pendingRemoteAccess`, which follows the switch.
   */
  enabled: boolean;
  busy: boolean;
  error: string;
  onSave(enabled: boolean): void;
}

interface ShareAccessPanelProps {
  fields: readonly ShareField[];
  /**
   * When absent, the card is left out and the notice at the top uses its other wording.
   */
  remoteAccess?: RemoteAccessChoice;
  /** What the switch shows until it is saved. */
  pendingRemoteAccess: boolean;
  onPendingRemoteAccess(enabled: boolean): void;
  note?: string;
  /**
   * When absent, the setup button is still shown but disabled.
   */
  onOpenBots?(): void;
  copying: Copying;
}

/** The credentials with which others reach the running workspace. */
export function ShareAccessPanel({
  fields,
  remoteAccess,
  note = '',
  onOpenBots,
  copying,
  ...pending
}: ShareAccessPanelProps) {
  // `pending` holds the two props for the unsaved switch position, and is passed on to the card as
  // a whole.
  const { t } = useTranslation();
  // Kept here and not in the rows, so a revealed collaborator field stays revealed when its
  // section is closed and opened again. A key that is missing counts as hidden: the first press
  // turns undefined into true, the next one into false.
  const [revealedByKey, setRevealedByKey] = useState<Record<string, boolean>>({});
  const { primary, collaborator } = arrangeFields(fields);
  // Both groups of rows get the same copy and reveal state, so the keys of the fields must differ
  // across the groups.
  const rows = {
    copying,
    revealedByKey,
    onReveal: (key: string) => setRevealedByKey({ ...revealedByKey, [key]: !revealedByKey[key] }),
  };
  return (
    <div className="space-y-4">
      <Notice tone="warn">
        {t(remoteAccess ? 'halden.shareModal.liveRemoteAccess' : 'halden.shareModal.liveAccess')}
      </Notice>
      {remoteAccess && <RemoteAccessCard remoteAccess={remoteAccess} {...pending} />}
      <section className="flex items-center gap-3 rounded-12 border border-line p-4">
        <div className="min-w-0 flex-1">
          <h3>{t('halden.shareModal.messaging')}</h3>
          <p className="text-ink-3 text-row">{t('halden.shareModal.messagingDesc')}</p>
        </div>
        <Button disabled={!onOpenBots} onClick={() => onOpenBots?.()}>
          {t('halden.shareModal.setup')}
        </Button>
      </section>
      {primary.length > 0 ? (
        <section className="space-y-3 rounded-12 border border-line p-4">
          <h3>{t('halden.connectionDetails')}</h3>
          <ShareFieldRows group="primary" fields={primary} {...rows} />
        </section>
      ) : (
        <p className="rounded-12 border border-line p-4 text-ink-3 text-row">{t('halden.shareModal.noDetails')}</p>
      )}
      {collaborator && (
        <ExpandableSection title={t('halden.shareModal.collaborator')}>
          <div className="mt-1 space-y-3 rounded-12 border border-line p-4">
            <p className="text-ink-3 text-row">{t('halden.shareModal.collaboratorDesc')}</p>
            <ShareFieldRows group="collaborator" fields={[collaborator]} {...rows} />
          </div>
        </ExpandableSection>
      )}
      {note.trim() !== '' && <p className="text-cap text-ink-3">{note}</p>}
    </div>
  );
}

/**
 * The panel renders the card only when `remoteAccess` is set, so `Required` removes undefined and
 * the card needs no check of its own.
 */
type RemoteAccessCardProps = Required<Pick<ShareAccessPanelProps, 'remoteAccess'>> &
  Pick<ShareAccessPanelProps, 'pendingRemoteAccess' | 'onPendingRemoteAccess'>;

/**
 * Changing the switch only reports the wanted position; nothing is applied until the button calls
 * `onSave`. With `enabled` true and the switch turned off, the two differ, the button becomes
 * active and sends false. Turning the switch back makes them equal and disables it again. While
 * `busy`, both controls are locked, so the value being saved cannot change underneath.
 */
function RemoteAccessCard({ remoteAccess, pendingRemoteAccess, onPendingRemoteAccess }: RemoteAccessCardProps) {
  const { t } = useTranslation();
  const { enabled, busy, error, onSave } = remoteAccess;
  return (
    <section className="space-y-3 rounded-12 border border-line p-4">
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3>{t('halden.shareModal.remoteAccess')}</h3>
          <p className="text-ink-3 text-row">{t('halden.shareModal.remoteAccessDesc')}</p>
        </div>
        <Switch
          aria-label={t('halden.shareModal.remoteAccess')}
          checked={pendingRemoteAccess}
          disabled={busy}
          onChange={onPendingRemoteAccess}
        />
      </div>
      <div className="flex items-center justify-between gap-3">
        <span className="text-ink-2 text-row">
          {t(enabled ? 'halden.shareModal.remoteEnabled' : 'halden.shareModal.remoteDisabled')}
        </span>
        <Button disabled={busy || pendingRemoteAccess === enabled} onClick={() => onSave(pendingRemoteAccess)}>
          {t(busy ? 'halden.shareModal.saving' : 'halden.shareModal.save')}
        </Button>
      </div>
      <Notice tone="bad">{error}</Notice>
    </section>
  );
}
