/*
 * Builds user-data folders whose employee database looks as if many work items had run.
 * `addWorkItems` copies the hub's skills in, lets the real store create one template item, and
 * then multiplies it in SQL, with one item, one execution and 100 events for each session id.
 * `fillStore` does this in a new temporary folder, which its caller has to remove.
 */
import { cpSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { EmployeeContexts } from '../../../packages/main/digital-employee/context/employee-context.ts';
import { EmployeeCatalogue } from '../../../packages/main/digital-employee/skills/employee-catalogue.ts';
import { openEmployeeDatabase } from '../../../packages/main/digital-employee/store/database.ts';
import { WorkItemStore } from '../../../packages/main/digital-employee/store/work-item-store.ts';

const HUB_SKILLS = fileURLToPath(new URL('../../../platform/cloud/published/hub/skills', import.meta.url));
const EVENTS_EACH = 100;
/**
 * Integer division of the row id by this number forms the groups: rows 8 to 15 fall into group 1.
 * Within a group the events are sorted by their number, so the first event of all eight items
 * precedes the second of any.
 */
const RUN_AT_ONCE = 8;
/** The same number in every store, whatever its size. */
const UNFINISHED = 90;

export interface FilledStore {
  userData: string;
  workspaceId: string;
  /** Spread over the whole store. */
  sampleIds: string[];
}

/** A new user-data folder with work items that have run, the latest of which are unfinished. */
export function fillStore(items: number): FilledStore {
  const userData = mkdtempSync(join(tmpdir(), 'velmor-store-'));
  const workspaceId = 'ws_bench';
  const sessionIds = Array.from({ length: items }, (_, index) => `ses_${index + 1}`);
  addWorkItems(userData, { id: workspaceId, path: userData }, sessionIds, UNFINISHED);
  // Fifty ids at even distances, the last being the last item: 10,000 items give item-200,
  // item-400 and so on, 100 items give item-2, item-4 and so on. With fewer than 50 items, ids
  // repeat.
  const sampleIds = Array.from({ length: 50 }, (_, index) => `item-${Math.ceil(((index + 1) * items) / 50)}`);
  return { userData, workspaceId, sampleIds };
}

/** Adds a work item for each session, with the frozen context of a real employee and 100 events. */
export function addWorkItems(
  userData: string,
  workspace: { id: string; path: string },
  sessionIds: string[],
  unfinished = 0,
): void {
  const skillRoot = join(userData, 'velmor-data/velmor-dev-data/home/.zarn/skills');
  for (const slug of readdirSync(HUB_SKILLS)) {
    // The folder of a skill holds one folder for each version. The one that sorts last as text is
    // taken and copied without its version level.
    const [version = ''] = readdirSync(join(HUB_SKILLS, slug)).sort().reverse();
    cpSync(join(HUB_SKILLS, slug, version), join(skillRoot, slug), { recursive: true });
  }
  const catalogue = new EmployeeCatalogue(() => [skillRoot]);
  const contexts = new EmployeeContexts({ catalogue });
  const database = openEmployeeDatabase(join(userData, 'velmor-data/digital-employee/velmor.sqlite'));
  const store = new WorkItemStore(database, { catalogue, contexts });
  // Going through the real store gives a detail with the context that the engine expects. This
  // item stays in the table beside the numbered ones.
  const template = store.create({
    workspaceId: workspace.id,
    workspacePathSnapshot: workspace.path,
    type: 'bug',
    sourceKey: 'template',
    title: 'Title',
  });
  const detail = JSON.stringify({ ...template.detail, reusableCapability: null, executionMode: 'workspace' });
  // Items numbered up to `unfinished` share three states by remainder: 3 is RUNNING, 1 BLOCKED, 2
  // SETTLING, so 90 gives 30 of each. With the default of 0, every numbered item is COMPLETED.
  const status = `CASE WHEN n > ${unfinished} THEN 'COMPLETED' ELSE
    CASE n % 3 WHEN 0 THEN 'RUNNING' WHEN 1 THEN 'BLOCKED' ELSE 'SETTLING' END END`;
  // One transaction for all the rows, so SQLite commits once and a failure leaves none of them
  // behind.
  database.transaction(() => {
    // The ids arrive as one JSON array. Its keys start at 0, hence the added 1: the first session
    // belongs to item-1, BUG-1 and execution-1.
    database
      .prepare(`WITH sessions (n, id) AS (SELECT key + 1, value FROM json_each(?)) INSERT INTO work_items (id, workspace_id, workspace_path_snapshot, type, source_key, title,
          detail_json, status, root_session_id, execution_workspace_id, current_execution_id, error, created_at, updated_at)
        SELECT 'item-' || n, ?, ?, 'bug', 'BUG-' || n, 'Title', ?, ${status}, id, ?, 'execution-' || n,
          CASE WHEN n > ${unfinished} THEN NULL ELSE 'Reason' END, '2026-01-01T00:00:00.000Z', '2026-01-01T00:00:00.000Z'
        FROM sessions`)
      .run(JSON.stringify(sessionIds), workspace.id, workspace.path, detail, workspace.path);
    // Takes its values from the items just written, so the status and session of an execution
    // agree with its item.
    database.exec(`INSERT INTO work_item_executions (id, work_item_id, execution_number, status, root_session_id,
        detail_json, created_at, updated_at)
      SELECT current_execution_id, id, 1, status, root_session_id, detail_json, created_at, updated_at
      FROM work_items WHERE current_execution_id IS NOT NULL`);
    // Several items run at the same time, so that their events are mixed in the file.
    database.exec(`WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${EVENTS_EACH})
      INSERT INTO work_item_events (id, workspace_id, work_item_id, event_type, actor_type, actor_id, payload_json,
        created_at, execution_id)
      SELECT hex(randomblob(16)), workspace_id, work_items.id, 'session.status', 'integration', root_session_id,
        '{"type":"session.status","properties":{"sessionID":"' || root_session_id || '","status":{"type":"busy"}}}',
        strftime('%Y-%m-%dT%H:%M:%fZ', '2026-01-01', '+' || n || ' minutes'), current_execution_id
      FROM work_items CROSS JOIN numbers WHERE current_execution_id IS NOT NULL
      ORDER BY work_items.rowid / ${RUN_AT_ONCE}, n`);
  });
  database.close();
}
