import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspacePreset } from '@velmor/shared/actions/workspace';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { agentPath } from '../files/agent-folder.ts';
import { readIfPresent, writeIfChanged } from '../files/config-file.ts';
import { PRESET_INSTRUCTIONS_NAME } from './workspace-config-merge.ts';

/** What the writer uses of the presets, which are built on top of it. */
export interface PresetSources {
  presetRegistry: {
    getPresetManifest(name: string): { version: string; instructions?: string } | null;
    presetDir(name: string): string;
  };
  presetInjector: {
    installedVersion(workspace: string, preset: string): string | null;
    injectPresetResources(workspace: string, preset: string): unknown;
  };
}

/** The writer's steps for a workspace with a preset. For "default" they do nothing and read nothing. */
export class WorkspacePresetFiles {
  constructor(
    private readonly workspace: string,
    private readonly preset: WorkspacePreset,
    private readonly needs: PresetSources & { log: Logger },
  ) {}

  /** Restores the preset's instructions when they are missing. Gives their name when they are there afterwards. */
  ensureInstructionFiles(): string[] {
    if (this.preset === 'default') return [];
    const entry = this.needs.presetRegistry.getPresetManifest(this.preset);
    if (entry && !entry.instructions) return [];
    try {
      if (entry?.instructions && !this.hasInstructions()) this.restoreInstructions(entry.instructions);
      return this.hasInstructions() ? [PRESET_INSTRUCTIONS_NAME] : [];
    } catch (error) {
      this.needs.log.warn(`[ConfigInjector] Failed to restore ${PRESET_INSTRUCTIONS_NAME}: ${messageOf(error)}`);
      return [];
    }
  }

  /** @param listed The `instructions` of the workspace's configuration. */
  lacksInstructions(listed: string[]): boolean {
    if (this.preset === 'default') return false;
    if (this.hasInstructions()) return !listed.includes(PRESET_INSTRUCTIONS_NAME);
    return this.needs.presetRegistry.getPresetManifest(this.preset)?.instructions !== undefined;
  }

  /** Installs the preset when the workspace does not have it. Another version of it is left to the upgrader. */
  ensureInstalled(): void {
    const { workspace, preset } = this;
    const { presetRegistry, presetInjector, log } = this.needs;
    if (preset === 'default') return;
    try {
      const installed = presetInjector.installedVersion(workspace, preset);
      const shipped = presetRegistry.getPresetManifest(preset)?.version;
      if (installed === null) {
        presetInjector.injectPresetResources(workspace, preset);
      } else if (installed === shipped) {
        log.info(`[ConfigInjector] Preset "${preset}" v${shipped} unchanged, skip injection`);
      } else if (shipped !== undefined) {
        log.info(`[ConfigInjector] Preset "${preset}" ${installed} → ${shipped} mismatch, defer to PresetUpgrader`);
      }
    } catch (error) {
      log.warn(`[ConfigInjector] injectPresetResources failed for preset="${preset}":`, error);
    }
  }

  private hasInstructions(): boolean {
    return existsSync(agentPath(this.workspace, PRESET_INSTRUCTIONS_NAME));
  }

  private restoreInstructions(name: string): void {
    const { presetRegistry, log } = this.needs;
    const source = join(presetRegistry.presetDir(this.preset), name);
    const text = readIfPresent(source);
    if (!text) {
      log.warn(`[ConfigInjector] Preset instructions source missing: ${source}`);
      return;
    }
    writeIfChanged(agentPath(this.workspace, PRESET_INSTRUCTIONS_NAME), text);
    log.info(`[ConfigInjector] Restored ${PRESET_INSTRUCTIONS_NAME} for preset="${this.preset}"`);
  }
}
