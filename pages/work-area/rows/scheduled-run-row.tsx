/*
 * Draws a single row for the runs that share a job name. A click opens the run that waits for the
 * user, if there is one, and otherwise the latest; rename and delete in the menu open the latest
 * run first. Clearing the history takes three steps: the menu entry stores the ids, the dialog
 * confirms them, and the row then shows a progress note until the deletion resolves.
 */
import { Clock, Eraser, History, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { ConfirmDialog } from '../../shell/kit/confirm-dialog.tsx';
import { ActionMenu } from '../../shell/kit/menus/action-menu.tsx';
import { ListRow, RowButton, RowControls, RowGutter, RowTitle } from '../../shell/kit/rows/list-row.tsx';
import { useHalden, waitsForUser } from '../../shell/state/halden-context.ts';
import { useActivity } from '../activity/activity-context.ts';
import { runAge, type ScheduledRuns } from '../model/list-sections.ts';
import { useMinuteClock } from './minute-clock.ts';
import type { RowActions } from './row-actions.ts';
import { StatusLight } from './status-light.tsx';
import { WaitingDot } from './waiting-dot.tsx';

interface ScheduledRunRowProps {
  workspaceId: string;
  runs: ScheduledRuns;
  /**
   * The parent sets this when the latest run is the open session.
   */
  selected: boolean;
  actions: RowActions;
}

/** All runs of one scheduled job in one row, which opens the latest, or the one that waits for the user's answer. */
export function ScheduledRunRow({ workspaceId, runs, selected, actions }: ScheduledRunRowProps) {
  const { name, latest, sessions } = runs;
  const { t } = useTranslation();
  // The runs that the question is about. A run that starts while the question is open is not deleted.
  const [idsToClear, setIdsToClear] = useState<string[] | null>(null);
  // True from the confirmation until the awaited deletion resolves. Meanwhile the age gives way to
  // a progress note and the menu drops its clear entry, so a second clearing cannot start from
  // this row.
  const [clearing, setClearing] = useState(false);

  // When several runs wait, the first in the order of sessions wins. Both the click on the row and
  // the waiting dot use this id.
  const waitingId = useHalden((state) => sessions.find(({ id }) => waitsForUser(state, id))?.id);
  // Only the latest run can be read here, so an earlier one that is unread would leave its light on for good.
  const light = useActivity(({ sessionStatusById }) =>
    sessions.some(({ id }) => sessionStatusById.get(id) === 'running') ? 'running' : sessionStatusById.get(latest.id),
  );

  // Hands back the promise of the open action, because afterOpening needs its result.
  const openLatest = () => actions.onOpenSession(workspaceId, latest.id);
  // Setting idsToClear to null takes the dialog away before the deletion starts, while the ids
  // argument still holds the confirmed list.
  const clear = async (ids: string[]) => {
    setIdsToClear(null);
    setClearing(true);
    await actions.onClearCronJobSessions(workspaceId, name, ids);
    setClearing(false);
  };
  // Wraps a menu action so that it runs only if the latest run really opened: on a falsy result
  // nothing more happens. Both steps use the latest.id of the same render, so a newer run that
  // arrives in between does not become the target of the rename or delete.
  const afterOpening = (act: (workspaceId: string, sessionId: string) => void) => () =>
    void openLatest().then((opened) => opened && act(workspaceId, latest.id));

  return (
    <ListRow selected={selected}>
      <RowButton
        title={name}
        aria-current={selected}
        onClick={() => void actions.onOpenSession(workspaceId, waitingId ?? latest.id)}
      >
        <RowGutter className="text-ink-3">{light ? <StatusLight light={light} /> : <Clock size={13} />}</RowGutter>
        {light && <Clock size={13} className="mr-1 shrink-0 text-ink-3" />}
        <RowTitle className="flex-1">{name}</RowTitle>
        {clearing ? (
          <RowNote>{t('halden.automations.clearingHistory', { left: sessions.length })}</RowNote>
        ) : (
          <Age updated={latest.time?.updated} />
        )}
      </RowButton>
      <RowControls>
        <ActionMenu
          title={t('common.actions')}
          width={144}
          gap={4}
          actions={[
            { icon: Pencil, label: t('action.rename'), onSelect: afterOpening(actions.onOpenRenameSession) },
            {
              icon: Trash2,
              label: t('common.delete'),
              danger: true,
              onSelect: afterOpening(actions.onOpenDeleteSession),
            },
            sessions.length > 1 &&
              !clearing && {
                icon: Eraser,
                label: t('halden.automations.clearHistory'),
                danger: true,
                // The dialog's count and the deletion both use this copy of the ids. With three
                // runs listed now, the question speaks of three even if a fourth appears before
                // the answer. The entry needs at least two runs.
                onSelect: () => setIdsToClear(sessions.map(({ id }) => id)),
              },
            {
              icon: History,
              label: t('halden.automations.viewAllHistory'),
              onSelect: () => void actions.onViewRunHistory(workspaceId, runs),
            },
          ]}
        />
      </RowControls>
      {waitingId && <WaitingDot sessionId={waitingId} />}
      {idsToClear && (
        <ConfirmDialog
          open
          variant="danger"
          title={t('halden.automations.clearHistory')}
          message={`This will delete all ${idsToClear.length} execution records for "${name}". This action cannot be undone.`}
          confirmLabel={t('halden.automations.clearAll')}
          cancelLabel={t('common.cancel')}
          onConfirm={() => void clear(idsToClear)}
          onCancel={() => setIdsToClear(null)}
        />
      )}
    </ListRow>
  );
}

/**
 * A component of its own, so that the clock hook renders this short text again and not the whole
 * row. Date.now() is read at each render, and updated is undefined when the latest run has no
 * time.
 */
function Age({ updated }: { updated: number | undefined }) {
  const { t } = useTranslation();
  useMinuteClock();
  return <RowNote>{runAge(updated, Date.now(), t)}</RowNote>;
}

/**
 * Shared by the age and the clearing note. Digits of equal width keep the text from shifting when
 * a number changes.
 */
function RowNote({ children }: { children: string }) {
  return <span className="shrink-0 pl-2 text-cap text-ink-3 tabular-nums">{children}</span>;
}
