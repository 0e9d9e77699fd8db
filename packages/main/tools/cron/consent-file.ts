import { existsSync } from 'node:fs';
import { isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import type { ConsentStore } from './cron-consents.ts';

/** Stands for the workspaces without an entry of their own. */
const ALL_OTHERS = '*';

/** Once the file is damaged, nobody knows which workspaces were in it, so the jobs of all need consent again. */
export class ConsentFile implements ConsentStore {
  private readonly document: JsonDocument<Record<string, unknown>>;

  constructor(path: string, log: Logger) {
    const accept = (value: unknown) => (isRecord(value) ? value : null);
    this.document = new JsonDocument(path, { accept, log, mode: 0o600 });
  }

  get(workspaceId: string): unknown {
    const consents = this.read();
    return Object.hasOwn(consents, workspaceId) ? consents[workspaceId] : consents[ALL_OTHERS];
  }

  set(workspaceId: string, consents: unknown[]): void {
    this.document.write({ ...this.read(), [workspaceId]: consents });
  }

  private read(): Record<string, unknown> {
    return this.document.read() ?? (existsSync(this.document.path) ? { [ALL_OTHERS]: [] } : {});
  }
}
