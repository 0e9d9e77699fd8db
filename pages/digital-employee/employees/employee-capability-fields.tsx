/*
 * Edits an employee's capabilities as one controlled value: skills, project skills, memory and
 * knowledge documents. The groups of fields keep no copy of that value; each change passes a whole
 * new EmployeeCapabilities object to onChange, built by spreading the current one. The owner has
 * to hand that object back as value before a change becomes visible. Local state covers just the
 * skill search and the workspace whose documents are shown, so neither is saved with the employee.
 */
import type { CatalogSkill, EmployeeCapabilities } from '@velmor/shared/digital-employee/employee';
import { Input, Select } from 'antd';
import { Search } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Field } from '../../shell/kit/field.tsx';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { TickField } from '../form/tick-field.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import { skillChoices } from '../model/employee-rules.ts';
import { ListboxSelect } from './listbox-select.tsx';

/**
 * The choices run from 1 to 10: index 0 gives 1 and index 9 gives 10.
 */
const MEMORY_LIMITS = Array.from({ length: 10 }, (_, index) => ({ value: index + 1, label: index + 1 }));

interface CapabilityFieldsProps {
  value: EmployeeCapabilities;
  skills: readonly CatalogSkill[];
  /**
   * The largest number of skills that can be ticked. Skills already chosen beyond it are kept and
   * can still be unticked.
   */
  skillLimit: number;
  /** The workspaces from which knowledge documents can be chosen. */
  workspaces: readonly Workspace[];
  disabled: boolean;
  /**
   * Receives the complete value, not just the changed part. Leaving out the spread in a caller
   * would lose the other capabilities.
   */
  onChange(value: EmployeeCapabilities): void;
}

/** The fields for the skills, tools and knowledge of an employee's agent. */
export function EmployeeCapabilityFieldset(props: CapabilityFieldsProps) {
  const { value, disabled, onChange } = props;
  const { t } = useTranslation();
  const heading = useId();
  // Names the list both visibly and for assistive technology. The list offers the current workflow
  // id as its sole option and gets no change handler, so the workflow is displayed here but not
  // edited.
  const workflow = t('halden.employeePlatform.workflow');
  return (
    <fieldset disabled={disabled} aria-labelledby={heading} className="grid min-w-0 gap-4 border-line border-t pt-4">
      <div>
        <p id={heading} className="font-semibold text-ui">
          {t('halden.employeePlatform.configuration')}
        </p>
        <p className="text-cap text-ink-3">{t('halden.employeePlatform.configurationHelp')}</p>
      </div>
      <SkillFields {...props} />
      <TickField
        label={t('halden.employeePlatform.projectSkills')}
        checked={value.projectSkillsEnabled}
        disabled={disabled}
        onChange={(projectSkillsEnabled) => onChange({ ...value, projectSkillsEnabled })}
      />
      <div>
        <p className="mb-1.5 text-ink-2 text-row">{workflow}</p>
        <ListboxSelect
          label={workflow}
          value={value.workflowId}
          options={[{ value: value.workflowId, label: t('halden.employeePlatform.developmentWorkflow') }]}
          disabled={disabled}
        />
      </div>
      <MemoryFields {...props} />
      <KnowledgeFields {...props} />
    </fieldset>
  );
}

/**
 * At the limit, boxes that are not ticked are disabled while ticked ones stay active, so the user
 * can swap one skill for another. With a limit of 3 and three chosen, a fourth can be ticked only
 * after one is removed. The search hides rows but leaves the chosen ids as they are, and the count
 * includes hidden ones.
 */
function SkillFields({ value, skills, skillLimit, disabled, onChange }: CapabilityFieldsProps) {
  const { t } = useTranslation();
  const [search, setSearch] = useState('');
  // A set counts a repeated id once: the ids a, a and b count as 2 towards the limit.
  const chosen = new Set(value.skillIds);
  // A blank search becomes an empty string, which every text includes, so all choices are shown.
  const wanted = search.trim().toLowerCase();
  // The text for unavailable skills is put in before filtering, so a search matches the
  // description that the user sees. Such entries stay in the list, where they can be unticked.
  const choices = skillChoices(skills, value.skillIds).map((choice) => ({
    ...choice,
    description: choice.missing ? t('halden.employeePlatform.skillUnavailable') : choice.description,
  }));
  // The id is removed before it is added again, so ticking never creates a duplicate. From a and
  // b, ticking c gives a, b, c, and unticking a gives just b. Unticking also removes repeated
  // copies.
  const choose = (id: string, checked: boolean) => {
    const others = value.skillIds.filter((each) => each !== id);
    onChange({ ...value, skillIds: checked ? [...others, id] : others });
  };

  return (
    <div className="min-w-0">
      <div className="flex flex-wrap items-end justify-between gap-x-4 gap-y-2">
        <div className="text-row">
          <p className="text-ink-2">{t('halden.employeePlatform.skills')}</p>
          <p className="text-cap text-ink-3 tabular-nums">
            {t('halden.employeePlatform.skillCount', { count: chosen.size, limit: skillLimit })}
          </p>
        </div>
        <Input
          allowClear
          className="w-52"
          prefix={<Search size={14} className="text-ink-3" />}
          aria-label={t('halden.employeePlatform.searchSkills')}
          placeholder={t('halden.employeePlatform.searchSkills')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
          // Enter in this field searches for a skill. It must not submit the employee's form.
          onPressEnter={(event) => event.preventDefault()}
        />
      </div>
      <div className="mt-2 grid max-h-64 gap-x-4 gap-y-2.5 overflow-y-auto rounded-8 border border-line p-3 @4xl:grid-cols-2">
        {choices
          .filter(({ name, description }) => `${name} ${description}`.toLowerCase().includes(wanted))
          .map(({ id, name, description }) => (
            <TickField
              key={id}
              label={name}
              description={description}
              checked={chosen.has(id)}
              disabled={disabled || (!chosen.has(id) && chosen.size >= skillLimit)}
              onChange={(checked) => choose(id, checked)}
            />
          ))}
      </div>
    </div>
  );
}

/**
 * Both fields copy the nested memory object as well as the outer value, so changing one setting
 * keeps the other. Switching memory off locks the limit but does not reset it: a limit of 7 is
 * still there when memory is switched on again.
 */
function MemoryFields({ value, disabled, onChange }: CapabilityFieldsProps) {
  const { t } = useTranslation();
  const { memory } = value;
  return (
    <div className="grid gap-3">
      <TickField
        label={t('halden.employeePlatform.memoryEnabled')}
        description={t('halden.employeePlatform.memoryHelp')}
        checked={memory.enabled}
        disabled={disabled}
        onChange={(enabled) => onChange({ ...value, memory: { ...memory, enabled } })}
      />
      <Field label={t('halden.employeePlatform.memoryLimit')}>
        {(id) => (
          <Select
            id={id}
            className="w-24"
            disabled={disabled || !memory.enabled}
            options={MEMORY_LIMITS}
            value={memory.limit}
            onChange={(limit) => onChange({ ...value, memory: { ...memory, limit } })}
          />
        )}
      </Field>
    </div>
  );
}

/**
 * Edits one workspace's document paths as text, one per line, and leaves the paths of other
 * workspaces in place. The text is split without trimming or dropping blank lines: typing a line
 * break after docs/guide.md stores that path and an empty entry. Joining restores the same text,
 * so the new line does not vanish while the user types. Blank entries therefore reach the owner.
 */
function KnowledgeFields({ value, workspaces, onChange }: CapabilityFieldsProps) {
  const { t } = useTranslation();
  const [chosenId, setChosenId] = useState('');
  // Until the user picks one, or when the picked workspace is no longer offered, the first in the
  // list is shown. With no workspaces the result is undefined, and a request to bind one replaces
  // the fields.
  const workspace = workspaces.find(({ id }) => id === chosenId) ?? workspaces[0];
  return (
    <div className="min-w-0">
      <p className="text-ink-2 text-row">{t('halden.employeePlatform.knowledge')}</p>
      <p className="text-cap text-ink-3">
        {t(workspace ? 'halden.employeePlatform.knowledgeHelp' : 'halden.employeePlatform.bindFirst')}
      </p>
      {workspace && (
        <div className="mt-3 grid gap-3">
          <Field label={t('halden.employeePlatform.knowledgeWorkspace')}>
            {(id) => (
              <Select
                id={id}
                className="w-full"
                options={workspaces.map((each) => ({ value: each.id, label: workspaceName(each, t) }))}
                value={workspace.id}
                onChange={setChosenId}
              />
            )}
          </Field>
          <Field label={t('halden.employeePlatform.knowledgeFiles')}>
            {(id) => (
              <Input.TextArea
                id={id}
                rows={3}
                spellCheck={false}
                className="font-mono text-row"
                placeholder="docs/guide.md"
                value={(value.knowledge[workspace.id] ?? []).join('\n')}
                onChange={({ target }) =>
                  onChange({
                    ...value,
                    knowledge: { ...value.knowledge, [workspace.id]: target.value.split('\n') },
                  })
                }
              />
            )}
          </Field>
        </div>
      )}
    </div>
  );
}
