import { readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { DeliveryScheme } from '@velmor/shared/digital-employee/packaging';
import { artifactFolder, artifactPatternRegex } from './artifact-pattern.ts';
import { resolveInsideWorkspace } from './delivery-schemes.ts';

const MAX_LEVELS = 20;
/** Some systems update the clock of file times only every 10 ms. */
const FILE_CLOCK_LAG_MS = 20;

/** Where the artifacts of a scheme appear. */
export function schemeOutputDirectory(root: string, { artifactPatterns }: DeliveryScheme): string {
  return artifactBaseDirectory(root, artifactPatterns[0] ?? '.');
}

function artifactBaseDirectory(root: string, pattern: string): string {
  return resolveInsideWorkspace(root, artifactFolder(pattern), '产物规则');
}

/**
 * The file or folder that was modified last among those that match a pattern; null when there is none.
 * @param since In milliseconds. What was modified before does not count.
 */
export async function findLatestArtifact(root: string, patterns: string[], since = 0): Promise<string | null> {
  let latest: { path: string; modifiedAt: number } | undefined;
  for await (const path of matchingPaths(root, patterns)) {
    const modifiedAt = (await stat(path).catch(() => undefined))?.mtimeMs;
    if (modifiedAt === undefined || modifiedAt < since - FILE_CLOCK_LAG_MS) continue;
    if (!latest || modifiedAt > latest.modifiedAt) latest = { path, modifiedAt };
  }
  return latest?.path ?? null;
}

/** Skips hidden folders and the content of matching folders. */
async function* matchingPaths(root: string, patterns: string[]): AsyncGenerator<string> {
  const expressions = patterns.map(artifactPatternRegex);
  const known = new Set(patterns.map((pattern) => artifactBaseDirectory(root, pattern)));
  const queue = [...known].map((folder) => ({ folder, level: 0 }));
  for (const { folder, level } of queue) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.name.startsWith('.')) continue;
      const path = join(folder, entry.name);
      const fromRoot = relative(root, path).replaceAll(sep, '/');
      if (expressions.some((expression) => expression.test(fromRoot))) {
        yield path;
      } else if (entry.isDirectory() && level < MAX_LEVELS && !known.has(path)) {
        known.add(path);
        queue.push({ folder: path, level: level + 1 });
      }
    }
  }
}
