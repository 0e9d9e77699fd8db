import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { isMissing } from '../../core/storage/json-document.ts';
import {
  completeCachedEntry,
  FALLBACK_MODELS,
  hasModelId,
  type PlexaModelEntry,
  type PlexaModels,
  toPlexaModelEntry,
} from './plexa-models.ts';

/** The router has one region today. */
type Region = 'cn';

interface PlexaModelCache {
  models: PlexaModels;
  updatedAt: number | null;
  appVersion: string | null;
}

export interface PlexaCatalogNeeds {
  routerOrigin: string;
  userDataFolder: string;
  appVersion: string;
  log: Logger;
}

const FETCH_TIMEOUT_MS = 15_000;
const HOUR_MS = 3_600_000;
const CACHE_LIFETIME_MS = 24 * HOUR_MS;
/** Caches of versions before this one do not say what a model takes in. */
const FIRST_VERSION_WITH_MODALITIES = '1.5.1';

/** The models of the router. They are stored only in a file, so every reader gets a refresh at once. */
export class PlexaCatalog {
  readonly plexaCatalogEvents = new EventEmitter<{ refreshed: [{ region: Region }] }>();
  /** The base address of the router's API. */
  readonly apiBase: string;
  private readonly log: Logger;

  constructor(private readonly needs: PlexaCatalogNeeds) {
    this.apiBase = `${needs.routerOrigin}/v1`;
    this.log = needs.log;
  }

  /** Never empty: without a cache the built-in models serve. */
  readPlexaCatalog(region: Region): PlexaModels {
    const cache = this.readCache(region);
    if (!cache || Object.keys(cache.models).length === 0) return FALLBACK_MODELS;
    const version = cache.appVersion ?? '0.0.0';
    // A program that is itself older would migrate its own cache at every read, and so keep it young for ever.
    if (isBelow(version, FIRST_VERSION_WITH_MODALITIES) && isBelow(version, this.needs.appVersion)) {
      this.writeCache(region, cache.models);
      this.log.info(`[PlexaCatalog] migrated cache (${region}) from "${version}" to "${this.needs.appVersion}"`);
    }
    return cache.models;
  }

  getPlexaCatalogUpdatedAt(region: Region): number | null {
    return this.readCache(region)?.updatedAt ?? null;
  }

  /** Rejects when the router returns no valid list. The cache then stays unchanged. */
  async refreshPlexaCatalog(region: Region): Promise<{ region: Region; models: PlexaModels; updatedAt: number }> {
    const models = this.modelsOf(await this.fetchList(), region);
    const count = Object.keys(models).length;
    if (count === 0) throw new Error('empty model list');
    const updatedAt = this.writeCache(region, models);
    this.log.info(`[PlexaCatalog] (${region}) refreshed ${count} models`);
    this.plexaCatalogEvents.emit('refreshed', { region });
    return { region, models, updatedAt };
  }

  /** Renews a stale cache, but waits for it no longer than the deadline. Never rejects. */
  async refreshModelsOnStartup(deadlineMs = 3000): Promise<void> {
    const region = 'cn';
    const logSource = (source: string) => this.log.info(`[PlexaCatalog] startup catalog source (${region}): ${source}`);
    const cache = this.readCache(region);
    if (!cache) {
      logSource('fallback models; no local cache, refreshing in background');
      void this.tryRefresh(region, 'initial');
      return;
    }
    const reason = this.staleness(cache);
    if (!reason) {
      logSource('local cache; cache version and age are current');
      return;
    }
    this.log.info(`[PlexaCatalog] startup refresh needed (${region}): ${reason}`);
    this.log.info(
      `[PlexaCatalog] startup catalog refresh required (${region}): trying interface data with ${deadlineMs}ms deadline`,
    );
    const refreshed = await Promise.race([this.tryRefresh(region, 'startup'), sleep(deadlineMs, null, { ref: false })]);
    if (refreshed !== null) {
      logSource(refreshed ? 'interface data' : 'local cache; interface refresh failed');
      return;
    }
    this.log.warn(
      `[PlexaCatalog] startup refresh timed out after ${deadlineMs}ms; using local cache and continuing in background`,
    );
  }

  private staleness({ appVersion, updatedAt }: PlexaModelCache): string | null {
    if (!appVersion || isBelow(appVersion, this.needs.appVersion)) {
      return `app upgrade (${appVersion ?? 'none'} → ${this.needs.appVersion})`;
    }
    const age = Date.now() - (updatedAt ?? 0);
    return age > CACHE_LIFETIME_MS ? `cache age ${Math.round(age / HOUR_MS)}h > TTL` : null;
  }

  private async tryRefresh(region: Region, occasion: 'initial' | 'startup'): Promise<boolean> {
    try {
      await this.refreshPlexaCatalog(region);
      return true;
    } catch (error) {
      this.log.warn(`[PlexaCatalog] ${occasion} refresh (${region}) failed: ${messageOf(error)}`);
      return false;
    }
  }

  private async fetchList(): Promise<unknown[]> {
    const response = await fetch(`${this.apiBase}/models`, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(`HTTP ${response.status} ${response.statusText}`);
    }
    // The page of a hotel's network is no JSON at all.
    const { data } = fieldsOf(await response.json().catch(() => null));
    if (!Array.isArray(data)) throw new Error('invalid response shape');
    return data;
  }

  /** The agent reads every answer as a stream, so it can use no other model. */
  private modelsOf(list: unknown[], region: Region): PlexaModels {
    const items = list.filter(hasModelId);
    const streaming = items.filter((item) => item.is_stream !== false);
    const models = new Map<string, PlexaModelEntry>();
    for (const item of streaming) {
      const key = item.id.slice(item.id.lastIndexOf('/') + 1);
      if (models.has(key)) this.log.warn(`[PlexaCatalog] (${region}) duplicate key "${key}" — keeping first`);
      else models.set(key, toPlexaModelEntry(item));
    }
    const skipped = items.length - streaming.length;
    if (skipped > 0) this.log.info(`[PlexaCatalog] (${region}) skipped ${skipped} non-stream models`);
    return Object.fromEntries(models);
  }

  private readCache(region: Region): PlexaModelCache | null {
    try {
      const { models, updatedAt, appVersion } = fieldsOf(JSON.parse(readFileSync(this.cacheFile(region), 'utf8')));
      if (!isRecord(models)) return null;
      const entries = Object.entries(models).flatMap(([key, entry]) =>
        hasModelId(entry) ? [[key, completeCachedEntry(entry)]] : [],
      );
      return {
        models: Object.fromEntries(entries),
        updatedAt: typeof updatedAt === 'number' ? updatedAt : null,
        appVersion: typeof appVersion === 'string' ? appVersion : null,
      };
    } catch (error) {
      if (!isMissing(error)) this.log.warn(`[PlexaCatalog] read cache (${region}) failed:`, error);
      return null;
    }
  }

  /** Gives the time that it put on the cache. */
  private writeCache(region: Region, models: PlexaModels): number {
    const cache = { models, updatedAt: Date.now(), appVersion: this.needs.appVersion };
    try {
      replaceFile(this.cacheFile(region), JSON.stringify(cache, null, 2));
    } catch (error) {
      this.log.warn(`[PlexaCatalog] write cache (${region}) failed:`, error);
    }
    return cache.updatedAt;
  }

  private cacheFile(region: Region): string {
    return join(this.needs.userDataFolder, `plexa-models.${region}.json`);
  }
}

/** Compares by the numbers alone: "1.5.1-beta" is not below "1.5.1". */
function isBelow(version: string, other: string): boolean {
  const [left, right] = [numbersOf(version), numbersOf(other)];
  for (let place = 0; place < Math.max(left.length, right.length); place += 1) {
    const difference = (left[place] ?? 0) - (right[place] ?? 0);
    if (difference !== 0) return difference < 0;
  }
  return false;
}

function numbersOf(version: string): number[] {
  const parts = version.replace(/[-+].*/, '').split('.');
  return parts.map((part) => Number.parseInt(part, 10) || 0);
}
