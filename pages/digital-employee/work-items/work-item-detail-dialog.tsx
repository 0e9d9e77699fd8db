/*
 * Shows one work item in a dialog and turns clicks into calls on the board. The item comes in as a
 * prop, while history, errors and the busy flag are read from the board's store, to which several
 * of the parts subscribe themselves. Most actions go out as board methods that take the item's id.
 * Editing and reopening first open a form, rendered beside this dialog and not inside it, and this
 * dialog cannot be dismissed until that form has closed.
 */
import { canEditWorkItem, type WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Notice } from '../form/notice.tsx';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { hasFailedRegression, isSessionDeleted, workItemBlockedReason } from '../model/work-item-events.ts';
import { deliveryModeLabels, labelOf, workItemStatusLabels } from '../model/work-item-labels.ts';
import { canDeleteWorkItem, workItemActions } from '../model/work-item-rules.ts';
import { ActionButton } from './action-button.tsx';
import { DeliveryFacts } from './delivery-facts.tsx';
import { DeliveryReport } from './delivery-report.tsx';
import { ExecutionHistory } from './execution-history.tsx';
import { MilestoneList } from './milestone-list.tsx';
import { Section } from './sections.tsx';
import { TaskActions } from './task-actions.tsx';
import { TaskExperience } from './task-experience.tsx';
import { TaskFacts } from './task-facts.tsx';
import { useConsent } from './use-consent.tsx';
import { useQuestion } from './use-question.ts';
import { WorkItemBadge } from './work-item-badge.tsx';
import { WorkItemDialog } from './work-item-dialog.tsx';
import { WorkItemEditDialog } from './work-item-edit-dialog.tsx';
import { WorkItemReopenDialog } from './work-item-reopen-dialog.tsx';

interface WorkItemDetailDialogProps {
  board: WorkItemBoard;
  item: WorkItem;
  gitRepository: boolean;
  onClose(): void;
  onOpenSession(sessionId: string): void;
}

/** All details of one work item, and its actions. */
export function WorkItemDetailDialog(props: WorkItemDetailDialogProps) {
  const { board, item, gitRepository, onClose, onOpenSession } = props;
  // A missing history becomes an empty list for the executions, but null for the milestones, so
  // that MilestoneList can tell "not there" from "no events". The learnings are not limited to
  // this item and are filtered by sourceWorkItemId below.
  const { history, learnings } = useStore(board.view);
  // One value for both forms, so that they cannot be open together. Null means that neither is.
  const [form, setForm] = useState<'edit' | 'reopen' | null>(null);
  const content = useRef<HTMLDivElement>(null);
  // Also used when a form closes, because the button that opened it may no longer exist.
  useEffect(() => {
    // Runs after the first render too, as no form is open then. The target is the scrolling div of
    // WorkItemDialog, which can take focus because of its tabIndex of -1. While a form is open,
    // the focus is left to it.
    if (!form) content.current?.focus();
  }, [form]);

  // The forms show the same actionError as the Actions section, so it is dismissed first.
  // Otherwise a new form could open with the failure of an earlier action.
  const openForm = (name: 'edit' | 'reopen') => {
    board.dismissError();
    setForm(name);
  };
  const closeForm = () => setForm(null);
  return (
    <>
      <WorkItemDialog
        heading={item.sourceKey}
        note={item.title}
        width={900}
        margin={180}
        hasCloseButton
        onDismiss={form ? undefined : onClose}
        contentRef={content}
      >
        <div className="grid grid-cols-1 gap-6">
          <StatusRow item={item} board={board} onEdit={() => openForm('edit')} onOpenSession={onOpenSession} />
          <Actions item={item} board={board} gitRepository={gitRepository} onReopen={() => openForm('reopen')} />
          <TaskFacts item={item} board={board} />
          <Delivery item={item} board={board} />
          <DeliveryReport item={item} />
          <TaskExperience learnings={learnings.filter(({ sourceWorkItemId }) => sourceWorkItemId === item.id)} />
          <Acceptance item={item} board={board} />
          <ExecutionHistory item={item} executions={history?.executions ?? []} onOpenSession={onOpenSession} />
          <MilestoneList events={history?.events ?? null} />
        </div>
      </WorkItemDialog>
      {form === 'edit' && <WorkItemEditDialog board={board} item={item} onClose={closeForm} />}
      {form === 'reopen' && (
        <WorkItemReopenDialog board={board} item={item} onClose={closeForm} onOpenSession={onOpenSession} />
      )}
    </>
  );
}

interface PartProps {
  item: WorkItem;
  board: WorkItemBoard;
}

/**
 * Selects only the busy flag from the store, so a change of the history or an error does not by
 * itself draw this row again. The session button needs a rootSessionId and is left out without
 * one.
 */
function StatusRow(props: PartProps & { onEdit(): void; onOpenSession(sessionId: string): void }) {
  const { item, board, onEdit, onOpenSession } = props;
  const { t } = useTranslation();
  const busy = useStore(board.view, (view) => view.busy);
  const { status, type, deliveryMode, rootSessionId } = item;
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2 text-row">
      <WorkItemBadge item={item} statusName={labelOf(workItemStatusLabels, status)} />
      <span className="text-ink-3">{type}</span>
      <span>{labelOf(deliveryModeLabels, deliveryMode, deliveryModeLabels.AUTO)}</span>
      <span className="ml-auto flex gap-2">
        {canEditWorkItem(item) && (
          <ActionButton busy={busy} onClick={onEdit}>
            {t('halden.digitalEmployeeText.text087')}
          </ActionButton>
        )}
        {rootSessionId && (
          <Button size="small" onClick={() => onOpenSession(rootSessionId)}>
            {t('halden.digitalEmployeeText.text074')}
          </Button>
        )}
      </span>
    </div>
  );
}

/**
 * Disappears only if the project is a git repository, there is no error and no action is possible.
 * Without a repository the section stays even with no actions, because it then carries the warning
 * that one is required.
 */
function Actions(props: PartProps & { gitRepository: boolean; onReopen(): void }) {
  const { item, board, gitRepository, onReopen } = props;
  const { t } = useTranslation();
  const askToAllow = useConsent();
  const { busy, history, actionError, refreshError, historyError } = useStore(board.view);
  const sessionDeleted = isSessionDeleted(item, history?.events ?? []);
  // One error is shown at a time: that of the user's action goes before that of a refresh, and the
  // history's comes last.
  const error = actionError ?? refreshError ?? historyError;
  if (gitRepository && !error && workItemActions(item, gitRepository, sessionDeleted).length === 0) return null;

  // Runs an action, and again if the user consents. The first call has no `allowed`; if the board
  // calls `ask` with a refusal reason, the consent dialog puts the question, and its answer starts
  // the same action with that reason as `allowed`. So run('execute') can lead to run('execute',
  // reason).
  const run = (action: 'execute' | 'continue', allowed?: RefusalReason) => {
    const name = t(`halden.employeeTaskActions.${action}`);
    const ask = (question: RefusalReason) => askToAllow(name, question, (answered) => run(action, answered));
    // The action's name is both the method of the board and the end of the translation key above,
    // so renaming one means renaming all three.
    void board[action](item.id, ask, allowed);
  };
  return (
    <Section title={t('halden.employeeTaskActions.management')}>
      <TaskActions
        task={item}
        busy={busy}
        gitRepository={gitRepository}
        sessionDeleted={sessionDeleted}
        onStart={() => run('execute')}
        onContinue={() => run('continue')}
        onRetry={(id) => void board.retryDelivery(id)}
        onReopen={onReopen}
        onStatus={(id, status) => void board.setStatus(id, status)}
      />
      {!gitRepository && <p className="mt-2 text-row text-warn">{t('halden.employeeManagement.gitProjectRequired')}</p>}
      {error && (
        <Notice tone="bad" className="mt-3">
          {error}
        </Notice>
      )}
    </Section>
  );
}

function Delivery({ item, board }: PartProps) {
  const { t } = useTranslation();
  const ask = useQuestion();
  const { busy, history } = useStore(board.view);
  const deletion = t('halden.digitalEmployeeText.text084');
  const events = history?.events ?? [];
  // The item is deleted only from the callback of the question. The button and the question share
  // the word in `deletion`.
  const askToDelete = () => ask(t('halden.digitalEmployeeText.text057'), deletion, () => void board.delete(item.id));
  return (
    <>
      <DeliveryFacts
        item={item}
        blockedReason={workItemBlockedReason(item, events)}
        regressionFailed={hasFailedRegression(item, events)}
        busy={busy}
        readOnlyCopies={() => board.readOnlyCopies(item.id)}
        onCleanWorktree={() => void board.cleanWorktree(item.id)}
      />
      {canDeleteWorkItem(item) && (
        <ActionButton className="justify-self-start enabled:text-bad" busy={busy} onClick={askToDelete}>
          {deletion}
        </ActionButton>
      )}
    </>
  );
}

/**
 * Gives one of three results: nothing unless the status is COMPLETED or MERGED, a line of text
 * once deliveryAcceptedAt is set, and otherwise the button that accepts. The status is tested
 * first, so an item with an acceptance date but another status shows nothing. The hooks stand
 * above the early returns because React needs them in each render.
 */
function Acceptance({ item, board }: PartProps) {
  const { t } = useTranslation();
  const busy = useStore(board.view, (view) => view.busy);
  if (item.status !== 'COMPLETED' && item.status !== 'MERGED') return null;
  if (item.detail.deliveryAcceptedAt) {
    return <p className="text-ok text-row">{t('halden.digitalEmployeeRelease.accepted')}</p>;
  }
  return (
    <ActionButton
      size="normal"
      look="primary"
      className="justify-self-start"
      busy={busy}
      onClick={() => void board.acceptDelivery(item.id)}
    >
      {t('halden.digitalEmployeeRelease.accept')}
    </ActionButton>
  );
}
