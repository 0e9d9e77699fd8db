/*
 * Draws the form of a new task without owning its data. An edit leaves through `onChange` as a
 * partial change and comes back as a new `draft`, from which the valid employees, the length hints
 * and the readiness are worked out on each render. The workspace comes first, because it decides
 * which employees can be chosen. There are two ways out with a result: submitting the form saves
 * the task, and the assign button also asks for a run.
 */
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { ConfigProvider, Input, Select } from 'antd';
import { type ReactNode, type Ref, useId } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useEscape } from '../../shell/kit/escape.ts';
import { Field } from '../../shell/kit/field.tsx';
import { useReturnFocus } from '../../shell/kit/return-focus.ts';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { Disclosure } from '../form/disclosure.tsx';
import { excessOf } from '../form/text-excess.ts';
import { workspaceName } from '../form/workspace-name.ts';
import { isGitWorkspace, type WorkspaceCapabilities } from '../model/employee-rules.ts';
import { assignableEmployees, type NewTaskDraft } from '../model/new-task.ts';
import { deliveryModeLabels } from '../model/work-item-labels.ts';

/**
 * The inputs do not cut text off at these limits. Text that is too long stays in the field, marked
 * as an error with a hint, and blocks both saving and assigning.
 */
const MAX_TITLE_LENGTH = 500;
const MAX_DESCRIPTION_LENGTH = 10_000;
/**
 * Sets the order of the options. The type does not demand completeness, so a mode added to
 * `DeliveryMode` is not offered until it is listed here.
 */
const DELIVERY_MODES: DeliveryMode[] = ['AUTO', 'RESEARCH', 'CODE'];

interface NewTaskFormProps {
  ref: Ref<HTMLFormElement>;
  draft: NewTaskDraft;
  /**
   * Disables the antd fields through `ConfigProvider`. The buttons and the Escape key check it
   * separately.
   */
  busy: boolean;
  employees: readonly EmployeeRecord[];
  workspaces: readonly Workspace[];
  /**
   * Used for the notes about Git alone. A workspace without Git can still be chosen and submitted.
   */
  workspaceCapabilities: WorkspaceCapabilities;
  /**
   * Receives just the fields that changed, so the receiver must merge them into the draft and not
   * replace it.
   */
  onChange(change: Partial<NewTaskDraft>): void;
  /**
   * With `false` the task is saved and not started, with `true` it is started as well.
   */
  onSubmit(run: boolean): void;
  onCancel(): void;
}

/** The form that assigns a task in one workspace to an employee. */
export function NewTaskForm(props: NewTaskFormProps) {
  const { ref, draft, busy, employees, onChange, onSubmit, onCancel } = props;
  const { t } = useTranslation();
  const heading = useId();
  // A form that opens with a kept draft holds text before any input event has happened.
  // `typedBefore` tells the hook about that text.
  const { onInput, leave } = useTypedInput({
    typedBefore: draft.title !== '' || draft.description !== '',
    stored: true,
  });
  useReturnFocus();
  // Handles the Escape key, which would otherwise close the whole page.
  useEscape(true, () => !busy && leave(onCancel));

  // The same list fills the select and decides `ready`, so an employee who is not offered cannot
  // be submitted.
  const assignable = assignableEmployees(employees, draft.workspaceId);
  const titleExcess = excessOf(draft.title, MAX_TITLE_LENGTH);
  const descriptionExcess = excessOf(draft.description, MAX_DESCRIPTION_LENGTH);
  // A filled `employeeId` is not enough, because it may come from the task filter and not fit the
  // workspace. A title of three spaces fails too, while an empty description passes.
  // `submitNewTask` repeats the checks for a missing workspace, employee or title, but the length
  // limits and the match of employee and workspace are checked here.
  const ready =
    draft.workspaceId !== '' &&
    assignable.some(({ id }) => id === draft.employeeId) &&
    draft.title.trim() !== '' &&
    !titleExcess &&
    !descriptionExcess;
  // Connects a text field to the draft key of the same name. The union admits just the keys that
  // are edited as plain text.
  const bind = (key: 'title' | 'description' | 'regressionCommand' | 'regressionWorkingDirectory') => ({
    value: draft[key],
    // Typing "Fix" into the title calls `onChange({ title: 'Fix' })`.
    onChange: ({ target }: { target: { value: string } }) => onChange({ [key]: target.value }),
  });

  return (
    <ConfigProvider componentDisabled={busy}>
      <form
        ref={ref}
        aria-labelledby={heading}
        onInput={onInput}
        className="mt-4 grid gap-4 rounded-12 border border-line p-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault();
          // Pressing Enter in a single-line field also arrives here, so it saves the task without
          // starting it.
          if (ready && !busy) onSubmit(false);
        }}
      >
        <h2 id={heading} className="text-title">
          {t('halden.employeeManagement.newTask')}
        </h2>
        <PlaceFields {...props} assignable={assignable} />
        <Field label={t('halden.employeeManagement.taskTitle')} hint={titleExcess}>
          {(id) => <Input id={id} required status={titleExcess && 'error'} {...bind('title')} />}
        </Field>
        <Field label={t('halden.employeeTaskActions.description')} hint={descriptionExcess}>
          {(id) => <Input.TextArea id={id} rows={3} status={descriptionExcess && 'error'} {...bind('description')} />}
        </Field>
        <Field label={t('halden.employeeManagement.deliveryMode')}>
          {(id) => (
            <Select
              id={id}
              className="w-full @2xl:w-60"
              options={DELIVERY_MODES.map((mode) => ({ value: mode, label: t(deliveryModeLabels[mode]) }))}
              value={draft.deliveryMode}
              onChange={(deliveryMode) => onChange({ deliveryMode })}
            />
          )}
        </Field>
        <Disclosure title={t('halden.digitalEmployeeRelease.advanced')} titleClassName="text-ink-2">
          <div className="mt-3 grid gap-4 @2xl:grid-cols-2">
            <Field label={t('halden.employeeManagement.regressionCommand')}>
              {(id) => <Input id={id} spellCheck={false} className="font-mono" {...bind('regressionCommand')} />}
            </Field>
            <Field label={t('halden.employeeManagement.regressionDirectory')}>
              {(id) => (
                <Input id={id} spellCheck={false} className="font-mono" {...bind('regressionWorkingDirectory')} />
              )}
            </Field>
          </div>
        </Disclosure>
        <div className="flex flex-wrap justify-end gap-2">
          <Button look="text" disabled={busy} onClick={onCancel}>
            {t('halden.employeeManagement.cancel')}
          </Button>
          <Button type="submit" disabled={busy || !ready}>
            {t('halden.employeeTaskActions.saveOnly')}
          </Button>
          <Button look="primary" busy={busy} disabled={!ready} onClick={() => onSubmit(true)}>
            {t(busy ? 'halden.employeeManagement.assigning' : 'halden.employeeManagement.assign')}
          </Button>
        </div>
      </form>
    </ConfigProvider>
  );
}

/**
 * Choosing a workspace also empties the employee, since the new workspace may allow different
 * ones. Until a workspace is chosen, the employee select stays disabled.
 */
function PlaceFields(props: Omit<NewTaskFormProps, 'ref'> & { assignable: readonly EmployeeRecord[] }) {
  const { draft, busy, assignable, workspaces, workspaceCapabilities, onChange } = props;
  const { t } = useTranslation();
  const noGit = t('halden.employeeManagement.gitToolsUnavailable');
  const isGit = (id: string) => isGitWorkspace(workspaceCapabilities, id);

  const workspaceOption = (workspace: Workspace) => {
    const { id } = workspace;
    const remote = workspace.workspaceType === 'remote';
    // Being remote outranks missing Git: a remote workspace gets the note on local execution, a
    // local one without Git gets `noGit`, and a local one with Git gets `false`, which leaves the
    // bare name in the list.
    const note = remote ? t('halden.employeeManagement.localExecutionOnly') : !isGit(id) && noGit;
    // Remote workspaces stay in the list with their note, so the user sees why they cannot be
    // chosen.
    return { value: id, label: workspaceName(workspace, t), note, disabled: remote };
  };

  return (
    <div className="grid gap-4 @2xl:grid-cols-2">
      <Field label={t('halden.employeeManagement.executionWorkspace')}>
        {(id) => (
          <Select
            id={id}
            autoFocus
            aria-required
            className="w-full"
            options={[
              { value: '', label: t('halden.employeeManagement.chooseWorkspace'), note: false as const },
              ...workspaces.map(workspaceOption),
            ]}
            optionRender={({ data: { label, note } }) => (
              <span className="whitespace-normal">{note ? `${label} · ${note}` : label}</span>
            )}
            labelRender={chosenLabel}
            value={draft.workspaceId}
            onChange={(workspaceId) => onChange({ workspaceId, employeeId: '' })}
          />
        )}
      </Field>
      <Field label={t('halden.employeeManagement.assignee')}>
        {(id) => (
          <Select
            id={id}
            aria-required
            className="w-full"
            disabled={busy || !draft.workspaceId}
            options={[
              { value: '', label: t('halden.employeeManagement.chooseEmployee') },
              ...assignable.map((employee) => ({ value: employee.id, label: employee.name })),
            ]}
            labelRender={chosenLabel}
            // The employee that the list is filtered by may not be allowed in this workspace.
            value={assignable.some((employee) => employee.id === draft.employeeId) ? draft.employeeId : ''}
            onChange={(employeeId) => onChange({ employeeId })}
          />
        )}
      </Field>
      {draft.workspaceId && !isGit(draft.workspaceId) && (
        <p className="-mt-2 text-cap text-warn @2xl:col-span-2">{noGit}</p>
      )}
      {draft.workspaceId && assignable.length === 0 && (
        <p className="-mt-2 text-cap text-warn @2xl:col-span-2">
          {t('halden.employeeManagement.noAssignableEmployee')}
        </p>
      )}
    </div>
  );
}

/** The option "Please choose" has an empty value, which is no choice. */
function chosenLabel({ value, label }: { value?: string | number; label?: ReactNode }) {
  // Shared by both selects: '' shows its label in a paler colour, any other value shows the label
  // unchanged.
  return value === '' ? <span className="text-ink-3">{label}</span> : label;
}
