import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';

/** One entry of "manifest.json". */
export interface PresetEntry {
  /** Compared by equality only. */
  version: string;
  /** The name of the file with the preset's MCP entries, in the preset's folder. */
  mcp?: string;
  /** The name of the file with its instructions. */
  instructions?: string;
  deprecated: boolean;
  /** The texts of the manifest for the pages. */
  display: unknown;
}

/** "default" is the preset of every ordinary workspace. It has no bundle. */
const SELECTABLE_PRESETS = ['science', 'design'];

/** The presets that the app ships. Their manifest is read at the first question, and a broken one lists none. */
export class PresetRegistry {
  private readonly folder: string;
  private entries: Map<string, PresetEntry> | undefined;

  constructor(
    resourcesDir: string,
    private readonly log: Logger,
  ) {
    this.folder = join(resourcesDir, 'presets');
  }

  getPresetManifest(name: string): PresetEntry | null {
    return this.manifest().get(name) ?? null;
  }

  listAvailablePresets(): { preset: string; entry: PresetEntry }[] {
    return [...this.manifest()]
      .filter(([preset, entry]) => SELECTABLE_PRESETS.includes(preset) && !entry.deprecated)
      .map(([preset, entry]) => ({ preset, entry }));
  }

  presetDir(name: string): string {
    return join(this.folder, name);
  }

  private manifest(): Map<string, PresetEntry> {
    this.entries ??= new Map(this.readManifest().map(([name, entry]) => [name, entryOf(fieldsOf(entry))]));
    return this.entries;
  }

  private readManifest(): [string, unknown][] {
    const file = join(this.folder, 'manifest.json');
    try {
      const { presets } = fieldsOf(JSON.parse(readFileSync(file, 'utf8')));
      if (!isRecord(presets)) throw new Error('it has no "presets"');
      return Object.entries(presets);
    } catch (error) {
      this.log.warn(`[PresetRegistry] Failed to read ${file}: ${messageOf(error)}`);
      return [];
    }
  }
}

function entryOf({ version, mcp, instructions, deprecated, display }: Record<string, unknown>): PresetEntry {
  return {
    version: String(version ?? ''),
    mcp: trimmedText(mcp) || undefined,
    instructions: trimmedText(instructions) || undefined,
    deprecated: deprecated === true,
    display,
  };
}
