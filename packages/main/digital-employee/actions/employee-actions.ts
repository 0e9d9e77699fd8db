/*
 * Answers the page's requests to list employees, save one, and read the capability catalogue.
 * Listing first provisions the requested workspaces in the store and notes which of them are git
 * repositories, then joins the employees with the roles and their skills and tools. Saving checks
 * the workspaces, stores the record and only then writes the agent profile from it.
 */
import type { EmployeeListing, RoleListing } from '@velmor/shared/actions/digital-employee';
import type { EmployeeRecord, EmployeeRole } from '@velmor/shared/digital-employee/employee';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, success } from '../../core/channel/action-results.ts';
import { TimeSlices } from '../runs/time-slices.ts';
import type { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { findTool, listRoles } from '../skills/role-catalogue.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { type ActionGuards, isGitWorkspace } from './action-guards.ts';
import { answer } from './answer.ts';

interface Needs {
  guards: ActionGuards;
  getWorkItemStore: () => WorkItemStore;
  catalogue: EmployeeCatalogue;
  /** Writes the agent that runs the employee's sessions. */
  writeAgentProfile: (employee: EmployeeRecord) => unknown;
  log: Logger;
}

export function registerEmployeeActions(actions: ActionDispatcher, needs: Needs): void {
  const { guards, getWorkItemStore, catalogue, writeAgentProfile, log } = needs;

  async function listEmployees(workspaceIds: unknown[]): Promise<EmployeeListing> {
    const { employees } = getWorkItemStore();
    // All ids are checked before the loop starts, so one unknown workspace refuses the whole
    // request before anything is provisioned.
    const workspaces = workspaceIds.map((id) => guards.requireWorkspace(id));
    const workspaceCapabilities: EmployeeListing['workspaceCapabilities'] = {};
    // A folder may need a synchronous git call. The pauses between them keep the event loop free.
    const slices = new TimeSlices();
    for (const workspace of workspaces) {
      employees.provisionWorkspace(workspace.id);
      workspaceCapabilities[workspace.id] = { isGitRepository: isGitWorkspace(workspace) };
      await slices.pause();
    }
    const { skills, limits } = catalogue.listCapabilityCatalog();
    // Replaces the ids in a role by the entries they name and leaves out those that are not found.
    // Skills come in the order of the catalogue, tools in the order of the role.
    const withSkillsAndTools = (role: EmployeeRole): RoleListing => ({
      ...role,
      skills: skills.filter(({ id }) => role.skills.includes(id)),
      tools: role.tools.flatMap((id) => findTool(id) ?? []),
    });
    return {
      items: employees.list(),
      workspaceCapabilities,
      roles: listRoles().map(withSkillsAndTools),
      skills,
      limits,
    };
  }

  actions.on('digitalEmployee:listEmployees', ({ workspaceIds }) =>
    answer(400, () => {
      if (!Array.isArray(workspaceIds)) throw new Refusal('工作区列表不合法');
      return listEmployees(workspaceIds);
    }),
  );

  actions.on('digitalEmployee:saveEmployee', ({ input }) =>
    answer(400, async () => {
      if (!isRecord(input) || !Array.isArray(fieldsOf(input).workspaceIds)) throw new Refusal('员工信息不完整');
      const { employees } = getWorkItemStore();
      const id = trimmedText(input.id);
      // A workspace that has left the list since keeps its employees.
      const bound = (id && employees.find(id)?.workspaceIds) || [];
      // For an employee bound to `a`, the input `[a, b]` keeps `a` without a lookup, while `b`
      // must exist or nothing is saved. A new employee has no bound workspaces, so each id is
      // looked up.
      const workspaceIds = input.workspaceIds.map((each) =>
        bound.includes(each) ? each : guards.requireWorkspace(each).id,
      );
      // These fields follow the spread so that they replace the raw ones of the page. A blank id
      // becomes `undefined`, not an empty text.
      const item = employees.save({ ...input, id: id || undefined, workspaceIds });
      try {
        // The employee is already stored at this point, so the answer carries it even when this
        // step fails.
        await writeAgentProfile(item);
      } catch (error) {
        // Not fatal: every run writes the profile again.
        log.warn('[DigitalEmployee] Agent profile sync deferred:', error);
      }
      return { item };
    }),
  );

  actions.on('digitalEmployee:listCapabilities', () => success(catalogue.listCapabilityCatalog()));
}
