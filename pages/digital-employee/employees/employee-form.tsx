/*
 * Edits an EmployeeDraft that belongs to the owner, for a new employee or an existing one. The
 * fields read from the draft and report partial changes through onChange, so nothing typed is kept
 * in the form itself. WorkspaceFields decides which workspaces are bound, and this in turn limits
 * the workspaces offered for knowledge documents. Submitting calls onSave once the name and
 * description are acceptable. While saving is true the fields are locked, and the owner reports a
 * failure through error.
 */
import type { RoleListing } from '@velmor/shared/actions/digital-employee';
import type { CatalogSkill } from '@velmor/shared/digital-employee/employee';
import { ConfigProvider, Input } from 'antd';
import { type Ref, useId, useImperativeHandle } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useEscape } from '../../shell/kit/escape.ts';
import { Field } from '../../shell/kit/field.tsx';
import { useReturnFocus } from '../../shell/kit/return-focus.ts';
import { type TypedInput, useTypedInput } from '../../shell/kit/typed-input.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { Disclosure } from '../form/disclosure.tsx';
import { Notice } from '../form/notice.tsx';
import { excessOf } from '../form/text-excess.ts';
import { TickField } from '../form/tick-field.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import type { EmployeeDraft } from '../model/employee-rules.ts';
import { EmployeeCapabilityFieldset } from './employee-capability-fields.tsx';
import { ListboxSelect } from './listbox-select.tsx';

/**
 * The input itself stops at this length, so a name that is too long cannot be typed.
 */
const MAX_NAME_LENGTH = 80;
/**
 * Unlike the name, a description may run over while it is typed or pasted, so no text is cut off.
 * The excess is reported at the field and blocks saving until the text is shortened.
 */
const MAX_DESCRIPTION_LENGTH = 2000;

interface EmployeeFormProps {
  /** Call before something else than the form's own buttons closes it. */
  ref: Ref<TypedInput['leave']>;
  /**
   * A draft without an id is a new employee, which changes the title and leaves out the notice
   * about restored changes.
   */
  draft: EmployeeDraft;
  /** Whether the form opens with what the user has typed earlier. */
  typedBefore: boolean;
  /**
   * Locks the fields and the Cancel button, and makes Escape do nothing, so the form is not closed
   * by these while a save is running.
   */
  saving: boolean;
  error: string;
  roles: readonly RoleListing[];
  skills: readonly CatalogSkill[];
  skillLimit: number;
  workspaces: readonly Workspace[];
  /**
   * Gets only the fields that changed. The owner must merge them into the draft; replacing the
   * draft with them would lose the rest.
   */
  onChange(change: Partial<EmployeeDraft>): void;
  onSave(): void;
  /**
   * The Cancel button calls this directly, whereas Escape passes it to leave first.
   */
  onCancel(): void;
}

/** Creates an employee, or changes one. */
export function EmployeeForm(props: EmployeeFormProps) {
  const { ref, draft, typedBefore, saving, error, roles, skills, skillLimit, workspaces } = props;
  const { onChange, onSave, onCancel } = props;
  const { t } = useTranslation();
  const heading = useId();
  // Used for the visible text and as the label of the list. The list has no change handler here,
  // so the role is shown but cannot be changed in this form.
  const roleLabel = t('halden.employeeManagement.role');
  // Serves three purposes: it is the hint under the field, turns on the error status and keeps the
  // form from being ready. It has to be falsy for a description that fits.
  const descriptionExcess = excessOf(draft.description, MAX_DESCRIPTION_LENGTH);
  // A name of spaces alone trims to nothing and does not count. Trimming is just for this test;
  // the draft keeps the name as typed.
  const ready = draft.name.trim() !== '' && !descriptionExcess;
  // The form element passes on the input events that bubble up from its fields, so a new native
  // field is noticed without extra wiring.
  const { onInput, leave } = useTypedInput({ typedBefore, stored: true });
  // Without a dependency list the handle is set again after each render, so the owner's ref holds
  // the current leave function instead of a DOM element.
  useImperativeHandle(ref, () => leave);
  useReturnFocus();
  // Handles the Escape key, which would otherwise close the whole page.
  useEscape(true, () => !saving && leave(onCancel));

  // Reaches the antd inputs that get no disabled prop of their own, such as the name, the
  // description and the knowledge fields. The other controls are given saving directly.
  return (
    <ConfigProvider componentDisabled={saving}>
      <form
        aria-labelledby={heading}
        onInput={onInput}
        className="grid min-w-0 gap-4 rounded-12 border border-line p-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form and load the page anew. Readiness is
          // tested here as well, so saving does not rest on the button's disabled state alone.
          event.preventDefault();
          if (ready) onSave();
        }}
      >
        <h2 id={heading} className="text-title">
          {t(draft.id ? 'halden.employeeManagement.editEmployee' : 'halden.employeeManagement.newEmployee')}
        </h2>
        {draft.id && typedBefore && <Notice tone="warn">{t('halden.employeeManagement.restoredChanges')}</Notice>}
        <div className="grid gap-4 @4xl:grid-cols-2">
          <Field label={t('halden.employeeManagement.employeeName')}>
            {(id) => (
              <Input
                id={id}
                autoFocus
                required
                maxLength={MAX_NAME_LENGTH}
                value={draft.name}
                onChange={({ target }) => onChange({ name: target.value })}
              />
            )}
          </Field>
          <div className="min-w-0">
            <p className="mb-1.5 text-ink-2 text-row">{roleLabel}</p>
            <ListboxSelect
              label={roleLabel}
              value={draft.roleId}
              options={roles.map(({ id, name }) => ({ value: id, label: name }))}
              disabled={saving}
            />
          </div>
        </div>
        <Field label={t('halden.employeeManagement.responsibilities')} hint={descriptionExcess}>
          {(id) => (
            <Input.TextArea
              id={id}
              rows={4}
              status={descriptionExcess && 'error'}
              value={draft.description}
              onChange={({ target }) => onChange({ description: target.value })}
            />
          )}
        </Field>
        <WorkspaceFields draft={draft} saving={saving} workspaces={workspaces} onChange={onChange} />
        <TickField
          label={t('halden.employeeManagement.enabled')}
          description={t('halden.employeeManagement.disableHelp')}
          checked={draft.enabled}
          disabled={saving}
          onChange={(enabled) => onChange({ enabled })}
        />
        <EmployeeCapabilityFieldset
          value={draft.capabilities}
          skills={skills}
          skillLimit={skillLimit}
          workspaces={workspaces.filter(({ id }) => draft.workspaceIds.includes(id))}
          disabled={saving}
          onChange={(capabilities) => onChange({ capabilities })}
        />
        {error && <Notice tone="bad">{error}</Notice>}
        <div className="flex flex-wrap justify-end gap-2">
          <Button look="text" disabled={saving} onClick={onCancel}>
            {t('halden.employeeManagement.cancel')}
          </Button>
          <Button type="submit" look="primary" busy={saving} disabled={!ready}>
            {t(saving ? 'halden.employeeManagement.saving' : 'halden.employeeManagement.saveEmployee')}
          </Button>
        </div>
      </form>
    </ConfigProvider>
  );
}

function WorkspaceFields(props: Pick<EmployeeFormProps, 'draft' | 'saving' | 'workspaces' | 'onChange'>) {
  const { draft, saving, workspaces, onChange } = props;
  const { t } = useTranslation();
  const heading = useId();
  // Ids in the draft with no workspace to match. Each gets a ticked box labelled with its id,
  // whose one effect is to unbind it; it then leaves this list, which is derived from the draft.
  const removed = draft.workspaceIds.filter((id) => !workspaces.some((workspace) => workspace.id === id));
  // Removing the id first keeps it unique even if it is bound twice. From w1 and w2, binding w3
  // gives w1, w2, w3, and unbinding w1 gives w2. Ids of removed workspaces are carried along until
  // the user unticks them.
  const bind = (id: string, bound: boolean) => {
    const others = draft.workspaceIds.filter((each) => each !== id);
    // Changes the bindings alone. Document paths entered for a workspace stay in the draft's
    // capabilities when it is unbound, although its fields disappear, and show up again if it is
    // bound once more.
    onChange({ workspaceIds: bound ? [...others, id] : others });
  };

  return (
    <fieldset aria-labelledby={heading} className="min-w-0">
      <p id={heading} className="text-ink-2 text-row">
        {t('halden.employeeManagement.serviceWorkspaces')}
      </p>
      <p className="text-cap text-ink-3">{t('halden.employeeManagement.bindingHelp')}</p>
      <div className="mt-2 grid gap-x-4 gap-y-1.5 @4xl:grid-cols-2">
        {workspaces.map((workspace) => (
          <TickField
            key={workspace.id}
            label={workspaceName(workspace, t)}
            checked={draft.workspaceIds.includes(workspace.id)}
            disabled={saving}
            onChange={(bound) => bind(workspace.id, bound)}
          />
        ))}
      </div>
      {removed.length > 0 && (
        <Disclosure
          className="mt-2"
          titleClassName="text-ink-3"
          title={`${t('halden.employeeManagement.removedWorkspaces')}（${removed.length}）`}
        >
          <div className="mt-1.5 grid gap-1.5 pl-5.5">
            {removed.map((id) => (
              <TickField key={id} label={id} checked disabled={saving} onChange={() => bind(id, false)} />
            ))}
          </div>
        </Disclosure>
      )}
    </fieldset>
  );
}
