import { isDatabaseDamaged } from '@velmor/shared/database-faults';
import type { EmployeeDatabase } from './connection.ts';
import { openEmployeeDatabase, setAside } from './database.ts';
import { WorkItemStore } from './work-item-store.ts';

export class StoreClosed extends Error {
  override readonly message = '程序正在退出';
}

/** The one store of the process, opened when it is first needed. Pass `getWorkItemStore` on, not what it gives. */
export class StoreAccess {
  private opened: { database: EmployeeDatabase; store: WorkItemStore } | undefined;
  private closed = false;

  constructor(
    private readonly file: string,
    private readonly needs: ConstructorParameters<typeof WorkItemStore>[1],
    private readonly onSetAside: (copy: string) => void,
  ) {}

  /** After a failure the next call tries again. */
  readonly getWorkItemStore = (): WorkItemStore => {
    // A full reset deletes the file next: opening it again would bring it back.
    if (this.closed) throw new StoreClosed();
    if (!this.opened) {
      const database = openEmployeeDatabase(this.file, this.onSetAside);
      this.opened = { database, store: new WorkItemStore(database, this.needs) };
    }
    return this.opened.store;
  };

  /** Begins a new file when a list could not be read from this one. The work is done in small steps. */
  *check(): Generator<void> {
    const store = this.getWorkItemStore();
    try {
      yield* store.readAll();
    } catch (error) {
      if (!isDatabaseDamaged(error) || this.opened?.store !== store) throw error;
      this.opened.database.close();
      this.opened = undefined;
      setAside(this.file, this.onSetAside);
    }
  }

  close(): void {
    this.closed = true;
    this.opened?.database.close();
    this.opened = undefined;
  }
}
