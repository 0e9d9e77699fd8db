import { EmployeeDatabase } from '../connection.ts';
import { migrate } from '../migrations.ts';

const LEARNINGS = 'digital_employee_capability_learnings';
/** Columns of the base schema that files from before this version lack. */
const ADDED_LATER = [
  ['digital_employee_feedback_sync', 'has_more', 5],
  ['work_items', 'archived_at', 6],
  ['digital_employee_feedback_sync', 'latest_initialized', 7],
] as const;

/** A file as an earlier program left it. */
export function oldDatabase(file: string, version: number): EmployeeDatabase {
  const database = new EmployeeDatabase(file);
  migrate(database, version);
  for (const [table, column, since] of ADDED_LATER) {
    if (version < since) database.exec(`ALTER TABLE ${table} DROP COLUMN ${column}`);
  }
  if (version >= 12 && version < 17) removeProjectKey(database);
  return database;
}

function removeProjectKey(database: EmployeeDatabase): void {
  const statements = database
    .prepare(`SELECT sql FROM sqlite_master WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type DESC`)
    .all(LEARNINGS);
  database.exec(`DROP TABLE ${LEARNINGS}`);
  for (const { sql } of statements) {
    database.exec(
      String(sql)
        .replace(/project_key TEXT NOT NULL,/, '')
        .replace('project_key', 'workspace_id'),
    );
  }
}

/**
 * Every table with its columns and every index, in an order that does not depend on the file's history. A column that
 * was added to an old table must have a default, so "project_key" has one only there.
 */
export function schemaOf(database: EmployeeDatabase): unknown {
  return database
    .prepare(`SELECT m.type, m.name, c.name AS column_name, c.type AS column_type, c."notnull", c.pk,
        CASE c.name WHEN 'project_key' THEN NULL ELSE c.dflt_value END AS default_value,
        CASE m.type WHEN 'index' THEN m.sql END AS definition
      FROM sqlite_master m LEFT JOIN pragma_table_info(m.name) c ON m.type = 'table'
      WHERE m.name NOT LIKE 'sqlite_%' ORDER BY m.type, m.name, c.name`)
    .all()
    .map(({ definition, ...row }) => ({
      ...row,
      definition: String(definition).replaceAll(/IF NOT EXISTS |\s+/g, ''),
    }));
}
