/*
 * Renders the tasks of digital employees: three filters, the form of a new task while there is a
 * draft, and below them either the board of one workspace or a list across workspaces. The filter,
 * the task rows and the draft all come in as props and every selection goes out through a
 * callback, so a change shows only after the parent passes new props. Whether `filter.workspaceId`
 * is empty decides between the two views. The board gets ids and filter values, while the list is
 * built from the task rows passed in.
 */
import type { EmployeeListing } from '@velmor/shared/actions/digital-employee';
import type { WorkItemRow } from '@velmor/shared/digital-employee/work-item';
import { Select } from 'antd';
import { ClipboardList } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { DigitalEmployeeTaskBoard } from '../board/task-board.tsx';
import { LoadingLine } from '../form/loading-line.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import { isGitWorkspace } from '../model/employee-rules.ts';
import { labelOf, workItemStatusLabels, workItemStatusOrder } from '../model/work-item-labels.ts';
import { filterWorkItems, workItemEmployeeId, workItemEmployeeName } from '../model/work-item-rules.ts';
import { WorkItemList } from '../work-items/work-item-list.tsx';
import { NewTaskForm } from './new-task-form.tsx';
import type { NewTask } from './use-new-task.ts';

/** Which tasks are shown. "" stands for all. */
export interface TaskFilter {
  workspaceId: string;
  employeeId: string;
  status: string;
  /** The task to open on the workspace's board. */
  taskId: string | null;
}

/**
 * The empty strings equal the value of the first option in each of the three selects, so this
 * filter displays their "all" entries.
 */
export const NO_FILTER: TaskFilter = { workspaceId: '', employeeId: '', status: '', taskId: null };

interface WorkbenchProps {
  employees: Pick<EmployeeListing, 'items' | 'workspaceCapabilities'>;
  workspaces: readonly Workspace[];
  /**
   * Used only while no workspace is chosen. While `loading` is true the list stays hidden, even if
   * `items` already has rows.
   */
  tasks: { items: readonly WorkItemRow[]; loading: boolean };
  filter: TaskFilter;
  newTask: NewTask;
  /**
   * Gets only the field that was touched, such as `{ status }`. A receiver that replaced the whole
   * filter with it would lose the other selections.
   */
  onFilter(change: Partial<TaskFilter>): void;
  onTaskClose(): void;
  onShowWork(employeeId: string, workspaceId: string, taskId: string): void;
  onOpenSession(sessionId: string, workspaceId: string): void;
}

/** The tasks of all workspaces, or the board of one. */
export function Workbench(props: WorkbenchProps) {
  // The form sits above the tasks and does not replace them. It is mounted only while
  // `newTask.draft` is set, and the complete props go on to `TaskArea`, which picks the view.
  const { employees, workspaces, filter, newTask, onFilter } = props;
  return (
    <>
      <Filters employees={employees.items} workspaces={workspaces} filter={filter} onFilter={onFilter} />
      {newTask.draft && (
        <NewTaskForm
          ref={newTask.form}
          draft={newTask.draft}
          busy={newTask.busy}
          employees={employees.items}
          workspaces={workspaces}
          workspaceCapabilities={employees.workspaceCapabilities}
          onChange={newTask.change}
          onSubmit={(run) => void newTask.submitNewTask(run)}
          onCancel={newTask.cancel}
        />
      )}
      <div className="mt-4 flex flex-1 flex-col">
        <TaskArea {...props} />
      </div>
    </>
  );
}

function Filters(
  props: Pick<WorkbenchProps, 'workspaces' | 'filter' | 'onFilter'> & { employees: EmployeeListing['items'] },
) {
  // The options do not depend on each other: choosing a workspace does not shorten the list of
  // employees, so a combination may match no task.
  const { employees, workspaces, filter, onFilter } = props;
  const { t } = useTranslation();
  // Added to the names of disabled employees. They stay selectable, so that their tasks can still
  // be filtered.
  const disabled = ` · ${t('halden.employeeManagement.disabled')}`;
  return (
    <div className="flex flex-wrap gap-2">
      <Select
        aria-label={t('halden.employeeManagement.workspaceFilter')}
        className="w-47.5 max-sm:w-full"
        options={[
          { value: '', label: t('halden.employeeManagement.allWorkspaces') },
          ...workspaces.map((workspace) => ({ value: workspace.id, label: workspaceName(workspace, t) })),
        ]}
        value={filter.workspaceId}
        onChange={(workspaceId) => onFilter({ workspaceId })}
      />
      <Select
        aria-label={t('halden.employeeManagement.employeeFilter')}
        className="w-47.5 max-sm:w-full"
        options={[
          { value: '', label: t('halden.employeeManagement.allEmployees') },
          ...employees.map(({ id, name, enabled }) => ({ value: id, label: enabled ? name : name + disabled })),
        ]}
        value={filter.employeeId}
        onChange={(employeeId) => onFilter({ employeeId })}
      />
      <Select
        aria-label={t('halden.employeeManagement.statusFilter')}
        className="w-37.5 max-sm:w-full"
        listHeight={416}
        options={[
          { value: '', label: t('halden.employeeManagement.allStatuses') },
          ...workItemStatusOrder.map((status) => ({ value: status, label: t(workItemStatusLabels[status]) })),
        ]}
        value={filter.status}
        onChange={(status: string) => onFilter({ status })}
      />
    </div>
  );
}

function TaskArea(props: WorkbenchProps) {
  const { employees, workspaces, tasks, filter, onTaskClose, onShowWork, onOpenSession } = props;
  const { t } = useTranslation();
  // This comes before the loading check because the board does not use `tasks`. Its key joins
  // workspace and employee, so going from "w1 e1" to "w1 e2" mounts a new board with fresh state.
  // A new status or task id alone leaves the key as it is and reaches the mounted board as a prop.
  if (filter.workspaceId) {
    return (
      <DigitalEmployeeTaskBoard
        key={`${filter.workspaceId} ${filter.employeeId}`}
        workspaceId={filter.workspaceId}
        employeeFilter={filter.employeeId}
        statusFilter={filter.status}
        employees={employees.items}
        initialTaskId={filter.taskId}
        onTaskClose={onTaskClose}
        onNavigate={onOpenSession}
        gitRepository={isGitWorkspace(employees.workspaceCapabilities, filter.workspaceId)}
        embedded
        hideCreate
      />
    );
  }
  if (tasks.loading) {
    return <LoadingLine text={t('halden.employeeManagement.loading')} className="flex-1 py-8" />;
  }

  // The workspace needs no filtering here, since this point is reached only when none is chosen.
  const shown = filterWorkItems(tasks.items, filter.employeeId, filter.status);
  if (shown.length === 0) {
    // With three workspaces and a filter that matches nothing, the text is that of `emptyTasks`,
    // the same as when there are no tasks at all. Only an empty workspace list gives
    // `noWorkspaces`.
    const reason = workspaces.length > 0 ? 'emptyTasks' : 'noWorkspaces';
    return (
      <div className="grid flex-1">
        <EmptyState icon={ClipboardList} title={t(`halden.employeeManagement.${reason}`)} />
      </div>
    );
  }
  // Built once per render, so that each row finds its workspace by id without searching the array.
  // A task whose workspace is not in the list gets the "unavailable" text below.
  const workspaceNames = new Map(workspaces.map((workspace) => [workspace.id, workspaceName(workspace, t)]));
  return (
    <WorkItemList
      ariaLabel={t('halden.employeeManagement.taskList')}
      items={shown}
      onSelect={(item) => onShowWork(workItemEmployeeId(item), item.workspaceId, item.id)}
      employeeName={(item) =>
        workItemEmployeeName(item, employees.items) ?? t('halden.employeeManagement.defaultEmployee')
      }
      workspaceName={({ workspaceId }) =>
        workspaceNames.get(workspaceId) || t('halden.employeeManagement.unavailableWorkspace')
      }
      statusName={({ status }) => labelOf(workItemStatusLabels, status, 'halden.digitalEmployeeText.text033')}
    />
  );
}
