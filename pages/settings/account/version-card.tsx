/*
 * Shows the current version from the updater state, with the update button beside it.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { SettingsCard, SettingsRow } from '../frame/settings-card.tsx';
import { UpdateButton } from '../updates/update-button.tsx';
import { useUpdater } from '../updates/use-updater.ts';

export function VersionCard() {
  const { t } = useTranslation();
  const { currentVersion } = useUpdater();
  // The label holds the version as a second line, with a dash as long as none is known.
  const label = (
    <>
      {t('settings.version.label')}
      <div className="select-text text-ink-3 text-row tabular-nums">{currentVersion || '-'}</div>
    </>
  );
  return (
    <SettingsCard>
      <SettingsRow label={label}>
        <div>
          <UpdateButton variant="settings" />
        </div>
      </SettingsRow>
    </SettingsCard>
  );
}
