import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { lstat, readdir, readFile, readlink, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { readFieldsOrNone } from '../../core/storage/json-document.ts';
import { INSTALL_MARKER_FILE, type SkillInstallMarker } from './skill-folders.ts';

/** Files that appear when a skill is used or looked at, which nobody has written. */
const GENERATED = new Set(['__pycache__', '.DS_Store']);

/** Marks a skill's folder as installed from the hub, with the content that it has now. */
export async function markAsInstalled(folder: string, skill: Omit<SkillInstallMarker, 'digest'>): Promise<void> {
  const marker: SkillInstallMarker = { ...skill, digest: (await digestOf(folder)) ?? undefined };
  await writeFile(join(folder, INSTALL_MARKER_FILE), JSON.stringify(marker), { mode: 0o600 });
}

/**
 * Whether a folder holds anything that the hub cannot give back: a skill that did not come from there, or one that was
 * changed since. True as well for a skill whose marker has no digest, because its changes cannot be seen.
 */
export async function holdsOwnContent(folder: string): Promise<boolean> {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found !== undefined;
  const digest = await digestOf(folder);
  return digest !== null && digest !== readFieldsOrNone(join(folder, INSTALL_MARKER_FILE)).digest;
}

/** Over the names and contents of all files except the marker; null when there are none. */
async function digestOf(folder: string): Promise<string | null> {
  const found = await filesIn(folder);
  if (found.length === 0) return null;
  const hash = createHash('sha256');
  for (const path of found.sort()) {
    const isLink = (await lstat(path)).isSymbolicLink();
    const content = isLink ? await readlink(path) : await readFile(path);
    hash.update(JSON.stringify([relative(folder, path), isLink, content.length])).update(content);
  }
  return hash.digest('hex');
}

/** All files and links except generated ones and the marker. */
export async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const paths = entries
    .filter(({ name }) => !GENERATED.has(name) && name !== INSTALL_MARKER_FILE)
    .map((entry) => {
      const path = join(folder, entry.name);
      return entry.isDirectory() ? filesIn(path) : [path];
    });
  return (await Promise.all(paths)).flat();
}
