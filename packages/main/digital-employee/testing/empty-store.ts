import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { EmployeeContexts } from '../context/employee-context.ts';
import { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { openEmployeeDatabase } from '../store/database.ts';
import { WorkItemStore } from '../store/work-item-store.ts';

/** A store on a new file, for employees without installed skills. It is closed after the test. */
export function emptyStore() {
  const database = openEmployeeDatabase(join(testFolder(), 'velmor.sqlite'));
  onTestFinished(() => database.close());
  const catalogue = new EmployeeCatalogue(() => []);
  const contexts = new EmployeeContexts({ catalogue });
  const store = new WorkItemStore(database, { catalogue, contexts });
  return { database, contexts, store };
}
