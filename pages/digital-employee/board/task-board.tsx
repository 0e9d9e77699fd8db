/*
 * Shows the work items of one workspace from a WorkItemBoard store that lives as long as the
 * mounted component. The outer component reads the open item, the learnings and the error from the
 * store, while TaskList subscribes to the items itself. Picking a row calls openItem on the board,
 * and the dialog appears whenever the store holds an open item. The board is started after
 * mounting and stopped on unmounting. Filters are applied here at render time, so changing one
 * needs no new request.
 */
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { ClipboardList } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { useTranslation } from '../../shell/base/translation.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { LoadingLine } from '../form/loading-line.tsx';
import { Notice } from '../form/notice.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import { WorkItemBoard } from '../model/work-item-board.ts';
import { labelOf, workItemStatusLabels } from '../model/work-item-labels.ts';
import { filterWorkItems, workItemEmployeeName } from '../model/work-item-rules.ts';
import { WorkItemDetailDialog } from '../work-items/work-item-detail-dialog.tsx';
import { WorkItemList } from '../work-items/work-item-list.tsx';
import { FeedbackSyncPanel } from './feedback-sync-panel.tsx';
import { ProjectExperiencePanel } from './project-experience-panel.tsx';

interface TaskBoardProps {
  workspaceId: string;
  /** "" for all, as in the status filter. */
  employeeFilter: string;
  statusFilter: string;
  employees: readonly EmployeeRecord[];
  /** Opens as soon as it is listed. */
  initialTaskId?: string | null;
  onTaskClose(): void;
  onNavigate(sessionId: string, workspaceId: string): void;
  gitRepository?: boolean;
  /** The board is shown in the hub, which has the heading and the form for new tasks. */
  embedded: true;
  hideCreate: true;
}

/** The work items of one workspace and what was learned from them. Another workspace needs a new board, by its key. */
export function DigitalEmployeeTaskBoard(props: TaskBoardProps) {
  const { workspaceId, employeeFilter, initialTaskId = null, onTaskClose, onNavigate, gitRepository = true } = props;
  // The initializer function runs on the first render only, so later renders keep the same store
  // and its subscriptions.
  const [board] = useState(() => new WorkItemBoard(workspaceId));
  // The selector builds a new object on each call, so useShallow compares its fields; without it,
  // each read would look like a change. An action's error takes precedence over one from
  // refreshing.
  const { openItem, learnings, error } = useStore(
    board.view,
    useShallow(({ openItem, learnings, actionError, refreshError }) => ({
      openItem,
      learnings,
      error: actionError ?? refreshError,
    })),
  );

  // First, so that the first list brings it along.
  useEffect(() => board.openItem(initialTaskId), [board, initialTaskId]);
  useEffect(() => {
    board.start();
    return () => board.stop();
  }, [board]);

  return (
    <div className="grid grid-cols-1 gap-3">
      <div className="divide-y divide-line overflow-hidden rounded-12 border border-line bg-surface-2">
        <FeedbackSyncPanel workspaceId={workspaceId} onSynced={() => board.refreshBoard()} />
        {error && (
          <Notice tone="bad" className="rounded-none px-4">
            {error}
          </Notice>
        )}
        <ProjectExperiencePanel
          board={board}
          learnings={learnings.filter(({ employeeId }) => !employeeFilter || employeeId === employeeFilter)}
        />
      </div>
      <TaskList {...props} board={board} />
      {openItem && (
        <WorkItemDetailDialog
          key={openItem.id}
          board={board}
          item={openItem}
          gitRepository={gitRepository}
          onClose={() => {
            // The board drops its item first, then the owner hears of it. The effect that opens
            // initialTaskId runs again only when that id or the board changes, so closing alone
            // does not reopen the dialog.
            board.closeItem();
            onTaskClose();
          }}
          onOpenSession={(sessionId) => onNavigate(sessionId, workspaceId)}
        />
      )}
    </div>
  );
}

function TaskList(props: TaskBoardProps & { board: WorkItemBoard }) {
  const { board, workspaceId, employeeFilter, statusFilter, employees } = props;
  const { t } = useTranslation();
  // Each selector returns a single value, so a plain comparison is enough and useShallow is not
  // needed.
  const items = useStore(board.view, (view) => view.items);
  const failed = useStore(board.view, (view) => view.refreshError !== null);
  // Undefined when the id is not among the known workspaces. One lookup serves all rows, since the
  // items belong to one workspace.
  const workspace = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId));

  // Missing items mean that no list has arrived yet, which differs from an empty list. Once there
  // are items, a failed refresh no longer hides them here.
  if (!items) {
    // The error stands above; whether there are tasks is not known.
    if (failed) return null;
    return <LoadingLine text={t('halden.digitalEmployeeRelease.loading')} className="py-12" />;
  }
  // The empty state also covers filters that match nothing: three items, none of them for the
  // chosen employee, give the same message as no items.
  const shown = filterWorkItems(items, employeeFilter, statusFilter);
  if (shown.length === 0) return <EmptyState icon={ClipboardList} title={t('halden.digitalEmployeeText.text069')} />;
  return (
    <WorkItemList
      items={shown}
      onSelect={(item) => board.openItem(item.id)}
      employeeName={(item) => workItemEmployeeName(item, employees) ?? ''}
      workspaceName={() => workspaceName(workspace, t)}
      statusName={({ status }) => labelOf(workItemStatusLabels, status)}
    />
  );
}
