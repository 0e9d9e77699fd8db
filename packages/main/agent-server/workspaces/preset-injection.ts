/*
 * Goes through the workspaces that have a preset, writes their configuration and compares the
 * shipped preset version with the one found in the folder. If none is installed, the files are
 * written and the record gets version and hash. If both are equal, only the record is brought in
 * line, and if they differ, the folder is left as it is and a line is logged.
 */
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { PresetInjector } from '../../agent-config/presets/preset-injector.ts';
import type { PresetRegistry } from '../../agent-config/presets/preset-registry.ts';
import { hasPreset, type WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { WorkspaceConfiguration } from '../service/workspace-configuration.ts';

export interface PresetInjectionNeeds {
  workspaces: () => Pick<WorkspaceState, 'updatePresetState'>;
  configuration: Pick<WorkspaceConfiguration, 'injectWorkspaceConfig'>;
  presetRegistry: PresetRegistry;
  presetInjector: PresetInjector;
  log: Logger;
}

/** After a start, writes the files of each workspace's preset and stores their version in its record. */
export function injectPresets(needs: PresetInjectionNeeds, local: WorkspaceRecord[]): void {
  const { configuration, presetRegistry, presetInjector, log } = needs;
  for (const workspace of local.filter(hasPreset)) {
    const { name, path, preset } = workspace;
    configuration.injectWorkspaceConfig(path);
    const shipped = presetRegistry.getPresetManifest(preset)?.version;
    // A preset without a manifest in the registry has no version to compare, but its workspace has
    // already got its configuration above.
    if (shipped === undefined) continue;
    // Asks the folder and not the record, whose presetVersion can lag behind; syncVersion corrects
    // that.
    const installed = presetInjector.installedVersion(path, preset);
    if (installed === null) install(needs, workspace);
    else if (installed === shipped) syncVersion(needs, workspace, shipped);
    else log.info(`[Halden] Preset ${preset} ${installed} → ${shipped} for ${name}, defer to upgrader`);
  }
}

function install({ workspaces, presetInjector, log }: PresetInjectionNeeds, workspace: WorkspaceRecord): void {
  const { id, name, path, preset } = workspace;
  // Errors end here as a warning, so that one workspace does not keep the rest of the loop from
  // running. The record is updated after the files, so a failed injection leaves the old version
  // in it.
  try {
    const result = presetInjector.injectPresetResources(path, preset);
    if (!result) return;
    const { version, resourceHash, writtenCount, skippedCount } = result;
    log.info(
      `[Halden] Injected preset ${preset} v${version} for ${name}: written=${writtenCount}, skipped=${skippedCount}`,
    );
    workspaces().updatePresetState(id, { presetVersion: version, presetResourceHash: resourceHash });
  } catch (error) {
    log.warn(`[Halden] Failed to inject preset ${preset} for ${name}:`, error);
  }
}

function syncVersion({ workspaces, log }: PresetInjectionNeeds, workspace: WorkspaceRecord, version: string): void {
  const { id, name, preset, presetVersion } = workspace;
  log.info(`[Halden] Preset ${preset} v${version} already injected for ${name}, skip`);
  try {
    // Passes no hash, because no files were written. An equal version causes no update at all.
    if (presetVersion !== version) workspaces().updatePresetState(id, { presetVersion: version });
  } catch (error) {
    log.warn(`[Halden] Failed to sync presetVersion for ${name}:`, error);
  }
}
