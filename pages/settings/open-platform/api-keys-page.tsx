/*
 * Shows the page for API keys: a heading, a tab row with one tab, and PlexaKeysPanel in its full
 * form, which includes the card for the local key.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { TabRow } from '../frame/tab-row.tsx';
import { PlexaKeysPanel } from '../providers/plexa-keys-panel.tsx';

/**
 * The key must equal the fixed current value given to TabRow.
 */
const TABS = [{ key: 'plexa', label: 'Plexa' }];

export function ApiKeysPage() {
  const { t } = useTranslation();
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto max-w-240 p-6">
        <h1 className="text-page">API Keys</h1>
        <p className="mt-1 text-ink-3 text-row">{t('developer.description')}</p>
        <TabRow tabs={TABS} current="plexa" className="mt-2 mb-5" />
        <div role="tabpanel" aria-label="Plexa">
          <PlexaKeysPanel />
        </div>
      </div>
    </div>
  );
}
