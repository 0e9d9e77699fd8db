/*
 * Draws the held-back entries as expandable rows, each with its error and buttons to edit or
 * ignore it. It keeps no state: the rows, the busy flag and the ignoring itself come from
 * `pending`, and editing is handed to the caller with the whole item. `pending.ignore` asks for
 * confirmation first, so a click alone removes nothing.
 */
import type { PendingMcpItem } from '@velmor/shared/actions/mcp';
import { Pencil, X } from 'lucide-react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { Spinner } from '../../../shell/kit/spinner.tsx';
import { ExpandableRow } from './entry-list.tsx';
import type { PendingEntries } from './use-pending-entries.ts';

export function PendingList({ pending, onEdit }: { pending: PendingEntries; onEdit(item: PendingMcpItem): void }) {
  const { t } = useTranslation();
  return (
    <ul className="divide-y divide-warn-line overflow-hidden rounded-12 border border-warn-line bg-warn-soft">
      {pending.items.map((item) => {
        // With an empty `error` the row shows the fixed text below in its place.
        const { name, config, error } = item;
        // Stays true until the dismissal and the reload after it have ended, so the button cannot
        // be pressed again while the row is about to go.
        const ignoring = pending.isIgnoring(name);
        return (
          <ExpandableRow
            key={name}
            config={config}
            heading={
              <span className="grid min-w-0 *:truncate">
                <span className="font-medium text-ui">{name}</span>
                <span title={error} className="text-cap text-warn">
                  {error || 'invalid config'}
                </span>
              </span>
            }
            actions={
              <>
                <IconButton size={28} title={t('common.edit')} onClick={() => onEdit(item)}>
                  <Pencil size={14} />
                </IconButton>
                <IconButton
                  size={28}
                  title={t('common.ignore')}
                  disabled={ignoring}
                  onClick={() => pending.ignore(name)}
                >
                  {ignoring ? <Spinner size={14} /> : <X size={14} />}
                </IconButton>
              </>
            }
          />
        );
      })}
    </ul>
  );
}
