/*
 * Draws work items as a list of buttons, starting with the first rows and adding more when the end
 * comes into view. The order is that of `items`, and the names come from functions of the caller,
 * called only for rows that are drawn.
 */
import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { useState } from 'react';
import { WhenReached } from '../../shell/kit/when-reached.tsx';
import { WorkItemBadge } from './work-item-badge.tsx';

/** Rows are drawn as the user scrolls to them: years of work leave thousands of items. */
const ROWS_PER_STEP = 50;

interface WorkItemListProps {
  items: readonly WorkItemRow[];
  onSelect(item: WorkItemRow): void;
  /** May be empty, as may the workspace's name. */
  employeeName(item: WorkItemRow): string;
  workspaceName(item: WorkItemRow): string;
  statusName(item: WorkItemRow): string;
  ariaLabel?: string;
}

/** The work items of one or all workspaces, one row each. */
export function WorkItemList(props: WorkItemListProps) {
  const { items, onSelect, employeeName, workspaceName, statusName, ariaLabel } = props;
  // Grows by one step each time the marker below the list is reached. With 120 items it goes 50,
  // 100, 150, and then the marker is gone, as 150 is not less than 120; slice accepts the excess.
  // The marker has the count as its key, so each step mounts a new one, which can report again
  // even if it is in view at once.
  const [rows, setRows] = useState(ROWS_PER_STEP);
  return (
    <div>
      <ul aria-label={ariaLabel} className="divide-y divide-line overflow-hidden rounded-12 border border-line">
        {items.slice(0, rows).map((item) => {
          // Empty names are dropped before joining, so no separator is left over. If both are
          // empty, the result is '' and the second line is not drawn.
          const origin = [employeeName(item), workspaceName(item)].filter(Boolean).join(' · ');
          return (
            <li key={item.id} className="grid min-h-15">
              <button
                type="button"
                onClick={() => onSelect(item)}
                className="flex w-full min-w-0 items-center gap-4 px-4 py-2 text-left -outline-offset-2 transition-colors hover:bg-hover focus-visible:bg-hover"
              >
                <span className="grid min-w-0 flex-1">
                  <span title={item.title} className="truncate text-ui">
                    {item.sourceKey && <span className="text-ink-3">{item.sourceKey} · </span>}
                    {item.title}
                  </span>
                  {origin && <span className="truncate text-cap text-ink-3">{origin}</span>}
                </span>
                <span className="shrink-0">
                  <WorkItemBadge item={item} statusName={statusName(item)} />
                </span>
              </button>
            </li>
          );
        })}
      </ul>
      {rows < items.length && <WhenReached key={rows} onReached={() => setRows(rows + ROWS_PER_STEP)} />}
    </div>
  );
}
