import { join } from 'node:path';
import { isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../base/host-logger.ts';
import { JsonDocument } from './json-document.ts';

type Values = Record<string, unknown>;

/** Only the user may read settings and keys. */
const OWNER_ONLY = 0o600;

/**
 * Named values in one JSON file of the user-data folder. The file is the only place where they are kept: when the user
 * clears the app's data, nothing here brings it back.
 */
export class KeyValueStore {
  private readonly document: JsonDocument<Values>;

  constructor(folder: string, name: string, log: Logger) {
    this.document = new JsonDocument(join(folder, `${name}.json`), { accept: recordOrNull, log, mode: OWNER_ONLY });
  }

  all(): Values {
    return this.document.read() ?? {};
  }

  get(key: string): unknown {
    const values = this.all();
    return Object.hasOwn(values, key) ? values[key] : undefined;
  }

  /** Returns when the value is on the disk. */
  set(key: string, value: unknown): void {
    this.update({ [key]: value });
  }

  /** Sets several values in one write. An undefined one removes its key. */
  update(values: Values): void {
    this.document.write({ ...this.all(), ...values });
  }

  delete(key: string): void {
    const { [key]: removed, ...others } = this.all();
    if (removed !== undefined) this.document.write(others);
  }
}

function recordOrNull(value: unknown): Values | null {
  return isRecord(value) ? value : null;
}
