import { createHash } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { PRESET_INSTRUCTIONS_NAME } from '../writer/workspace-config-merge.ts';
import type { PresetEntry } from './preset-registry.ts';

/** One file of a preset. */
export interface PresetResource {
  /** Its place in a workspace's agent folder, with forward slashes. */
  rel: string;
  srcPath: string;
  kind: 'agent' | 'skill' | 'mcp' | 'instructions';
}

/** Agents, skills, the MCP file and the instructions, in this order. */
export function collectResources(folder: string, { mcp, instructions }: PresetEntry): PresetResource[] {
  const agents = filesBelow(join(folder, 'agents')).map(
    (path): PresetResource => ({
      rel: ['agents', ...path].join('/'),
      srcPath: join(folder, 'agents', ...path),
      kind: 'agent',
    }),
  );
  const named = (name: string | undefined, rel: string, kind: PresetResource['kind']) =>
    name && existsSync(join(folder, name)) ? [{ rel, srcPath: join(folder, name), kind }] : [];
  return [
    ...agents,
    ...skillResources(join(folder, 'skills')),
    ...named(mcp, 'mcp.json', 'mcp'),
    ...named(instructions, PRESET_INSTRUCTIONS_NAME, 'instructions'),
  ];
}

export function digestOf(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex').slice(0, 16);
}

/** Null for a file that cannot be read. */
export function readOrNull(path: string): Buffer | null {
  try {
    return readRegularFile(path);
  } catch {
    return null;
  }
}

export function fileDigest(path: string): string | null {
  const bytes = readOrNull(path);
  return bytes && digestOf(bytes);
}

/** A preset may group its skills in folders; a workspace gets each skill under its own name alone. */
function skillResources(skills: string): PresetResource[] {
  return filesBelow(skills).flatMap((path): PresetResource[] => {
    const isSkillFolder = (_name: string, index: number) =>
      existsSync(join(skills, ...path.slice(0, index + 1), 'SKILL.md'));
    const nearest = path.slice(0, -1).findLastIndex(isSkillFolder);
    if (nearest < 0) return [];
    return [{ rel: ['skills', ...path.slice(nearest)].join('/'), srcPath: join(skills, ...path), kind: 'skill' }];
  });
}

/** The path of each file as a list of names. */
function filesBelow(folder: string): string[][] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    if (entry.isDirectory()) return filesBelow(join(folder, entry.name)).map((path) => [entry.name, ...path]);
    return entry.name === '.gitkeep' ? [] : [[entry.name]];
  });
}
