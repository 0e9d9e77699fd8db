/*
 * Builds the SQLite tables of the digital employee store and brings a file at an older schema
 * version up to date. `migrate` creates the base tables, then walks an ordered list of steps, runs
 * those that the file has not recorded, and records each in the transaction that did its work. A
 * step's version is its place in the list, so a new one belongs at the end: inserting or removing
 * one would shift the numbers that files already hold. Several steps also fill the columns they
 * add, partly from the JSON detail of the items, so they rely on the columns and tables of the
 * steps before them.
 */
import { randomUUID } from 'node:crypto';
import { fieldsOf } from '@velmor/shared/is-record';
import { jsonOf } from '../../core/base/json-texts.ts';
import { DEFAULT_ROLE_ID, defaultRole } from '../skills/role-catalogue.ts';
import { cnbHost } from './cnb-host.ts';
import type { EmployeeDatabase } from './connection.ts';

/**
 * Runs each time the file is opened. It also contains the columns of later versions, so a migration adds only what is
 * missing.
 */
const BASE_SCHEMA = `
CREATE TABLE IF NOT EXISTS digital_employee_schema_migrations (version INTEGER PRIMARY KEY, applied_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS work_items (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workspace_path_snapshot TEXT,
  type TEXT NOT NULL,
  source_type TEXT NOT NULL DEFAULT 'manual',
  source_key TEXT NOT NULL,
  title TEXT NOT NULL,
  description TEXT,
  priority TEXT,
  detail_json TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL DEFAULT 'NEW',
  root_session_id TEXT UNIQUE,
  worktree_path TEXT,
  branch_name TEXT,
  latest_commit_sha TEXT,
  mr_id TEXT,
  mr_url TEXT,
  mr_status TEXT,
  pipeline_status TEXT,
  review_status TEXT,
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  completed_at TEXT,
  archived_at TEXT,
  UNIQUE(workspace_id, type, source_type, source_key)
);
CREATE INDEX IF NOT EXISTS idx_work_items_workspace_status ON work_items(workspace_id, status, updated_at DESC);
CREATE INDEX IF NOT EXISTS idx_work_items_root_session ON work_items(root_session_id);
CREATE TABLE IF NOT EXISTS work_item_events (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  work_item_id TEXT NOT NULL,
  event_type TEXT NOT NULL,
  actor_type TEXT NOT NULL,
  actor_id TEXT,
  from_status TEXT,
  to_status TEXT,
  payload_json TEXT NOT NULL DEFAULT '{}',
  request_id TEXT,
  created_at TEXT NOT NULL,
  FOREIGN KEY(work_item_id) REFERENCES work_items(id) ON DELETE CASCADE
);
CREATE INDEX IF NOT EXISTS idx_work_item_events_item_created ON work_item_events(work_item_id, created_at ASC);
CREATE TABLE IF NOT EXISTS digital_employee_feedback_sync (
  workspace_id TEXT PRIMARY KEY,
  enabled INTEGER NOT NULL DEFAULT 0,
  after_id INTEGER NOT NULL DEFAULT 0,
  has_more INTEGER NOT NULL DEFAULT 0,
  latest_initialized INTEGER NOT NULL DEFAULT 0,
  updated_at TEXT NOT NULL
);`;

/**
 * One row for each run of an item. `createFirstExecutions` names UNIQUE(work_item_id,
 * execution_number) as its conflict target, so its insert fails without that constraint.
 * `root_session_id` can be NULL in many rows, because SQLite counts NULLs as different in a UNIQUE
 * column. `source_branch` is left to version 9.
 */
const EXECUTIONS = `
CREATE TABLE IF NOT EXISTS work_item_executions (
  id TEXT PRIMARY KEY,
  work_item_id TEXT NOT NULL,
  execution_number INTEGER NOT NULL,
  status TEXT NOT NULL,
  root_session_id TEXT UNIQUE,
  worktree_path TEXT,
  branch_name TEXT,
  target_branch TEXT,
  base_commit_sha TEXT,
  latest_commit_sha TEXT,
  mr_id TEXT,
  mr_url TEXT,
  mr_status TEXT,
  pipeline_status TEXT,
  review_status TEXT,
  error TEXT,
  reopen_reason TEXT,
  detail_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  completed_at TEXT,
  FOREIGN KEY(work_item_id) REFERENCES work_items(id) ON DELETE CASCADE,
  UNIQUE(work_item_id, execution_number)
);
CREATE INDEX IF NOT EXISTS idx_work_item_executions_item_number
  ON work_item_executions(work_item_id, execution_number DESC);
CREATE INDEX IF NOT EXISTS idx_work_item_executions_session ON work_item_executions(root_session_id);`;

/**
 * New files get `project_key` here, at version 12, while a file whose table was made without it
 * gets it at version 17. Where foreign keys are enforced, deleting an item deletes what was
 * learned from it, but deleting an execution just clears `source_execution_id`.
 */
const LEARNINGS = `
CREATE TABLE IF NOT EXISTS digital_employee_capability_learnings (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  workspace_path_snapshot TEXT,
  project_key TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  task_type TEXT NOT NULL,
  kind TEXT NOT NULL,
  title TEXT NOT NULL,
  content TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'candidate',
  source_work_item_id TEXT NOT NULL,
  source_execution_id TEXT,
  evidence_json TEXT NOT NULL DEFAULT '{}',
  fingerprint TEXT NOT NULL,
  use_count INTEGER NOT NULL DEFAULT 0,
  last_used_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  reviewed_at TEXT,
  FOREIGN KEY(source_work_item_id) REFERENCES work_items(id) ON DELETE CASCADE,
  FOREIGN KEY(source_execution_id) REFERENCES work_item_executions(id) ON DELETE SET NULL,
  UNIQUE(project_key, employee_id, task_type, fingerprint)
);
CREATE INDEX IF NOT EXISTS idx_capability_learnings_workspace_status
  ON digital_employee_capability_learnings(workspace_id, status, updated_at DESC);
CREATE INDEX IF NOT EXISTS idx_capability_learnings_project_status
  ON digital_employee_capability_learnings(project_key, employee_id, task_type, status);`;

/**
 * Bindings refer to an employee without ON DELETE, so where foreign keys are enforced the employee
 * row has to exist before its bindings and cannot be deleted while it has one. `capabilities_json`
 * follows at version 15.
 */
const EMPLOYEES = `
CREATE TABLE IF NOT EXISTS digital_employees (
  id TEXT PRIMARY KEY,
  role_id TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT NOT NULL,
  enabled INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS digital_employee_known_workspaces (workspace_id TEXT PRIMARY KEY);
CREATE TABLE IF NOT EXISTS digital_employee_workspace_bindings (
  employee_id TEXT NOT NULL REFERENCES digital_employees(id),
  workspace_id TEXT NOT NULL,
  PRIMARY KEY(employee_id, workspace_id)
);`;

/** The first one is version 1. Never change a released one: files of its version exist. */
const MIGRATIONS: ((database: EmployeeDatabase) => void)[] = [
  () => {
    // The base schema.
  },
  (database) => {
    // The column comes before the index, which names it.
    addColumn(database, 'work_items', 'execution_workspace_id', 'TEXT');
    database.exec(
      'CREATE INDEX IF NOT EXISTS idx_work_items_execution_workspace ON work_items(execution_workspace_id)',
    );
  },
  correctPullRequestLinks,
  (database) => addColumn(database, 'work_items', 'delivery_mode', "TEXT NOT NULL DEFAULT 'AUTO'"),
  (database) => addColumn(database, 'digital_employee_feedback_sync', 'has_more', 'INTEGER NOT NULL DEFAULT 0'),
  (database) => addColumn(database, 'work_items', 'archived_at', 'TEXT'),
  (database) =>
    addColumn(database, 'digital_employee_feedback_sync', 'latest_initialized', 'INTEGER NOT NULL DEFAULT 0'),
  (database) => {
    // The order matters: `createFirstExecutions` selects items by `current_execution_id`, writes
    // `execution_id` on events and inserts into the new table, so both columns and the table have
    // to exist by then.
    addColumn(database, 'work_items', 'current_execution_id', 'TEXT');
    addColumn(database, 'work_item_events', 'execution_id', 'TEXT');
    database.exec(EXECUTIONS);
    createFirstExecutions(database);
  },
  (database) => {
    addColumn(database, 'work_item_executions', 'source_branch', 'TEXT');
    // Rows without a target branch keep NULL in both columns. That includes the rows that
    // `createFirstExecutions` made in the step before, since it sets no target branch.
    database.exec('UPDATE work_item_executions SET source_branch = target_branch WHERE source_branch IS NULL');
  },
  (database) =>
    database.exec(`UPDATE work_item_events
      SET payload_json = '{"truncated":true,"originalBytes":' || length(payload_json) || '}'
      WHERE length(payload_json) > 65536`),
  (database) =>
    database.exec(`UPDATE work_item_events
      SET payload_json = '{"summarized":true,"reason":"legacy_high_frequency_event"}'
      WHERE event_type IN ('session.updated', 'message.updated', 'message.part.updated', 'message.part.delta')
        OR length(payload_json) > 16384`),
  (database) => database.exec(LEARNINGS),
  (database) => {
    // LEARNINGS has neither column, so new files get them here too. Learnings that are already
    // stored become version 1 with an empty history.
    addColumn(database, 'digital_employee_capability_learnings', 'version', 'INTEGER NOT NULL DEFAULT 1');
    addColumn(database, 'digital_employee_capability_learnings', 'history_json', "TEXT NOT NULL DEFAULT '[]'");
  },
  (database) => {
    database.exec(EMPLOYEES);
    // Has to precede the bindings below, which refer to this row by DEFAULT_ROLE_ID.
    insertDefaultEmployee(database);
    // The second insert reads what the first has written. Items in ws_1, ws_1 and ws_2 give two
    // known workspaces and two bindings, both to the default employee. OR IGNORE passes over rows
    // that are already there.
    database.exec(`INSERT OR IGNORE INTO digital_employee_known_workspaces SELECT DISTINCT workspace_id FROM work_items;
      INSERT OR IGNORE INTO digital_employee_workspace_bindings
        SELECT '${DEFAULT_ROLE_ID}', workspace_id FROM digital_employee_known_workspaces`);
  },
  (database) => {
    // The default first gives each stored item to the default employee. `assignRecordedEmployees`
    // then replaces it where the item's detail names another one.
    addColumn(database, 'work_items', 'employee_id', `TEXT NOT NULL DEFAULT '${DEFAULT_ROLE_ID}'`);
    addColumn(database, 'digital_employees', 'capabilities_json', "TEXT NOT NULL DEFAULT '{}'");
    assignRecordedEmployees(database);
    database.exec(`CREATE INDEX IF NOT EXISTS idx_work_items_employee_workspace
        ON work_items(employee_id, workspace_id, status);
      CREATE INDEX IF NOT EXISTS idx_learning_employee_workspace
        ON digital_employee_capability_learnings(employee_id, workspace_id, status, updated_at)`);
  },
  (database) =>
    addColumn(database, 'digital_employee_feedback_sync', 'source_identity', "TEXT NOT NULL DEFAULT 'builtin'"),
  (database) => {
    // The empty default marks the rows that the next statement has to fill. Where the table
    // already has the column, nothing is added.
    addColumn(database, 'digital_employee_capability_learnings', 'project_key', "TEXT NOT NULL DEFAULT ''");
    // A learning of ws_1 without a key gets 'workspace:ws_1'. This comes before the unique index:
    // with empty keys, the same fingerprint in two workspaces would collide and fail the step. The
    // status index is dropped first because a file can hold one of that name over other columns,
    // which IF NOT EXISTS would keep.
    database.exec(`UPDATE digital_employee_capability_learnings SET project_key = 'workspace:' || workspace_id
        WHERE project_key IS NULL OR project_key = '';
      DROP INDEX IF EXISTS idx_capability_learnings_project_status;
      CREATE INDEX idx_capability_learnings_project_status
        ON digital_employee_capability_learnings(project_key, employee_id, task_type, status);
      CREATE UNIQUE INDEX IF NOT EXISTS idx_capability_learnings_project_fingerprint
        ON digital_employee_capability_learnings(project_key, employee_id, task_type, fingerprint)`);
  },
];

/**
 * Brings a file of any version to the current schema. Each step and its record are one transaction, so after a kill the
 * next start continues with the next step.
 * @param upTo Stops at this version. Tests use it to create old files.
 */
export function migrate(database: EmployeeDatabase, upTo = MIGRATIONS.length): void {
  // Comes first because the next line prepares a query on the table of applied versions, which a
  // new file gets here. Tables that exist are left as they are, even if they lack columns of the
  // text above.
  database.transaction(() => database.exec(BASE_SCHEMA));
  const isApplied = database.prepare('SELECT 1 FROM digital_employee_schema_migrations WHERE version = ?');
  // Cutting the end off does not shift the numbers: with `upTo` 8, versions 1 to 8 run and the
  // ninth step is not reached.
  for (const [index, apply] of MIGRATIONS.slice(0, upTo).entries()) {
    const version = index + 1;
    // Looks up each version by itself instead of comparing with the highest one, so a gap in the
    // records is filled. Recorded versions beyond the end of the list are ignored.
    if (isApplied.get(version)) continue;
    // An error leaves the loop here, so no later step runs on a file whose earlier step has
    // failed.
    database.transaction(() => {
      apply(database);
      database
        .prepare('INSERT INTO digital_employee_schema_migrations (version, applied_at) VALUES (?, ?)')
        .run(version, new Date().toISOString());
    });
  }
}

/** Does nothing when the employee exists. */
export function insertDefaultEmployee(database: EmployeeDatabase): void {
  // The role's id goes into `role_id`, while the row's own id is DEFAULT_ROLE_ID, the value that
  // bindings and items store. The insert must not name `capabilities_json`: version 14 calls this
  // before version 15 adds that column. OR IGNORE keeps the name, description and `enabled` of a
  // row that is already there.
  const { id, name, description } = defaultRole();
  const now = new Date().toISOString();
  database
    .prepare(`INSERT OR IGNORE INTO digital_employees (id, role_id, name, description, enabled, created_at, updated_at)
      VALUES (?, ?, ?, ?, 1, ?, ?)`)
    .run(DEFAULT_ROLE_ID, id, name, description, now, now);
}

/**
 * Checks the table first: an earlier program may have been killed after it added the column and before it recorded
 * that.
 */
function addColumn(database: EmployeeDatabase, table: string, column: string, definition: string): void {
  // SQLite takes no bound parameters for the names in ALTER TABLE, so all three texts are put into
  // the statement as they are. Pass constants, never stored data.
  const columns = database.prepare(`SELECT name FROM pragma_table_info('${table}')`).all();
  // Compares the name alone: a column that exists with another type or default stays as it is.
  if (columns.some(({ name }) => name === column)) return;
  // SQLite refuses to add a NOT NULL column without a default other than NULL, so such a
  // definition has to bring one. Stored rows then read that default.
  database.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
}

/**
 * Turns a path such as team/app/pulls/5 on this host into team/app/-/pulls/5. Links that already
 * contain '/-/pulls/' are left out, because that text contains '/pulls/' as well and a second pass
 * would give '/-/-/pulls/'. A NULL link matches none of the conditions.
 */
function correctPullRequestLinks(database: EmployeeDatabase): void {
  // The closing slash ends the host, so a longer host that begins with the same characters does
  // not match.
  const origin = `https://${cnbHost()}/`;
  database
    .prepare(`UPDATE work_items SET mr_url = replace(mr_url, '/pulls/', '/-/pulls/')
      WHERE substr(mr_url, 1, length(?)) = ? AND instr(mr_url, '/pulls/') > 0 AND instr(mr_url, '/-/pulls/') = 0`)
    .run(origin, origin);
}

/** Creates the first execution of items that ran before executions were stored. */
function createFirstExecutions(database: EmployeeDatabase): void {
  // An item counts as started when it has a trace of a run or a status past READY. A READY item
  // with a branch is taken, while a NEW one with none of these fields keeps `current_execution_id`
  // NULL. The ids are read completely before the loop changes the column that they are selected
  // by.
  const started = database
    .prepare(`SELECT id FROM work_items WHERE current_execution_id IS NULL AND (
      root_session_id IS NOT NULL OR worktree_path IS NOT NULL OR branch_name IS NOT NULL
      OR latest_commit_sha IS NOT NULL OR mr_url IS NOT NULL OR status NOT IN ('NEW', 'READY'))`)
    .all();
  for (const { id = null } of started) {
    // Items have no column for the base commit, so it comes from the detail. A value that is not a
    // string is stored as NULL.
    const { baseCommitSha } = detailOf(database, id);
    // An earlier program may have been killed after it inserted this row.
    database
      .prepare(`INSERT INTO work_item_executions (id, work_item_id, execution_number, status, root_session_id,
          worktree_path, branch_name, base_commit_sha, latest_commit_sha, mr_id, mr_url, mr_status, pipeline_status,
          review_status, error, detail_json, created_at, updated_at, completed_at)
        SELECT ?, id, 1, status, root_session_id, worktree_path, branch_name, ?, latest_commit_sha, mr_id, mr_url,
          mr_status, pipeline_status, review_status, error, coalesce(nullif(detail_json, ''), '{}'), created_at,
          updated_at, completed_at
        FROM work_items WHERE id = ? ON CONFLICT(work_item_id, execution_number) DO NOTHING`)
      .run(randomUUID(), typeof baseCommitSha === 'string' ? baseCommitSha : null, id);
    // Read back instead of reusing the generated id: if the row existed, the insert did nothing
    // and that id was never stored.
    const execution = database
      .prepare('SELECT id FROM work_item_executions WHERE work_item_id = ? AND execution_number = 1')
      .get(id);
    const executionId = execution?.id ?? null;
    database.prepare('UPDATE work_items SET current_execution_id = ? WHERE id = ?').run(executionId, id);
    // What happened before executions were stored is counted to the first one. Events that already
    // name an execution keep it.
    database
      .prepare('UPDATE work_item_events SET execution_id = ? WHERE work_item_id = ? AND execution_id IS NULL')
      .run(executionId, id);
  }
}

function assignRecordedEmployees(database: EmployeeDatabase): void {
  const assign = database.prepare('UPDATE work_items SET employee_id = ? WHERE id = ?');
  // Loads just the ids for the whole table. The details follow one by one in the loop.
  for (const { id = null } of database.prepare('SELECT id FROM work_items').all()) {
    const { employeeContext, employeeInstanceId } = detailOf(database, id);
    const { instance, employee } = fieldsOf(employeeContext);
    // The instance comes first, then the separate instance id, then the employee. `??` passes over
    // null and undefined but not over an empty text: an instance id of '' ends the search, and the
    // item goes to the default employee even if a later field has a name.
    const recorded = fieldsOf(instance).id ?? employeeInstanceId ?? fieldsOf(employee).id;
    const isName = typeof recorded === 'string' && recorded.trim() !== '';
    // The name is stored untrimmed, as the detail has it. Trimming just decides whether it is
    // blank.
    assign.run(isName ? recorded : DEFAULT_ROLE_ID, id);
  }
}

/** Reads one item at a time, because a detail can hold whole skill packages. */
function detailOf(database: EmployeeDatabase, id: string | number | null): Record<string, unknown> {
  // Without a row this parses the text 'undefined', which is not JSON and so is treated like a
  // damaged detail.
  const row = database.prepare('SELECT detail_json FROM work_items WHERE id = ?').get(id);
  return fieldsOf(jsonOf(String(row?.detail_json)));
}
