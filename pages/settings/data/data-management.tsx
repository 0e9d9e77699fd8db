/*
 * Shows the stored data in two sections, one for the caches and one for the whole inventory, each
 * with its total and its delete button. The dialog mounts StoredData while it is open, and
 * StoredData takes the lists from useInventory. Clearing the caches calls `reload`, which brings
 * fresh lists into both sections. The full reset has no such callback, because it ends with the
 * program quitting.
 */
import { File } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { SettingsCard } from '../frame/settings-card.tsx';
import { formatByteSize } from '../model/updater-byte-size.ts';
import { ClearCacheButton, FullResetButton, totalSizeOf } from './cleanup-buttons.tsx';
import { useInventory } from './inventory.ts';

/** Shows what the program keeps on this machine, and deletes the caches or all of it. */
export function DataManagementModal({ open, onClose }: { open: boolean; onClose(): void }) {
  // Stands before the early return because React needs the same hooks in the same order at each
  // render.
  const { t } = useTranslation();
  // Returning null unmounts StoredData, so the next opening begins with a new useInventory state.
  if (!open) return null;
  return (
    <Dialog title={t('data.title')} width={520} onDismiss={onClose}>
      <StoredData />
    </Dialog>
  );
}

function StoredData() {
  const { t } = useTranslation();
  // `caches` is the part that may be cleared without a reset, and its sizes can be smaller than
  // those in `inventory`: an entry of 81 MB with 1024 bytes of cache adds 1 KB to the upper total.
  const { inventory, caches, reload } = useInventory();
  // Not loaded yet. An empty array is truthy and goes on to the sections, which then show the text
  // for no cache and two disabled buttons.
  if (!inventory) {
    return (
      <div className="h-80">
        <CenteredSpinner />
      </div>
    );
  }
  // Each button gets the same list as the total above it, so the badge shows the size of what
  // would be deleted.
  return (
    <>
      <Section
        title={t('data.cache')}
        text={t('data.cacheDesc')}
        size={<Badge tone="accent">{totalSizeOf(caches)}</Badge>}
      >
        <SettingsCard className="mb-3 text-row">
          {caches.map(({ name, description, sizeBytes }) => (
            <div key={name} className="flex items-center gap-2 px-3 py-2">
              <File size={14} className="shrink-0 text-ink-3" />
              <span className="min-w-0 flex-1">{description}</span>
              <span className="shrink-0 text-ink-3 tabular-nums">{formatByteSize(sizeBytes)}</span>
            </div>
          ))}
          {caches.length === 0 && <p className="px-3 py-2 text-ink-3">{t('data.noCache')}</p>}
        </SettingsCard>
        <ClearCacheButton label={t('data.clearCache')} entries={caches} onCleared={reload} />
      </Section>
      <hr className="my-5 border-line" />
      <Section
        title={t('data.fullReset')}
        text={t('data.fullResetDesc')}
        size={<Badge tone="bad">{totalSizeOf(inventory)}</Badge>}
      >
        <FullResetButton
          label={t('data.resetAndQuit')}
          entries={inventory}
          warnings={[t('data.fullResetContent'), t('data.fullResetWarning')]}
        />
      </Section>
    </>
  );
}

/**
 * Common frame of both sections. `size` is a node and not a number, so the caller formats the
 * total and picks the badge's tone.
 */
function Section({
  title,
  size,
  text,
  children,
}: {
  title: string;
  size: ReactNode;
  text: string;
  children: ReactNode;
}) {
  return (
    <section className="mt-4">
      <div className="flex items-center justify-between gap-3 tabular-nums">
        <h3 className="font-semibold">{title}</h3>
        {size}
      </div>
      <p className="mt-1 mb-3 text-pretty text-ink-3 text-row">{text}</p>
      {children}
    </section>
  );
}
