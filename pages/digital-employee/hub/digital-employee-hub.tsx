/*
 * Renders one page with three tabs and holds the state they share: the chosen tab, the task
 * filter, the employees, the tasks and the draft of a new task. The sorted workspace ids drive
 * both loading hooks, whose results go down to the tab that is shown. Callbacks bring actions back
 * up: a task that was saved or could not start ends in `showWork`, which points the filter at it,
 * while a started one leads to its session. The hooks run here rather than inside a tab, so their
 * data outlives a change of tab.
 */
import { Plus } from 'lucide-react';
import { useMemo, useState } from 'react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { canShowSession } from '../../shell/kit/can-show-session.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { ScrollingColumn } from '../../shell/kit/scrolling-column.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { CapabilityCenterPanel } from '../capabilities/capability-center.tsx';
import { EmployeeManagement } from '../employees/employee-management.tsx';
import { Notice } from '../form/notice.tsx';
import { EMPTY_TASK } from '../model/new-task.ts';
import { workItemEmployeeId } from '../model/work-item-rules.ts';
import { useAllWorkItems } from './use-all-work-items.ts';
import { useEmployees } from './use-employees.ts';
import { useNewTask } from './use-new-task.ts';
import { NO_FILTER, type TaskFilter, Workbench } from './workbench.tsx';

/**
 * The order of the keys is the order of the buttons. A new entry also widens `HubTab`, but it
 * shows an empty page until `DigitalEmployeeHub` renders something for it.
 */
const TABS = {
  workbench: 'halden.employeeManagement.workbench',
  employees: 'halden.employeeManagement.employees',
  capabilities: 'halden.employeePlatform.center',
} as const satisfies Record<string, MessageKey>;

type HubTab = keyof typeof TABS;

/** The page of the digital employees: their tasks, the employees themselves, and what they can do. */
export function DigitalEmployeeHub() {
  const { t } = useTranslation();
  const { workspaces, client } = useHalden(({ workspaces, client }) => ({ workspaces, client }));
  const { gotoSession } = useHaldenApp();
  const [tab, setTab] = useState<HubTab>('workbench');
  const [filter, setFilter] = useState(NO_FILTER);

  // Both hooks turn the ids into a string that their effects depend on. Sorting makes ['b', 'a']
  // and ['a', 'b'] the same string, so a mere reordering neither empties the task list nor loads
  // anything again.
  const workspaceIds = useMemo(() => workspaces.map(({ id }) => id).toSorted(), [workspaces]);
  // The flag does not hold loading back. Each change of it loads again, so the list is refreshed
  // on entering the employees tab and on leaving it.
  const employees = useEmployees(workspaceIds, tab === 'employees');
  const tasks = useAllWorkItems(workspaceIds);

  const openSession = (sessionId: string, workspaceId: string) => gotoSession({ workspaceId, sessionId });
  // A task outlives its sessions, which the user may delete in the sidebar.
  const openStoredSession = async (sessionId: string, workspaceId: string) => {
    // Nothing opens without a client or when the check says no. A session that has just been
    // started skips this check and goes through `openSession`.
    if (client && (await canShowSession(client, workspaceId, sessionId))) openSession(sessionId, workspaceId);
  };
  const showWork = (employeeId: string, workspaceId: string, taskId: string | null = null) => {
    // Closing clears the draft and the error but not the kept copy, so typed text returns with the
    // next form. After a refused start, `useNewTask` reports the error later than this call, so it
    // stays visible.
    newTask.close();
    setFilter({ employeeId, workspaceId, status: '', taskId });
    setTab('workbench');
  };
  const newTask = useNewTask({
    workspaceIds,
    onSaved: tasks.add,
    // Reached when a task was saved without a run, and when its start was refused.
    onShowTask: ({ employeeId, workspaceId, id }) => showWork(employeeId, workspaceId, id),
    onOpenSession: openSession,
  });

  // The workspace was removed while its tasks were shown.
  if (filter.workspaceId && !workspaceIds.includes(filter.workspaceId)) {
    // Setting state during rendering makes React render again before the children do. The
    // workspace is then '', so the condition fails and the repetition ends. The employee and the
    // status stay, but the task goes because it belonged to the removed workspace.
    setFilter({ ...filter, workspaceId: '', taskId: null });
  }

  const openForm = () => {
    const workspace = workspaces.find(({ id }) => id === filter.workspaceId);
    // A remote workspace cannot be chosen in the form, so it is not filled in either. With a
    // remote one in the filter, the form starts without a workspace.
    const workspaceId = workspace && workspace.workspaceType !== 'remote' ? workspace.id : '';
    // These values matter just for a fresh form: `open` prefers a draft that is already open, then
    // a kept one.
    newTask.open({ ...EMPTY_TASK, workspaceId, employeeId: filter.employeeId });
  };

  return (
    <ScrollingColumn className="max-w-5xl px-4 pt-5 pb-8 sm:px-6.25">
      <header className="flex flex-wrap items-start gap-x-4 gap-y-3">
        <div className="min-w-60 flex-1">
          <h1 className="text-page">{t('halden.settingsNav.digitalEmployee')}</h1>
          <p className="mt-1 text-ink-2 text-row">{t('halden.employeeManagement.hubDescription')}</p>
        </div>
        {tab === 'workbench' && (
          <Button
            look={newTask.draft ? 'plain' : 'primary'}
            icon={<Plus size={14} />}
            disabled={newTask.busy || employees.error !== ''}
            onClick={openForm}
          >
            {t('halden.employeeManagement.newTask')}
          </Button>
        )}
      </header>
      <HubTabs current={tab} onSelect={setTab} />
      <div className="mt-3 grid gap-2 empty:hidden">
        {employees.error && (
          <Notice
            tone="bad"
            action={
              <Button size="small" onClick={() => void employees.retry()}>
                {t('halden.employeeManagement.retry')}
              </Button>
            }
          >
            {employees.error}
          </Notice>
        )}
        {tasks.incomplete && <Notice tone="warn">{t('halden.employeeManagement.partialLoadFailed')}</Notice>}
        {newTask.error && <Notice tone="bad">{newTask.error}</Notice>}
      </div>
      <div className="mt-3 flex flex-1 flex-col">
        {tab === 'workbench' && (
          <Workbench
            employees={employees}
            workspaces={workspaces}
            tasks={tasks}
            filter={filter}
            newTask={newTask}
            onFilter={(change: Partial<TaskFilter>) => setFilter({ ...filter, taskId: null, ...change })}
            onTaskClose={() => {
              // The task's own page has shown why it did not start.
              newTask.dismissError();
              // Starts from the latest filter, so a call from an older render cannot bring back
              // earlier choices.
              setFilter((before) => ({ ...before, taskId: null }));
            }}
            onShowWork={showWork}
            onOpenSession={openStoredSession}
          />
        )}
        {tab === 'employees' && !employees.loaded && !employees.error && <CenteredSpinner />}
        {tab === 'employees' && employees.loaded && (
          <EmployeeManagement
            employees={employees.items}
            roles={employees.roles}
            skills={employees.skills}
            skillLimit={employees.limits.skillsPerEmployee}
            workspaces={workspaces}
            workspaceCapabilities={employees.workspaceCapabilities}
            taskCounts={countBy(tasks.items, workItemEmployeeId)}
            onSave={employees.save}
            onInspect={showWork}
          />
        )}
        {tab === 'capabilities' && <CapabilityCenterPanel />}
      </div>
    </ScrollingColumn>
  );
}

function HubTabs({ current, onSelect }: { current: HubTab; onSelect(tab: HubTab): void }) {
  const { t } = useTranslation();
  return (
    <nav aria-label={t('halden.employeeManagement.navigation')} className="mt-4 flex flex-wrap gap-1">
      {(Object.keys(TABS) as HubTab[]).map((tab) => (
        <button
          key={tab}
          type="button"
          aria-pressed={tab === current}
          onClick={() => onSelect(tab)}
          className="h-8 rounded-6 px-3 text-ink-2 text-ui transition-colors hover:bg-hover hover:text-ink-1 aria-pressed:bg-selected aria-pressed:text-ink-1"
        >
          {t(TABS[tab])}
        </button>
      ))}
    </nav>
  );
}

/**
 * Keys 'a', 'b', 'a' give { a: 2, b: 1 }. A key without items is absent rather than 0, although
 * the type promises a number, so readers need their own fallback.
 */
function countBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const item of items) counts[keyOf(item)] = (counts[keyOf(item)] ?? 0) + 1;
  return counts;
}
