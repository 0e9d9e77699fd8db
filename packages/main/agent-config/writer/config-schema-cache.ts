/*
 * Keeps the list of permitted keys in memory and replaces it once a schema has been obtained.
 * Reading the list does no I/O and does not wait, so a caller that asks before a refresh has
 * finished gets the built-in defaults. A refresh prefers the keys cached on disk and goes to the
 * network only if those do not fit; a successful fetch rewrites the cache.
 */
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';

export interface ConfigSchemaNeeds {
  schemaUrl: string;
  userDataFolder: string;
  appVersion: string;
  log: Logger;
}

const DEFAULT_CONFIG_KEYS = [
  ...['$schema', 'default_agent', 'agent', 'instructions', 'permission', 'model', 'provider', 'enabled_providers'],
  ...['mcp', 'plugin', 'approval', 'hooks', 'experimental'],
];
const FETCH_TIMEOUT_MS = 15_000;

/** Knows which top-level keys the agent's configuration may have. The schema is fetched once per version of the app. */
export class ConfigSchemaCache {
  private keys: readonly string[] = DEFAULT_CONFIG_KEYS;
  private readonly file: string;

  constructor(private readonly needs: ConfigSchemaNeeds) {
    this.file = join(needs.userDataFolder, 'config', '.zarn-schema-cache.json');
  }

  allowedKeys(): readonly string[] {
    return this.keys;
  }

  /** Never rejects: without a schema the keys are not changed. */
  async refresh(): Promise<void> {
    const keys = this.cachedKeys() ?? (await this.fetchKeys().catch(() => null));
    if (!keys) return;
    this.keys = keys;
    this.needs.log.info(`[ConfigInjector] zarn schema whitelist refreshed: ${keys.length} keys`);
  }

  private cachedKeys(): string[] | null {
    const { version, keys } = readFieldsOrNone(this.file);
    // A cache from another app version, or one with an empty list, counts as absent and leads to a
    // new fetch.
    return version === this.needs.appVersion && Array.isArray(keys) && keys.length > 0 ? keys.map(String) : null;
  }

  private async fetchKeys(): Promise<string[] | null> {
    const response = await fetch(this.needs.schemaUrl, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
    const keys = Object.keys(fieldsOf(fieldsOf(await response.json()).properties));
    // An error response can also carry JSON, so the status is checked before anything is cached. A
    // body that is not JSON has already rejected above, which refresh turns into null.
    if (!response.ok || keys.length === 0) return null;
    replaceFile(this.file, JSON.stringify({ version: this.needs.appVersion, keys }));
    return keys;
  }
}
