/*
 * Stores digital employees in SQLite along with their bindings to workspaces, and decides whether
 * one may take on work. Saving checks the whole input first and then writes the employee and its
 * bindings in one transaction. Reading goes through one conversion, which adds the bindings and
 * normalizes the stored capabilities against the catalogue. Assigning work provisions the
 * workspace before it checks the employee.
 */
import { randomUUID } from 'node:crypto';
import type { EmployeeInput, EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { employeeAgentId } from '../skills/employee-agent-id.ts';
import type { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { DEFAULT_ROLE_ID, findRole } from '../skills/role-catalogue.ts';
import type { EmployeeDatabase, Row } from './connection.ts';
import { insertDefaultEmployee } from './migrations.ts';

const MAX_NAME_LENGTH = 80;
const MAX_DESCRIPTION_LENGTH = 2000;

/** The digital employees, and the workspaces that each of them may work in. */
export class EmployeeStore {
  constructor(
    private readonly database: EmployeeDatabase,
    private readonly catalogue: Pick<EmployeeCatalogue, 'normalizeCapabilities'>,
  ) {}

  /** Binds the default employee to a workspace that is seen for the first time. Later the user may have removed it. */
  provisionWorkspace(workspaceId: string): void {
    // Marking the workspace as known and binding it must succeed together. If only the mark were
    // stored, later calls would skip the binding for good.
    this.database.transaction(() => {
      insertDefaultEmployee(this.database);
      const { changes } = this.database
        .prepare('INSERT OR IGNORE INTO digital_employee_known_workspaces (workspace_id) VALUES (?)')
        .run(workspaceId);
      // An ignored insert reports 0 changes, so this runs only for a new workspace.
      if (changes > 0) this.bind(DEFAULT_ROLE_ID, workspaceId);
    });
  }

  /** Oldest first. */
  list(): EmployeeRecord[] {
    // The id settles the order of employees with equal creation times, which keeps the list
    // stable.
    const rows = this.database.prepare('SELECT * FROM digital_employees ORDER BY created_at, id').all();
    return rows.map((row) => this.recordOf(row));
  }

  find(id: string): EmployeeRecord | null {
    const row = this.database.prepare('SELECT * FROM digital_employees WHERE id = ?').get(id);
    return row ? this.recordOf(row) : null;
  }

  /** Creates an employee, or updates the one with the given id. */
  save(input: EmployeeInput): EmployeeRecord {
    const existing = input.id ? this.find(input.id) : null;
    if (input.id && !existing) throw new Error('员工不存在');
    const { name, description, enabled, roleId, workspaceIds } = checkedInput(input, existing?.roleId);
    // Omitted capabilities keep the stored ones. A new employee without any passes `undefined` and
    // gets the defaults of its role.
    const capabilities = this.catalogue.normalizeCapabilities(input.capabilities ?? existing?.capabilities, roleId);
    // The keys are workspace ids. Capabilities kept from before are checked too: if they hold
    // knowledge for "a", an update that binds only "b" is refused unless it also sends new
    // capabilities.
    if (!Object.keys(capabilities.knowledge).every((id) => workspaceIds.has(id))) {
      throw new Error('知识来源只能配置到已关联的项目');
    }

    const id = existing?.id ?? randomUUID();
    const now = new Date().toISOString();
    return this.database.transaction(() => {
      // On a conflict `role_id` and `created_at` are left out of the update, so an employee keeps
      // both for life, and the first `now` counts only for a new row.
      this.database
        .prepare(`INSERT INTO digital_employees
            (id, role_id, name, description, enabled, created_at, updated_at, capabilities_json)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)
          ON CONFLICT(id) DO UPDATE SET name = excluded.name, description = excluded.description,
            enabled = excluded.enabled, updated_at = excluded.updated_at, capabilities_json = excluded.capabilities_json`)
        .run(id, roleId, name, description, Number(enabled), now, now, JSON.stringify(capabilities));
      // Bindings are replaced as a whole, which drops the workspaces that the input no longer
      // names. A failure further on rolls this back.
      this.database.prepare('DELETE FROM digital_employee_workspace_bindings WHERE employee_id = ?').run(id);
      for (const workspaceId of workspaceIds) this.bind(id, workspaceId);
      return this.existing(id);
    });
  }

  /** Returns the employee. Throws unless it may work in the workspace and has the role that the project requires. */
  requireAssignment(employeeId: string, workspaceId: string, roleId?: string | null): EmployeeRecord {
    // Comes first, so that the default employee can work in a workspace that was never seen. The
    // binding stays even if a check below throws.
    this.provisionWorkspace(workspaceId);
    const employee = this.existing(employeeId);
    if (!employee.enabled) throw new Error('该数字员工已停用');
    if (!employee.workspaceIds.includes(workspaceId)) {
      throw new Error('该员工未关联此工作区，请在员工管理中配置');
    }
    // A project without a required role accepts any employee that passed the checks above.
    if (roleId && employee.roleId !== roleId) throw new Error('员工岗位与项目配置不匹配');
    return employee;
  }

  private existing(id: string): EmployeeRecord {
    const employee = this.find(id);
    if (!employee) throw new Error('员工不存在');
    return employee;
  }

  private bind(employeeId: string, workspaceId: string): void {
    this.database
      .prepare('INSERT OR IGNORE INTO digital_employee_workspace_bindings (employee_id, workspace_id) VALUES (?, ?)')
      .run(employeeId, workspaceId);
  }

  /**
   * Runs one more query per employee for its bindings, sorted so that equal records compare as
   * equal.
   */
  private recordOf(row: Row): EmployeeRecord {
    const [id, roleId] = [String(row.id), String(row.role_id)];
    const bindings = this.database
      .prepare(
        'SELECT workspace_id FROM digital_employee_workspace_bindings WHERE employee_id = ? ORDER BY workspace_id',
      )
      .all(id);
    return {
      id,
      agentId: employeeAgentId(id),
      roleId,
      name: String(row.name),
      description: String(row.description),
      enabled: Boolean(row.enabled),
      workspaceIds: bindings.map(({ workspace_id }) => String(workspace_id)),
      createdAt: String(row.created_at),
      updatedAt: String(row.updated_at),
      // A skill that is no longer installed must not break the listing.
      capabilities: this.catalogue.normalizeCapabilities(JSON.parse(String(row.capabilities_json)), roleId, false),
    };
  }
}

/** Checks the fields, which come from a page. */
function checkedInput(input: Record<keyof EmployeeInput, unknown> | EmployeeInput, fixedRole?: string) {
  const { name, description, enabled, roleId, workspaceIds } = input;
  // Measured after trimming, so a name of blanks counts as empty. `length` counts UTF-16 units, so
  // most emoji take two or more of the 80.
  const nameLength = typeof name === 'string' ? name.trim().length : 0;
  if (typeof name !== 'string' || nameLength === 0 || nameLength > MAX_NAME_LENGTH) {
    throw new Error('员工名称须为 1 至 80 个字符');
  }
  if (typeof description !== 'string' || description.trim().length > MAX_DESCRIPTION_LENGTH) {
    throw new Error('员工职责不能超过 2000 个字符');
  }
  if (typeof enabled !== 'boolean') throw new Error('员工状态不合法');
  if (typeof roleId !== 'string' || !findRole(roleId)) throw new Error('岗位不存在');
  // A new employee has no fixed role and skips this. For an existing one the update would not
  // store another role anyway, so the change is refused openly.
  if (fixedRole && roleId !== fixedRole) throw new Error('已有员工不能变更岗位，请创建新员工');
  if (!Array.isArray(workspaceIds) || !workspaceIds.every((id) => typeof id === 'string' && id.trim() !== '')) {
    throw new Error('工作区关联不合法');
  }
  // The set removes repeated workspaces: "b", "a", "b" becomes "b", "a". Their ids are stored as
  // given, without trimming.
  return {
    name: name.trim(),
    description: description.trim(),
    enabled,
    roleId,
    workspaceIds: new Set<string>(workspaceIds),
  };
}
