/*
 * Checks that `StoreAccess` keeps a sound database file and replaces a damaged one. A store is
 * filled so that its details spread over many pages, one page is overwritten with the file closed,
 * and the file is opened again. Opening alone does not notice the damage: `check` has to read the
 * lists before the file is set aside and an empty one begins.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { EmployeeContexts } from '../context/employee-context.ts';
import { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { EmployeeDatabase } from './connection.ts';
import { StoreAccess } from './store-access.ts';

/**
 * The offsets below hold for a database with pages of this size.
 */
const PAGE_BYTES = 4096;
const MARK = 'mark';
const EXECUTION_MARK = 'exec';
const catalogue = new EmployeeCatalogue(() => []);
const needs = { catalogue, contexts: new EmployeeContexts({ catalogue }) };

function accessTo(file: string, aside: string[] = []): StoreAccess {
  const access = new StoreAccess(file, needs, (copy) => aside.push(copy));
  onTestFinished(() => access.close());
  return access;
}

const BUG = { workspaceId: 'ws', type: 'bug', title: 'Title' };

/** A closed store with an item and an execution whose details fill many pages. */
function filledFile(): string {
  const file = join(testFolder(), 'velmor.sqlite');
  const access = accessTo(file);
  const store = access.getWorkItemStore();
  store.create({ ...BUG, sourceKey: 'long', detail: { solution: MARK.repeat(5000) } });
  const { id } = store.create({ ...BUG, sourceKey: 'run' });
  store.createExecution(id);
  store.updateCurrentExecution(id, { detail: { solution: EXECUTION_MARK.repeat(5000) } });
  access.close();
  // Otherwise the pages are still in the log.
  const database = new EmployeeDatabase(file);
  database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  database.close();
  return file;
}

it('keeps a sound store', () => {
  const aside: string[] = [];
  const access = accessTo(filledFile(), aside);
  const store = access.getWorkItemStore();
  // Spreading runs the generator to its end. More than one yield shows that the work is split.
  expect([...access.check()].length).toBeGreaterThan(1);
  expect(access.getWorkItemStore()).toBe(store);
  expect(aside).toEqual([]);
});

/** Finds the pages by what only they contain. */
const PLACES = {
  'a long detail': (content: Buffer) => Math.floor(content.indexOf(MARK.repeat(500)) / PAGE_BYTES) + 1,
  'a long detail of an execution': (content: Buffer) =>
    Math.floor(content.indexOf(EXECUTION_MARK.repeat(500)) / PAGE_BYTES) + 1,
  'an index': (_: Buffer, file: string) => {
    const database = new EmployeeDatabase(file);
    const query = "SELECT rootpage FROM sqlite_master WHERE name = 'idx_work_items_employee_workspace'";
    // SQLite counts pages from 1, the offsets here from 0: root page 8 starts at 7 * 4096.
    const root = Number(database.prepare(query).get()?.rootpage);
    database.close();
    return root - 1;
  },
};

it.each(Object.entries(PLACES))('replaces a store of which a page of %s is damaged', (_, pageOf) => {
  const file = filledFile();
  const content = readFileSync(file);
  // For the details this is the page after the one where the run of marks begins, so it lies
  // inside the text. A match at byte 10000 is on page 2 and gives page 3.
  const page = pageOf(content, file);
  // `fill` changes `content` itself, so the last expectation compares the copy with the damaged
  // bytes.
  writeFileSync(file, content.fill('x', page * PAGE_BYTES, (page + 1) * PAGE_BYTES));

  const aside: string[] = [];
  const access = accessTo(file, aside);
  access.getWorkItemStore();
  expect(aside).toEqual([]);
  // A generator does nothing until it is read, so this is what runs the check.
  Array.from(access.check());

  expect(access.getWorkItemStore().list('ws')).toEqual([]);
  expect(access.getWorkItemStore().create({ ...BUG, sourceKey: 'new' }).title).toBe('Title');
  expect(aside.map((copy) => readFileSync(copy).equals(content))).toEqual([true]);
});
