/*
 * Does the disk work for a chooser: lists a folder, makes one, and judges whether a choice can end
 * the dialog. Names become paths first, then the file system is asked, and its errors are turned
 * into refusals, so the page gets a value it can explain and not a rejection. Nothing is
 * remembered between calls.
 */
import { access, constants, mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import type {
  Choice,
  ChooserMode,
  FolderEntry,
  FolderListing,
  NameInFolder,
  Refusal,
  Verdict,
} from './dialog-calls.ts';

const PROBLEMS: Record<string, Refusal['problem']> = {
  ENOENT: 'missing',
  ENOTDIR: 'notFolder',
  EEXIST: 'exists',
  ENAMETOOLONG: 'badName',
};

export function listFolder(place: NameInFolder): Promise<FolderListing | Refusal> {
  return listingOf(pathOf(place)).catch(refusalOf);
}

/** Answers with the new folder, which the dialog then shows. */
export async function createFolder({ folder, name }: NameInFolder): Promise<FolderListing | Refusal> {
  // A name with a folder in it, such as "../out" or "a/b", differs from its last part and is
  // refused, so the new folder lies directly in the shown one.
  if (name.trim() === '' || name !== basename(name)) return { problem: 'badName' };
  const path = join(folder, name);
  return mkdir(path).then(() => ({ path, entries: [] }), refusalOf);
}

/** Whether what the user has chosen or typed is what the dialog asks for. */
export function judgeChoice(mode: ChooserMode, choice: Choice): Promise<Verdict> {
  const paths = choice.names.map((name) => pathOf({ folder: choice.folder, name }));
  // With no name given, the choice is the folder being shown.
  const [first = choice.folder] = paths;
  if (mode === 'folder') return judgeFolder(first).catch(refusalOf);
  return (mode === 'save' ? judgeSaving(first, choice) : judgeFiles(paths)).catch(refusalOf);
}

async function judgeFolder(path: string): Promise<Verdict> {
  return (await stat(path)).isDirectory() ? { paths: [path] } : { problem: 'notFolder' };
}

async function judgeFiles(paths: string[]): Promise<Verdict> {
  // One path that cannot be read rejects the whole choice.
  const found = await Promise.all(paths.map((path) => stat(path)));
  // Folders selected along with files are dropped. If only folders were named, the dialog enters
  // the first of them.
  const files = paths.filter((_, index) => !found[index]?.isDirectory());
  if (files.length > 0) return { paths: files };
  return paths[0] ? { enter: paths[0] } : { problem: 'notFile' };
}

async function judgeSaving(typed: string, { extension, mayReplace }: Choice): Promise<Verdict> {
  if ((await statOrNull(typed))?.isDirectory()) return { enter: typed };
  // "b10" with "png" becomes "b10.png", and "b10.jpg" stays. "v1.2" also stays, as ".2" counts as
  // an extension.
  const path = extension && extname(typed) === '' ? `${typed}.${extension}` : typed;
  const existing = await statOrNull(path);
  // Replacing needs write access to the file itself, and a new file needs it to the folder.
  await access(existing ? path : dirname(path), constants.W_OK);
  return existing && !mayReplace ? { problem: 'exists' } : { paths: [path] };
}

async function listingOf(path: string): Promise<FolderListing> {
  const entries = await Promise.all((await readdir(path)).map((name) => entryOf(path, name)));
  return { path, entries: entries.filter((entry) => entry !== null) };
}

/** Null for a link without a target. */
async function entryOf(folder: string, name: string): Promise<FolderEntry | null> {
  const stats = await stat(join(folder, name)).catch(() => null);
  return stats && { name, isFolder: stats.isDirectory(), size: stats.size, modifiedAt: stats.mtimeMs };
}

function statOrNull(path: string) {
  // Only absence gives null. Other errors are passed on, or a file that cannot be examined would
  // count as a free name.
  return stat(path).catch((error: NodeJS.ErrnoException) => (error.code === 'ENOENT' ? null : Promise.reject(error)));
}

function pathOf({ folder, name }: NameInFolder): string {
  // "~" and "~/work" begin at the home folder, but "~ann" is an ordinary name. An absolute name
  // overrides the folder.
  return resolve(folder, name.replace(/^~(?=\/|$)/, homedir));
}

function refusalOf(error: NodeJS.ErrnoException): Refusal {
  // An error whose code is not in the table counts as denied.
  return { problem: PROBLEMS[error.code ?? ''] ?? 'denied' };
}
