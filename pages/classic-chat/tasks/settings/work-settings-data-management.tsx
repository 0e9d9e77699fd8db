import type { CleanupEntry } from '@velmor/shared/actions/app-data';
import { Eraser, File, TriangleAlert } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { ClearCacheQuestion, FullResetQuestion, totalSizeOf } from '../../../settings/data/cleanup-questions.tsx';
import { SettingsCard } from '../../../settings/frame/settings-card.tsx';
import { getCleanupInventory } from '../../../settings/model/cleanup-client.ts';
import { loggedAttempt } from '../../../settings/model/logged-attempt.ts';
import { formatByteSize } from '../../../settings/model/updater-byte-size.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { Button } from '../../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';

/** The data management of the account settings as a page, with the same questions. */
export function WorkSettingsDataManagement() {
  const { t } = useTranslation();
  const [inventory, setInventory] = useState<CleanupEntry[]>();
  const [question, setQuestion] = useState<'clear' | 'reset' | null>(null);
  const reload = useCallback(async () => {
    const loaded = await loggedAttempt('[DataManagement] Failed to load inventory:', getCleanupInventory());
    setInventory((before) => loaded ?? before ?? []);
  }, []);
  useEffect(() => void reload(), [reload]);
  if (!inventory) return <CenteredSpinner />;

  const caches = inventory.filter(({ category }) => category === 'auto-safe');
  const closeQuestion = () => setQuestion(null);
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
        <Button icon={<Eraser />} disabled={caches.length === 0} onClick={() => setQuestion('clear')}>
          {t('data.cleanCache')}
        </Button>
      </DataCard>
      <DataCard
        title={t('data.fullReset')}
        size={<Badge tone="bad">{totalSizeOf(inventory)}</Badge>}
        text={t('data.resetDesc')}
      >
        <Button
          look="text"
          className="border border-bad text-bad enabled:hover:bg-bad-soft"
          icon={<TriangleAlert />}
          disabled={inventory.length === 0}
          onClick={() => setQuestion('reset')}
        >
          {t('data.fullResetAndExit')}
        </Button>
      </DataCard>
      {question === 'clear' && <ClearCacheQuestion entries={caches} onCleared={reload} onClose={closeQuestion} />}
      {question === 'reset' && (
        <FullResetQuestion
          entries={inventory}
          warnings={[t('data.resetWarning'), t('data.resetWarning2')]}
          onClose={closeQuestion}
        />
      )}
    </div>
  );
}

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
