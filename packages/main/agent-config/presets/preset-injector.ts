import { existsSync } from 'node:fs';
import type { Logger } from '../../core/base/host-logger.ts';
import { hasFingerprint, type PresetFingerprint, readFingerprint, writeFingerprint } from './preset-fingerprint.ts';
import { type PresetItem, presetItem } from './preset-items.ts';
import type { PresetRegistry } from './preset-registry.ts';
import { collectResources, digestOf, fileDigest, type PresetResource } from './preset-resources.ts';

export type UpgradeReason = 'add' | 'update' | 'preserve' | 'unchanged';

export interface PresetUpgradePlan {
  preset: string;
  /** "" without a fingerprint. */
  currentVersion: string;
  targetVersion: string;
  items: (Pick<PresetResource, 'rel' | 'kind'> & { reason: UpgradeReason })[];
}

interface WriteResult {
  writtenCount: number;
  skippedCount: number;
  resourceHash: string;
}

/** Copies a preset into a workspace, and later plans and applies its upgrades. */
export class PresetInjector {
  constructor(
    private readonly registry: PresetRegistry,
    private readonly log: Logger,
  ) {}

  /** Null when the workspace has no fingerprint of this preset. */
  installedVersion(workspacePath: string, preset: string): string | null {
    return readFingerprint(workspacePath, preset)?.presetVersion ?? null;
  }

  /**
   * Installs the preset's files. Existing ones are replaced where a preset was installed before, because they may be
   * damaged; elsewhere they are the user's own and stay. Throws when the workspace cannot be written.
   */
  injectPresetResources(
    workspacePath: string,
    preset: string,
  ): (WriteResult & { preset: string; version: string }) | null {
    const bundle = this.bundleOf(preset);
    if (!bundle) return null;
    const { version, resources } = bundle;
    const fingerprint: PresetFingerprint = { version: 1, preset, presetVersion: version, files: {} };
    const counts = { writtenCount: 0, skippedCount: 0 };
    const isFirst = !hasFingerprint(workspacePath);
    for (const resource of resources) {
      const item = presetItem(workspacePath, resource, this.log);
      if (!item) continue;
      const { rel, kind } = resource;
      const isUsers = isFirst && (kind === 'agent' || kind === 'skill') && item.currentDigest(null) !== null;
      if (isUsers) this.log.info(`[PresetInjector] Kept the user's own ${rel}`);
      try {
        counts[!isUsers && item.write() ? 'writtenCount' : 'skippedCount'] += 1;
        // With the shipped digest, so that an upgrade recognises a file of the user as changed.
        record(fingerprint, rel, item);
      } catch (error) {
        // A broken configuration file does not prevent the other items. Without a fingerprint, this item can be
        // installed later.
        if (kind !== 'mcp' && kind !== 'instructions') throw error;
        this.log.warn(`[PresetInjector] Failed to merge ${kind} into zarn.jsonc:`, error);
        counts.skippedCount += 1;
      }
    }
    writeFingerprint(workspacePath, fingerprint);
    this.log.info(`[PresetInjector] Initial inject preset "${preset}" v${version}: ${describeCounts(counts)}`);
    return { preset, version, resourceHash: this.presetResourceHash(preset), ...counts };
  }

  computePresetUpgradePlan(workspacePath: string, preset: string): PresetUpgradePlan | null {
    const bundle = this.bundleOf(preset);
    if (!bundle) return null;
    const installed = readFingerprint(workspacePath, preset);
    const items = bundle.resources.map((resource) => {
      const { rel, kind } = resource;
      const item = presetItem(workspacePath, resource, this.log);
      const reason = item ? reasonFor(item.digest, installed?.files[rel], item.currentDigest(installed)) : 'unchanged';
      return { rel, kind, reason };
    });
    return { preset, currentVersion: installed?.presetVersion ?? '', targetVersion: bundle.version, items };
  }

  /** Files that the preset no longer ships stay. Throws when the workspace cannot be written. */
  applyPresetUpgrade(workspacePath: string, preset: string, plan: PresetUpgradePlan): WriteResult {
    const counts = { writtenCount: 0, skippedCount: 0 };
    const bundle = this.bundleOf(preset);
    if (!bundle) return { ...counts, resourceHash: '' };
    const installed = readFingerprint(workspacePath, preset);
    const fingerprint: PresetFingerprint = {
      version: 1,
      preset,
      files: {},
      ...installed,
      presetVersion: bundle.version,
    };
    for (const { rel, reason } of plan.items) {
      const resource = bundle.resources.find((candidate) => candidate.rel === rel);
      const item = resource && presetItem(workspacePath, resource, this.log);
      if (!item) this.log.warn(`[PresetInjector] Source file not found for upgrade item: ${rel}`);
      const writes = item && (reason === 'add' || reason === 'update');
      if (writes) item.write();
      if (item && reason !== 'preserve') record(fingerprint, rel, item);
      counts[writes ? 'writtenCount' : 'skippedCount'] += 1;
    }
    writeFingerprint(workspacePath, fingerprint);
    const versions = `${plan.currentVersion} → ${bundle.version}`;
    this.log.info(`[PresetInjector] Upgraded preset "${preset}" ${versions}: ${describeCounts(counts)}`);
    return { ...counts, resourceHash: this.presetResourceHash(preset) };
  }

  /** One digest of everything that the preset ships; "" for an unknown preset. */
  presetResourceHash(preset: string): string {
    const entry = this.registry.getPresetManifest(preset);
    if (!entry) return '';
    const resources = collectResources(this.registry.presetDir(preset), entry);
    const lines = resources.map(({ rel, srcPath }) => `${rel}:${fileDigest(srcPath) ?? 'missing'}`);
    return digestOf(lines.sort().join('|'));
  }

  private bundleOf(preset: string): { version: string; resources: PresetResource[] } | null {
    const entry = this.registry.getPresetManifest(preset);
    const folder = this.registry.presetDir(preset);
    if (entry && existsSync(folder)) return { version: entry.version, resources: collectResources(folder, entry) };
    const reason = entry ? `Preset directory missing: ${folder}` : `No manifest entry for preset "${preset}"`;
    this.log.warn(`[PresetInjector] ${reason}`);
    return null;
  }
}

function reasonFor(shipped: string, recorded: unknown, current: string | null): UpgradeReason {
  if (current === null) return 'add';
  // A file that already holds the new content comes from an upgrade that failed halfway, not from the user.
  if (recorded !== undefined && recorded !== current && current !== shipped) return 'preserve';
  return shipped === recorded ? 'unchanged' : 'update';
}

function record(fingerprint: PresetFingerprint, rel: string, { digest, mcpNames }: PresetItem): void {
  fingerprint.files[rel] = digest;
  if (mcpNames) fingerprint.mcpNames = mcpNames;
}

function describeCounts({ writtenCount, skippedCount }: Omit<WriteResult, 'resourceHash'>): string {
  return `written=${writtenCount}, skipped=${skippedCount}`;
}
