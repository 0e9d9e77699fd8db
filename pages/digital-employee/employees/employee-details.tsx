/*
 * Displays one employee without editing it: state, role, skills, memory, tools and workspaces. It
 * holds no state; everything is derived from the props on each render, and the buttons only report
 * to the owner through onEdit and onInspect. The employee's workspace ids are matched against the
 * known workspaces first, because that result decides both the workspace lists and whether Git
 * tools are shown. Capabilities that the record lacks are replaced by defaults for the role.
 */
import type { RoleListing } from '@velmor/shared/actions/digital-employee';
import type { CatalogSkill, EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { Pencil } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { Disclosure } from '../form/disclosure.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import { defaultEmployeeConfig, isGitWorkspace, type WorkspaceCapabilities } from '../model/employee-rules.ts';

interface EmployeeDetailsProps {
  employee: EmployeeRecord;
  /**
   * Undefined when the employee's role is not known. The role name then drops out of the facts and
   * the list of tools stays empty.
   */
  role: RoleListing | undefined;
  skills: readonly CatalogSkill[];
  workspaces: readonly Workspace[];
  /**
   * Read through isGitWorkspace to decide which tools the employee can use.
   */
  workspaceCapabilities: WorkspaceCapabilities;
  taskCount: number;
  onEdit(): void;
  onInspect(workspaceId: string): void;
}

/** One employee: its description, its capabilities and its workspaces. */
export function EmployeeDetails(props: EmployeeDetailsProps) {
  const { employee, role, skills, workspaces, taskCount, onEdit, onInspect } = props;
  const { t } = useTranslation();
  // An employee without stored capabilities is shown with the defaults for its role. Below, memory
  // counts as off only when enabled is exactly false; if the memory settings are missing, it is
  // shown as on with a limit of 5.
  const { skillIds, memory } = employee.capabilities ?? defaultEmployeeConfig(role);
  // Keeps the order of the workspaces prop, not the order in which the employee was bound to them.
  const bound = workspaces.filter(({ id }) => employee.workspaceIds.includes(id));
  // Ids that the employee still holds although no such workspace is listed. With ids w1 and w9 and
  // workspaces w1 and w2, bound holds w1 and removed holds w9. They have no name to show, so the
  // ids themselves appear in a collapsible list.
  const removed = employee.workspaceIds.filter((id) => !workspaces.some((workspace) => workspace.id === id));
  // One Git workspace among the bound ones is enough to show all the role's tools. Removed ids do
  // not count, and an employee with no bound workspace gets the hint about unavailable Git tools.
  const hasGit = bound.some(({ id }) => isGitWorkspace(props.workspaceCapabilities, id));
  const state = employee.enabled ? 'halden.employeeManagement.enabled' : 'halden.employeeManagement.disabled';
  // The role name can be undefined. Empty entries are filtered out before joining, so no stray
  // separator appears.
  const facts = [t(state), role?.name, t('halden.employeeManagement.taskCount', { count: taskCount })];

  return (
    <article className="min-w-0 divide-y divide-line rounded-12 border border-line">
      <header className="p-4">
        <div className="flex items-start gap-3">
          <div className="min-w-0 flex-1">
            <h2 className="text-title wrap-anywhere">{employee.name}</h2>
            <p className="text-cap text-ink-3">{facts.filter(Boolean).join(' · ')}</p>
          </div>
          <Button size="small" icon={<Pencil size={14} />} onClick={onEdit}>
            {t('halden.employeeManagement.editEmployee')}
          </Button>
        </div>
        <p className="mt-3 select-text whitespace-pre-line text-ink-2 text-row wrap-anywhere">
          {employee.description || t('halden.employeeManagement.noDescription')}
        </p>
      </header>
      <Section title={t('halden.employeeManagement.skills')}>
        <ul className="grid gap-2">
          {skills
            .filter(({ id }) => skillIds.includes(id))
            .map(({ id, name, description }) => (
              <li key={id} className="text-row">
                <p>{name}</p>
                <p className="text-cap text-ink-3">{description}</p>
              </li>
            ))}
        </ul>
      </Section>
      <Section title={t('halden.employeePlatform.memoryTitle')} hint={t('halden.employeePlatform.memoryHelp')}>
        <p className="text-row">
          {memory?.enabled === false
            ? t('halden.employeePlatform.memoryOff')
            : t('halden.employeePlatform.memoryOn', { count: memory?.limit ?? 5 })}
        </p>
      </Section>
      <Section title={t('halden.employeeManagement.tools')} hint={t('halden.employeeManagement.toolsHelp')}>
        <ul className="flex flex-wrap gap-1.5">
          {role?.tools
            .filter(({ id }) => hasGit || !needsGit(id))
            .map(({ id, name, description }) => (
              <li key={id} title={description} className="rounded-4 bg-surface-3 px-2 py-0.5 text-cap text-ink-2">
                {name}
              </li>
            ))}
        </ul>
        {!hasGit && <p className="mt-2 text-cap text-warn">{t('halden.employeeManagement.gitToolsUnavailable')}</p>}
      </Section>
      <Section title={t('halden.employeeManagement.serviceWorkspaces')}>
        {bound.length === 0 && <p className="text-ink-3 text-row">{t('halden.employeeManagement.noBindings')}</p>}
        <ul className="grid grid-cols-1 gap-1">
          {bound.map((workspace) => (
            <li key={workspace.id} className="flex flex-wrap items-baseline justify-between gap-x-4 text-row">
              <span title={workspaceName(workspace, t)} className="min-w-0 truncate">
                {workspaceName(workspace, t)}
              </span>
              <button
                type="button"
                onClick={() => onInspect(workspace.id)}
                className="rounded-4 text-accent-ink hover:underline"
              >
                {t('halden.employeeManagement.inspectWork')}
              </button>
            </li>
          ))}
        </ul>
        {removed.length > 0 && (
          <Disclosure
            className="mt-2"
            titleClassName="text-ink-3"
            title={`${t('halden.employeeManagement.removedWorkspaces')}（${removed.length}）`}
          >
            <ul className="mt-1 select-text pl-5.5 font-mono text-cap text-ink-3">
              {removed.map((id) => (
                <li key={id}>{id}</li>
              ))}
            </ul>
          </Disclosure>
        )}
      </Section>
    </article>
  );
}

/**
 * Goes by the id, not the displayed name. The hyphen is part of the prefix: git-push would match,
 * github would not. A new tool that depends on Git but has another kind of id must be added here,
 * or it is also listed for employees without a Git workspace.
 */
function needsGit(toolId: string): boolean {
  return toolId.startsWith('git-') || toolId === 'merge-request';
}

/**
 * Labels the section by its heading through a generated id, which keeps the several sections of
 * one employee apart. The hint takes no space when it is absent.
 */
function Section({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  const heading = useId();
  return (
    <section aria-labelledby={heading} className="p-4">
      <h3 id={heading} className="font-semibold text-row">
        {title}
      </h3>
      {hint && <p className="text-cap text-ink-3">{hint}</p>}
      <div className="mt-2">{children}</div>
    </section>
  );
}
