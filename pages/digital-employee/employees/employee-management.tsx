/*
 * Shows the employees in a list, with the selected one's details or a form beside it.
 * `useEmployeeForm` holds the one open draft, and while there is a draft the form takes the place
 * of the details. Typed changes also go to the kept-employee store, from which `open` restores
 * them. Choosing another employee or starting a new one goes through `leave`, so that an open form
 * can step in first. A successful save forgets the kept texts, selects the returned employee and
 * closes the form.
 */
import type { RoleListing } from '@velmor/shared/actions/digital-employee';
import type { CatalogSkill, EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { Plus, UsersRound } from 'lucide-react';
import { useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import type { TypedInput } from '../../shell/kit/typed-input.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import {
  draftOfEmployee,
  draftOfNewEmployee,
  type EmployeeDraft,
  employeeInputOf,
  type WorkspaceCapabilities,
} from '../model/employee-rules.ts';
import { forgetEmployee, keepEmployee, keptEmployee } from '../model/kept-employee.ts';
import { EmployeeDetails } from './employee-details.tsx';
import { EmployeeForm } from './employee-form.tsx';

interface EmployeeManagementProps {
  /**
   * The page makes no copy of this list, so a saved employee appears only after the parent passes
   * a new one.
   */
  employees: readonly EmployeeRecord[];
  roles: readonly RoleListing[];
  skills: readonly CatalogSkill[];
  skillLimit: number;
  workspaces: readonly Workspace[];
  workspaceCapabilities?: WorkspaceCapabilities;
  /** The number of tasks, by the employee's id. */
  taskCounts: Readonly<Record<string, number>>;
  /** Throws an error with the host's message when it refuses. */
  onSave(input: EmployeeDraft): Promise<EmployeeRecord>;
  onInspect(employeeId: string, workspaceId: string): void;
}

/** The list of employees, and beside it the selected employee or its form. */
export function EmployeeManagement(props: EmployeeManagementProps) {
  const { employees, roles, skills, skillLimit, workspaces, workspaceCapabilities = {}, taskCounts, onInspect } = props;
  const { t } = useTranslation();
  // An empty string means that nothing has been chosen yet.
  const [selectedId, setSelectedId] = useState('');
  // Selecting the returned id matters most for a new employee, whose draft has no id before the
  // save.
  const { draft, typedBefore, saving, error, open, change, close, save } = useEmployeeForm(props, ({ id }) =>
    setSelectedId(id),
  );

  // The mounted form provides this through its `ref`. It is null while no form is open.
  const leaveForm = useRef<TypedInput['leave']>(null);
  // An open form decides whether and when `next` runs, for example after asking the user. Without
  // a form it runs at once.
  const leave = (next: () => void) => (leaveForm.current ? leaveForm.current(next) : next());

  // Falls back to the first employee when nothing is selected or the selected id is not in the
  // list, so this is undefined only for an empty list.
  const shown = employees.find(({ id }) => id === selectedId) ?? employees[0];
  const role = roles.find(({ id }) => id === (draft ?? shown)?.roleId);
  // A new employee starts from this role. Without any role the button for new employees is
  // disabled.
  const [firstRole] = roles;

  const pane = () => {
    // The key remounts the form when the draft of another employee opens, so no internal state
    // carries over. A draft without an id uses `new`.
    if (draft) {
      return (
        <EmployeeForm
          key={draft.id ?? 'new'}
          ref={leaveForm}
          draft={draft}
          typedBefore={typedBefore}
          saving={saving}
          error={error}
          roles={roles}
          skills={skills}
          skillLimit={skillLimit}
          workspaces={workspaces}
          onChange={change}
          onSave={() => void save()}
          onCancel={close}
        />
      );
    }
    // Checked after the draft, so that the first employee can be created while the list is still
    // empty.
    if (!shown) return <EmptyState icon={UsersRound} title={t('halden.employeeManagement.noEmployees')} />;
    return (
      <EmployeeDetails
        employee={shown}
        role={role}
        skills={skills}
        workspaces={workspaces}
        workspaceCapabilities={workspaceCapabilities}
        taskCount={taskCounts[shown.id] ?? 0}
        onEdit={() => open(draftOfEmployee(shown, roles))}
        onInspect={(workspaceId) => onInspect(shown.id, workspaceId)}
      />
    );
  };

  return (
    <>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-3">
        <p className="min-w-60 flex-1 text-ink-3 text-row">{t('halden.employeeManagement.managementDescription')}</p>
        <Button
          look={draft ? 'plain' : 'primary'}
          icon={<Plus size={14} />}
          disabled={saving || !firstRole}
          onClick={() => {
            // Keep the open form of a new employee with its texts.
            if (!firstRole || (draft && !draft.id)) return;
            leave(() => {
              // `close` must come before `open`. It forgets the texts of the form being left and
              // sets the draft to null; in the other order that null would win and no form would
              // open.
              close();
              open(draftOfNewEmployee(firstRole));
            });
          }}
        >
          {t('halden.employeeManagement.newEmployee')}
        </Button>
      </div>
      <div
        className={cn(
          'mt-4 grid flex-1 content-start items-start gap-4',
          employees.length > 0 && '@2xl:grid-cols-[240px_minmax(0,1fr)]',
        )}
      >
        <EmployeeList
          employees={employees}
          currentId={draft ? undefined : shown?.id}
          disabled={saving}
          onSelect={(id) =>
            leave(() => {
              // A click on the employee whose form is open also ends here, and leads back to its
              // details.
              setSelectedId(id);
              close();
            })
          }
        />
        {pane()}
      </div>
    </>
  );
}

interface EmployeeListProps {
  employees: readonly EmployeeRecord[];
  /**
   * Undefined while a form is open, so that no row is marked as pressed.
   */
  currentId: string | undefined;
  /**
   * True during a save, so that the selection cannot change before the host has answered.
   */
  disabled: boolean;
  onSelect(id: string): void;
}

/**
 * Without employees the `ul` has no children, and `empty:hidden` takes it out of the grid, so it
 * leaves no gap above the pane.
 */
function EmployeeList({ employees, currentId, disabled, onSelect }: EmployeeListProps) {
  const { t } = useTranslation();
  return (
    <ul
      aria-label={t('halden.employeeManagement.employeeList')}
      className="grid gap-0.5 empty:hidden @2xl:sticky @2xl:top-4"
    >
      {employees.map(({ id, name, enabled, workspaceIds }) => (
        <li key={id}>
          <button
            type="button"
            disabled={disabled}
            aria-pressed={id === currentId}
            onClick={() => onSelect(id)}
            className="grid w-full rounded-6 px-3 py-2 text-left transition-colors *:truncate enabled:hover:bg-hover aria-pressed:bg-selected"
          >
            <span title={name} className="text-ui">
              {name}
            </span>
            <span className="text-cap text-ink-3">
              {t(enabled ? 'halden.employeeManagement.enabled' : 'halden.employeeManagement.disabled')}
              {' · '}
              {t('halden.employeeManagement.workspaceCount', { count: workspaceIds.length })}
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}

/** Only a save and the user's own decision discard what was typed. The next form of the same employee has it again. */
function useEmployeeForm(
  { onSave }: Pick<EmployeeManagementProps, 'onSave'>,
  onSaved: (employee: EmployeeRecord) => void,
) {
  const { t } = useTranslation();
  // Null means that no form is open. A draft without an id belongs to a new employee.
  const [draft, setDraft] = useState<EmployeeDraft | null>(null);
  // True when the open draft came from the kept texts. The form receives it to tell the user so.
  const [typedBefore, setTypedBefore] = useState(false);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');

  async function save() {
    if (!draft || saving) return;
    setSaving(true);
    setError('');
    try {
      const saved = await onSave(employeeInputOf(draft));
      // Reached only when the host has accepted. After a refusal the draft and its kept texts both
      // remain, so the user can correct them and try again.
      forgetEmployee(draft);
      onSaved(saved);
      setDraft(null);
    } catch (failure) {
      setError(messageOf(failure) || t('halden.employeeManagement.saveFailed'));
    } finally {
      // Runs after success and failure alike. Otherwise the list and the button for new employees
      // would stay disabled after a refusal.
      setSaving(false);
    }
  }

  return {
    draft,
    typedBefore,
    saving,
    error,
    open(next: EmployeeDraft) {
      // `next` holds the current data. If texts were kept for the same employee, the kept draft
      // replaces it.
      const kept = keptEmployee(next);
      setDraft(kept ?? next);
      setTypedBefore(kept !== null);
      setError('');
    },
    // Does not ask before it discards, so callers that might lose typed text have to go through
    // `leave`.
    close() {
      if (draft) forgetEmployee(draft);
      setDraft(null);
      setError('');
    },
    // Fields that change together belong in one call. Each call merges into the draft of the last
    // render, so a second call in the same event would undo the first.
    change(change: Partial<EmployeeDraft>) {
      if (!draft) return;
      setDraft({ ...draft, ...change });
      keepEmployee(draft, change);
    },
    save,
  };
}
