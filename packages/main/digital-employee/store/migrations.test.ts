/*
 * Checks that opening a database file brings it from any earlier version to the current schema and
 * converts its rows. Most tests build a file of an old version, fill and close it, then open it
 * through `openEmployeeDatabase`, which runs the outstanding migrations, and compare the result.
 * Others cover migrations that were done but not recorded, and a file that is damaged.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import type { EmployeeDatabase } from './connection.ts';
import { openEmployeeDatabase } from './database.ts';
import { oldDatabase, schemaOf } from './testing/old-database.ts';

/**
 * The versions 1 to 17. A further migration needs a greater length here, since the tests below
 * expect exactly these versions to be recorded.
 */
const VERSIONS = Array.from({ length: 17 }, (_, index) => index + 1);
/**
 * Nothing here creates the folder `data`, so the opening has to do it.
 */
const newFile = () => join(testFolder(), 'data/velmor.sqlite');

function open(file: string): EmployeeDatabase {
  const database = openEmployeeDatabase(file);
  onTestFinished(() => database.close());
  return database;
}

/** A file of that version with rows, closed. */
function oldFile(version: number, fill: (database: EmployeeDatabase) => void = () => {}): string {
  // The file must be closed before it is returned, because the tests open it again to have it
  // migrated.
  const file = join(testFolder(), 'velmor.sqlite');
  const database = oldDatabase(file, version);
  fill(database);
  database.close();
  return file;
}

/**
 * `more` comes last, so it can add columns or replace the values before it. The values go into the
 * SQL text between single quotes and must not contain any themselves.
 */
function addItem(database: EmployeeDatabase, id: string, status: string, detail: string, more: object = {}): void {
  const values = { id, status, detail_json: detail, source_key: id, ...more };
  const names = Object.keys(values);
  database.exec(`INSERT INTO work_items (workspace_id, type, title, created_at, updated_at, ${names.join(', ')})
    VALUES ('ws', 'bug', 'Title', 'then', 'then', ${Object.values(values)
      .map((value) => `'${value}'`)
      .join(', ')})`);
}

function addEvent(database: EmployeeDatabase, id: string, item: string, type: string, payload = '{}'): void {
  database
    .prepare(`INSERT INTO work_item_events (id, workspace_id, work_item_id, event_type, actor_type, payload_json,
      created_at) VALUES (?, 'ws', ?, ?, 'system', ?, 'then')`)
    .run(id, item, type, payload);
}

it('gives a file of every old version the schema of a new one', () => {
  const database = open(newFile());
  const current = schemaOf(database);
  // A fixed number keeps the comparison below from passing on schemas that both lack a table. It
  // has to change when a migration adds or removes one.
  expect(database.prepare("SELECT count(*) AS tables FROM sqlite_master WHERE type = 'table'").get()?.tables).toBe(9);
  for (const version of VERSIONS) {
    const opened = open(oldFile(version));
    expect(schemaOf(opened), `version ${version}`).toEqual(current);
    // Each version must be recorded exactly once, including those that the old file had already.
    expect(opened.prepare('SELECT version FROM digital_employee_schema_migrations').all()).toEqual(
      VERSIONS.map((each) => ({ version: each })),
    );
  }
});

it.each(VERSIONS)('opens a file whose migration %i was done but not recorded', (version) => {
  const file = newFile();
  const database = openEmployeeDatabase(file);
  const schema = schemaOf(database);
  // The item is stored without a current execution although one exists for it. A migration that
  // runs again has to set the link.
  addItem(database, 'ran', 'BLOCKED', '{}');
  database.exec(`INSERT INTO work_item_executions (id, work_item_id, execution_number, status, created_at, updated_at)
    VALUES ('first', 'ran', 1, 'BLOCKED', 'then', 'then')`);
  // The schema keeps the changes of these migrations while their records are gone. Reopening runs
  // them again on tables that are already converted, so each must cope with finding its work done.
  database.exec(`DELETE FROM digital_employee_schema_migrations WHERE version >= ${version}`);
  database.close();
  const reopened = open(file);
  expect(schemaOf(reopened)).toEqual(schema);
  // Only reruns that begin at version 8 or before include the step that links an item to its
  // execution.
  if (version > 8) return;
  expect(reopened.prepare('SELECT current_execution_id FROM work_items').all()).toEqual([
    { current_execution_id: 'first' },
  ]);
});

it('gives items from before executions the one that they show, with their events', () => {
  const database = open(
    oldFile(7, (old) => {
      // The project path contains "pulls" too, so a careless replacement would damage this
      // address. It must come out as it went in.
      const links = {
        mr_url: 'https://cnb.cool/a/pulls/b/-/pulls/1',
        root_session_id: 'ses_1',
      };
      addItem(old, 'review', 'REVIEW_REQUIRED', '{"baseCommitSha":"abc"}', links);
      // Broken JSON in the detail must not stop the migration. The item still gets an execution,
      // but without a base commit.
      addItem(old, 'damaged', 'BLOCKED', '{');
      // An item that is merely READY has nothing to show from a run, so it gets no execution.
      addItem(old, 'waiting', 'READY', '{}');
      addEvent(old, 'event', 'review', 'session.idle');
    }),
  );
  // The left join keeps items without an execution in the result, so that `waiting` appears with
  // nulls.
  const executions = database
    .prepare(`SELECT w.id, e.execution_number, e.status, e.base_commit_sha, e.mr_url, e.root_session_id
      FROM work_items w LEFT JOIN work_item_executions e ON e.id = w.current_execution_id ORDER BY w.id`)
    .all();
  expect(executions).toEqual([
    {
      id: 'damaged',
      execution_number: 1,
      status: 'BLOCKED',
      base_commit_sha: null,
      mr_url: null,
      root_session_id: null,
    },
    {
      id: 'review',
      execution_number: 1,
      status: 'REVIEW_REQUIRED',
      base_commit_sha: 'abc',
      mr_url: 'https://cnb.cool/a/pulls/b/-/pulls/1',
      root_session_id: 'ses_1',
    },
    { id: 'waiting', execution_number: null, status: null, base_commit_sha: null, mr_url: null, root_session_id: null },
  ]);
  // There is one event, that of `review`, so one row is expected. It must point to the execution
  // that the migration made for its item.
  expect(
    database
      .prepare(
        'SELECT e.execution_id = w.current_execution_id AS same FROM work_item_events e, work_items w WHERE w.id = e.work_item_id',
      )
      .all(),
  ).toEqual([{ same: 1 }]);
});

// The first address lacks the "/-/" and gets it, the second has it and must not get another, and
// the third is on a different host and stays.
it.each([
  ['https://cnb.cool/group/app/pulls/7', 'https://cnb.cool/group/app/-/pulls/7'],
  ['https://cnb.cool/group/app/-/pulls/7', 'https://cnb.cool/group/app/-/pulls/7'],
  ['https://github.com/group/app/pulls/7', 'https://github.com/group/app/pulls/7'],
])('corrects the merge-request address %s to %s', (stored, corrected) => {
  const database = open(oldFile(2, (old) => addItem(old, 'item', 'MERGED', '{}', { mr_url: stored })));
  expect(database.prepare('SELECT mr_url FROM work_items').get()).toEqual({ mr_url: corrected });
});

it('shortens the large and frequent events of old files', () => {
  // The JSON text is 70,000 bytes long: 69,998 letters and two quotes. This is the originalBytes
  // expected below.
  const large = JSON.stringify('x'.repeat(69_998));
  const file = oldFile(9, (old) => {
    addItem(old, 'item', 'NEW', '{}');
    addEvent(old, 'delta', 'item', 'message.part.delta', '{"a":1}');
    addEvent(old, 'idle', 'item', 'session.idle', '{"a":1}');
    addEvent(old, 'large', 'item', 'session.idle', large);
    // The cut leaves 20,000 characters without the closing quote, so this payload is not valid
    // JSON. It gets the same summary as a frequent event, although its type is not one of those.
    addEvent(old, 'medium', 'item', 'session.idle', large.slice(0, 20_000));
  });
  const summary = '{"summarized":true,"reason":"legacy_high_frequency_event"}';
  expect(open(file).prepare('SELECT id, payload_json FROM work_item_events ORDER BY id').all()).toEqual([
    { id: 'delta', payload_json: summary },
    { id: 'idle', payload_json: '{"a":1}' },
    { id: 'large', payload_json: '{"truncated":true,"originalBytes":70000}' },
    { id: 'medium', payload_json: summary },
  ]);
});

it('assigns old items to the employee that their detail names, and binds the default one to their workspaces', () => {
  // The details show the order of preference: the id of the instance, then employeeInstanceId,
  // then the id of the employee, and the default employee when the detail cannot be read. An
  // instance id that is only a blank leads straight to the default and not on to "b".
  const details = {
    damaged: '{',
    instance: '{"employeeContext":{"instance":{"id":"a"},"employee":{"id":"c"}},"employeeInstanceId":"b"}',
    creation: '{"employeeContext":{"employee":{"id":"c"}},"employeeInstanceId":"b"}',
    role: '{"employeeContext":{"employee":{"id":"c"}}}',
    blank: '{"employeeContext":{"instance":{"id":" "}},"employeeInstanceId":"b"}',
  };
  const file = oldFile(13, (old) => {
    for (const [id, detail] of Object.entries(details)) addItem(old, id, 'NEW', detail);
  });
  const database = open(file);
  const rows = database.prepare('SELECT id, employee_id FROM work_items').all();
  expect(Object.fromEntries(rows.map(({ id, employee_id }) => [id, employee_id]))).toEqual({
    damaged: 'software-bug-fixer',
    instance: 'a',
    creation: 'b',
    role: 'c',
    blank: 'software-bug-fixer',
  });
  // Five items share the workspace, yet it is bound once and only to the default employee. The
  // employees a, b and c get no binding.
  expect(database.prepare('SELECT * FROM digital_employee_workspace_bindings').all()).toEqual([
    { employee_id: 'software-bug-fixer', workspace_id: 'ws' },
  ]);
});

it('gives old learnings the key of their workspace', () => {
  // The row is written without a project key, which a later migration has to fill. The expected
  // form is the one that `LearningStore` writes for new learnings.
  const file = oldFile(16, (old) => {
    addItem(old, 'item', 'MERGED', '{}');
    old.exec(`INSERT INTO digital_employee_capability_learnings (id, workspace_id, employee_id, task_type, kind, title,
      content, source_work_item_id, fingerprint, created_at, updated_at)
      VALUES ('learning', 'ws', 'software-bug-fixer', 'bug', 'skill', 'Title', 'Text', 'item', 'f', 'then', 'then')`);
  });
  expect(open(file).prepare('SELECT project_key FROM digital_employee_capability_learnings').all()).toEqual([
    { project_key: 'workspace:ws' },
  ]);
});

it('sets aside a file that is no database and begins anew', () => {
  const file = newFile();
  const first = openEmployeeDatabase(file);
  addItem(first, 'lost', 'NEW', '{}');
  // Moves the write-ahead log into the main file and empties it, so that the main file alone holds
  // the item and damaging it is enough.
  first.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  first.close();
  const content = readFileSync(file);
  // Overwrites the first 4096 bytes, which include the header that marks a file as SQLite. `fill`
  // changes the buffer in place, so `content` is the damaged content from here on, which the last
  // check compares with.
  writeFileSync(file, content.fill('x', 0, 4096));

  const aside: string[] = [];
  // The callback receives the path of the file that was set aside.
  const database = openEmployeeDatabase(file, (copy) => aside.push(copy));
  onTestFinished(() => database.close());

  expect(database.prepare('SELECT id FROM work_items').all()).toEqual([]);
  // Exactly one copy is expected, byte for byte the damaged file, so that whatever is left of the
  // data can still be recovered by hand.
  expect(aside.map((copy) => readFileSync(copy).equals(content))).toEqual([true]);
});
