import { existsSync } from 'node:fs';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import type { ConsentStore } from './cron-consents.ts';

type Consents = Record<string, string[]>;

/** Stands for the workspaces without an entry of their own. */
const ALL_OTHERS = '*';

/** Once the file is damaged, nobody knows which workspaces were in it, so the jobs of all need consent again. */
export class ConsentFile implements ConsentStore {
  private readonly document: JsonDocument<Consents>;

  constructor(path: string, log: Logger) {
    const accept = (value: unknown) => (isRecord(value) ? consentsOf(value) : null);
    this.document = new JsonDocument(path, { accept, log, mode: 0o600 });
    try {
      // Changes only a file of the version that stored a digest for each job. Others know nothing but ids.
      const stored = this.document.read();
      if (stored) this.document.write(stored);
    } catch (error) {
      log.warn('[CronScheduler] The file of consents stays in its earlier form:', error);
    }
  }

  get(workspaceId: string): string[] | undefined {
    const consents = this.read();
    return Object.hasOwn(consents, workspaceId) ? consents[workspaceId] : consents[ALL_OTHERS];
  }

  set(workspaceId: string, jobIds: string[]): void {
    this.document.write({ ...this.read(), [workspaceId]: jobIds });
  }

  private read(): Consents {
    return this.document.read() ?? (existsSync(this.document.path) ? { [ALL_OTHERS]: [] } : {});
  }
}

/** One version stored `{id, digest}` for a job. */
function consentsOf(stored: Record<string, unknown>): Consents {
  const idsIn = (entries: unknown) =>
    (Array.isArray(entries) ? entries : [])
      .map((entry) => (typeof entry === 'string' ? entry : fieldsOf(entry).id))
      .filter((id) => typeof id === 'string');
  return Object.fromEntries(Object.entries(stored).map(([workspaceId, entries]) => [workspaceId, idsIn(entries)]));
}
