/*
 * Draws the account's keys as a table and leaves loading, retrying and deleting to its owner
 * through callbacks. It keeps no state: keys and loading alone decide whether the body holds one
 * row for each key or a single row with a notice. Key values pass through maskApiKey before they
 * are shown.
 */
import { Trash2 } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { maskApiKey } from '../model/display-texts.ts';
import type { PlexaApiKey } from '../model/plexa-account-client.ts';

interface PlexaKeyTableProps {
  /** Null while they are not known. */
  keys: readonly PlexaApiKey[] | null;
  /**
   * Matters only while keys is null. A reload with known keys leaves the table as it is.
   */
  loading: boolean;
  /**
   * Gives lower rows, for use inside a provider row.
   */
  compact: boolean;
  onRetry(): void;
  /**
   * Gets the whole entry. The table itself neither asks the user nor deletes anything.
   */
  onDelete(key: PlexaApiKey): void;
}

export function PlexaKeyTable({ keys, loading, compact, onRetry, onDelete }: PlexaKeyTableProps) {
  const { t } = useTranslation();
  // The notice row uses this height too, so it is in line with the key rows.
  const rowHeight = compact ? 'h-9' : 'h-12';

  /** Takes the place of the rows. A list that could not be loaded must not look like an account without keys. */
  function notice() {
    // Called only when there are no rows, so keys can only be an empty list here. Null with
    // loading gives the spinner, and null without loading gives the alert with the retry button.
    // An empty list says that there is no data, even during a reload.
    if (keys) return t('common.noData');
    if (loading) return <Spinner size={14} className="mx-auto" />;
    return (
      <span role="alert">
        {t('providerAuth.loadFailed')}
        <Button look="text" size="small" className="ml-2" onClick={onRetry}>
          {t('common.retry')}
        </Button>
      </span>
    );
  }

  return (
    <div className="mt-3 overflow-x-auto rounded-8 border border-line">
      <table className="w-full whitespace-nowrap text-left text-row [&_:is(td,th)]:px-3">
        <thead className="bg-surface-2 text-cap text-ink-3 dark:bg-surface-3 [&_th]:font-normal">
          <tr className="h-8">
            <th>{t('apiKeys.nameColumn')}</th>
            <th>{t('apiKeys.keyColumn')}</th>
            <th>{t('apiKeys.createDateColumn')}</th>
            <th>{t('apiKeys.statusColumn')}</th>
            <td className="w-12" />
          </tr>
        </thead>
        <tbody>
          {keys?.map((key) => (
            <tr key={key.id} className={cn('border-line border-t', rowHeight)}>
              <td title={key.name} className="max-w-56 truncate">
                {key.name}
              </td>
              <td className="text-cap text-ink-2">
                <code>{maskApiKey(key.apiKey)}</code>
              </td>
              <td className="text-ink-2 tabular-nums">{key.createTime}</td>
              <td>
                <div className="flex">
                  <Badge tone={key.disabled ? 'bad' : 'ok'}>
                    {t(key.disabled ? 'apiKeys.disabled' : 'apiKeys.enabled')}
                  </Badge>
                </div>
              </td>
              <td>
                <IconButton size={24} title={t('apiKeys.deleteKeyTitle')} onClick={() => onDelete(key)}>
                  <Trash2 size={14} />
                </IconButton>
              </td>
            </tr>
          ))}
          {!keys?.length && (
            <tr className={cn('border-line border-t', rowHeight)}>
              <td colSpan={5} className="text-center text-ink-3">
                {notice()}
              </td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}
