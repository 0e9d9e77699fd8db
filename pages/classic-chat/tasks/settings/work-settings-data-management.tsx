/*
 * Shows two cards, one for clearing the caches and one for the full reset, both fed by one
 * inventory hook. The cache card lists its entries with their sizes and works on `caches` alone,
 * while the reset card takes the whole inventory for its total and its button. After clearing, the
 * hook's `reload` is called to bring list and totals up to date.
 */
import { File } from 'lucide-react';
import type { ReactNode } from 'react';
import { ClearCacheButton, FullResetButton, totalSizeOf } from '../../../settings/data/cleanup-buttons.tsx';
import { useInventory } from '../../../settings/data/inventory.ts';
import { SettingsCard } from '../../../settings/frame/settings-card.tsx';
import { formatByteSize } from '../../../settings/model/updater-byte-size.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';

/** The data management of the account settings as a page of its own. */
export function WorkSettingsDataManagement() {
  const { t } = useTranslation();
  const { inventory, caches, reload } = useInventory();
  // Until the inventory is there, neither card is shown, so no button can be pressed with
  // incomplete entries.
  if (!inventory) return <CenteredSpinner />;
  // An empty cache list still shows its card, with a line saying so. Entries are keyed by `name`,
  // which therefore has to be unique among the caches.
  return (
    <div className="space-y-4">
      <DataCard
        title={t('data.cacheData')}
        size={<Badge tone="accent">{totalSizeOf(caches)}</Badge>}
        text={t('data.cacheDesc')}
      >
        <ul className="mb-3 space-y-1.5 text-row">
          {caches.map(({ name, description, sizeBytes }) => (
            <li key={name} className="flex items-center gap-2">
              <File size={14} className="shrink-0 text-ink-3" />
              <span className="min-w-0 flex-1">{description}</span>
              <span className="shrink-0 text-ink-3 tabular-nums">{formatByteSize(sizeBytes)}</span>
            </li>
          ))}
          {caches.length === 0 && <li className="text-ink-3">{t('data.noCache')}</li>}
        </ul>
        <ClearCacheButton label={t('data.cleanCache')} entries={caches} onCleared={reload} />
      </DataCard>
      <DataCard
        title={t('data.fullReset')}
        size={<Badge tone="bad">{totalSizeOf(inventory)}</Badge>}
        text={t('data.resetDesc')}
      >
        <FullResetButton
          label={t('data.fullResetAndExit')}
          entries={inventory}
          warnings={[t('data.resetWarning'), t('data.resetWarning2')]}
        />
      </DataCard>
    </div>
  );
}

/**
 * `size` is a node and not a text, so that each card can choose the tone of its badge.
 */
function DataCard(props: { title: string; size: ReactNode; text: string; children: ReactNode }) {
  const { title, size, text, children } = props;
  return (
    <SettingsCard>
      <section className="px-4 py-4">
        <div className="flex items-center justify-between gap-3 tabular-nums">
          <h2 className="font-semibold">{title}</h2>
          {size}
        </div>
        <p className="mt-1 mb-3 text-ink-3 text-row">{text}</p>
        {children}
      </section>
    </SettingsCard>
  );
}
