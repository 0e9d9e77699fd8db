/*
 * Checks that an upgrade of an old database survives a kill at any of its migrations. A bundled
 * program opens a copy of the old file in a process of its own and is killed in the given
 * migration. The file is then opened normally, and its content must equal that of a copy upgraded
 * without interruption.
 */
import { spawnSync } from 'node:child_process';
import { copyFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { openEmployeeDatabase } from './database.ts';
import { oldDatabase, schemaOf } from './testing/old-database.ts';

const ITEM = `INSERT INTO work_items (id, workspace_id, type, source_key, title, status, created_at, updated_at)
  VALUES ('item', 'ws', 'bug', 'BUG-001', 'Title', 'BLOCKED', 'then', 'then')`;

/** Without the random and the current ones. */
function contentOf(file: string): unknown {
  // Opening runs the outstanding migrations, so this call is itself the "next start" that has to
  // complete a killed file.
  const database = openEmployeeDatabase(file);
  try {
    return {
      schema: schemaOf(database),
      versions: database.prepare('SELECT version FROM digital_employee_schema_migrations').all(),
      items: database
        .prepare(`SELECT w.id, w.employee_id, e.execution_number, e.status
          FROM work_items w JOIN work_item_executions e ON e.id = w.current_execution_id`)
        .all(),
      bindings: database.prepare('SELECT * FROM digital_employee_workspace_bindings').all(),
      integrity: database.prepare('PRAGMA integrity_check').all(),
    };
  } finally {
    database.close();
  }
}

test('a kill in any migration leaves a file that the next start completes', async () => {
  const folder = testFolder();
  const program = join(folder, 'program.mjs');
  // SQLite is a compiled module, which cannot be bundled.
  symlinkSync(fileURLToPath(new URL('../../../../node_modules', import.meta.url)), join(folder, 'node_modules'));
  // The child is started with plain node and gets a single script, so the TypeScript sources are
  // bundled first.
  await build({
    input: fileURLToPath(new URL('./testing/killed-opening.ts', import.meta.url)),
    platform: 'node',
    external: '@photostructure/sqlite',
    output: { file: program, codeSplitting: false },
  });

  const old = join(folder, 'old.sqlite');
  const database = oldDatabase(old, 1);
  database.exec(ITEM);
  // With no migration recorded, the opening has to begin at the first one, although the tables of
  // version 1 exist already.
  database.exec('DELETE FROM digital_employee_schema_migrations');
  // Close before copying: only the main file is copied, so nothing may be left in a write-ahead
  // log beside it.
  database.close();
  const copyOfOld = (name: string) => {
    const file = join(folder, name);
    copyFileSync(old, file);
    return file;
  };
  const expected = contentOf(copyOfOld('whole.sqlite'));
  expect(expected).toMatchObject({
    items: [{ id: 'item', execution_number: 1 }],
    integrity: [{ integrity_check: 'ok' }],
  });

  for (let version = 1; version <= 17; version += 1) {
    const file = copyOfOld(`killed-${version}.sqlite`);
    const { signal, stderr } = spawnSync(process.execPath, [program, file, String(version)], { encoding: 'utf8' });
    // The signal proves that the child was killed and did not finish or fail by itself. The empty
    // stderr rules out an error before that.
    expect([signal, stderr]).toEqual(['SIGKILL', '']);
    expect(contentOf(file), `killed in migration ${version}`).toEqual(expected);
  }
});
