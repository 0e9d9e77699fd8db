// Some checkouts are never clean. Git reports a file as modified although it has just written it itself, for example one
// with CRLF that ".gitattributes" calls text, or one that should be in LFS. Whether it reports them at once depends on how
// fast the checkout was, so a list from the beginning is not enough.
import { createHash } from 'node:crypto';
import { createReadStream, lstatSync, mkdtempSync, readlinkSync, rmSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { readBoardFile } from '../../browser/boards/board-file.ts';
import { findInnerRepositories, removeEmptyRepositories } from './inner-repositories.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

const MODIFIED = ' M';
const NEW = '??';
const IGNORED = '!!';
const BOARD_ENDING = '.vboard';
const MAX_NAMED_FILES = 10;

interface Change {
  /** The two letters of git's short status. */
  state: string;
  path: string;
}

/** Whether a worktree has uncommitted changes that somebody has made there. */
export async function hasUncommittedWork(worktree: string): Promise<boolean> {
  return (await findUncommittedWork(worktree)).length > 0;
}

/**
 * The files with uncommitted changes that somebody has made in a worktree. Boards that the user has created beside the
 * employee's session are not among them.
 * @param delivered New files that do not count, because the user has them as a delivery.
 */
export async function findUncommittedWork(worktree: string, delivered: readonly string[] = []): Promise<string[]> {
  const work: string[] = [];
  const modified: string[] = [];
  for (const { state, path } of await listChanges(worktree)) {
    if (state === MODIFIED) modified.push(path);
    else if (state !== NEW) work.push(path);
    else if (!delivered.includes(path) && !(await isBoardOfUser(worktree, path))) work.push(path);
  }
  return modified.length > 0 ? [...work, ...(await findChanged(worktree, modified))] : work;
}

/** For a message. The employee and the user need no more names to find out what was left. */
export function listOfFiles(files: readonly string[]): string {
  const named = files.slice(0, MAX_NAMED_FILES).join('、');
  return files.length > MAX_NAMED_FILES ? `${named} 等 ${files.length} 个文件` : named;
}

/** The boards of a worktree that the user has created there, and that no commit has. */
export async function findBoardsOfUser(worktree: string): Promise<string[]> {
  const list = await runGit(worktree, ['ls-files', '--others', '-z', '--', `*${BOARD_ENDING}`], WHOLE_REPOSITORY);
  const boards: string[] = [];
  for (const path of list.split('\0')) if (await isBoardOfUser(worktree, path)) boards.push(path);
  return boards;
}

/**
 * What git deletes with a worktree without reporting it as a change, in the repositories inside it too: what it ignores, such
 * as installed dependencies, and edits of files that it was told to pass over. A folder with nothing but ignored files is
 * named as a whole.
 */
export async function findUnreported(worktree: string): Promise<string[]> {
  const found: string[] = [];
  for (const folder of [worktree, ...(await findInnerRepositories(worktree))]) {
    const paths = [...(await listIgnored(folder)), ...(await listHiddenEdits(folder))];
    found.push(...paths.map((path) => relative(worktree, join(folder, path)) + (path.endsWith('/') ? '/' : '')));
  }
  return found;
}

async function listIgnored(worktree: string): Promise<string[]> {
  const entries = await listStatus(worktree, '--untracked-files=normal', '--ignored');
  return entries.flatMap(({ state, path }) => (state === IGNORED ? path : []));
}

/** The edited files with the mark "skip-worktree" or "assume-unchanged". */
async function listHiddenEdits(worktree: string): Promise<string[]> {
  const entries = (await runGit(worktree, ['ls-files', '-v', '--stage', '-z'], WHOLE_REPOSITORY)).split('\0');
  const marked = entries.flatMap((entry) => {
    const [, blob, path] = /^[Sa-z] 100\d+ (\w+) 0\t([^\n"]+)$/.exec(entry) ?? [];
    // A sparse checkout lacks most of them.
    const isFile = path && lstatSync(join(worktree, path), { throwIfNoEntry: false })?.isFile();
    return blob && isFile ? [{ blob, path }] : [];
  });
  if (marked.length === 0) return [];
  const input = marked.map(({ path }) => path).join('\n');
  const blobs = (await runGit(worktree, ['hash-object', '--stdin-paths'], { ...WHOLE_REPOSITORY, input })).split('\n');
  return marked.flatMap(({ blob, path }, index) => (blob === blobs[index] ? [] : path));
}

async function isBoardOfUser(worktree: string, path: string): Promise<boolean> {
  if (!path.endsWith(BOARD_ENDING)) return false;
  const board = await readBoardFile(join(worktree, path)).catch(() => undefined);
  return board?.metadata.createdBy.type === 'user';
}

function listChanges(worktree: string): Promise<Change[]> {
  // The user may have told git to ignore untracked files, or changes in submodules. Those of an employee must not be missed.
  return listStatus(worktree, '--untracked-files=all', '--ignore-submodules=none');
}

async function listStatus(worktree: string, ...options: string[]): Promise<Change[]> {
  const status = () => runGit(worktree, ['status', '--porcelain', '-z', '--no-renames', ...options], WHOLE_REPOSITORY);
  const list = await status().catch(async (error) => {
    if (await removeEmptyRepositories(worktree)) return status();
    throw error;
  });
  const entries = list.split('\0').filter(Boolean);
  return entries.map((entry) => ({ state: entry.slice(0, 2), path: entry.slice(3) }));
}

/** The files that are not what git writes when it checks them out, which it does here into a folder beside its index. */
async function findChanged(worktree: string, paths: string[]): Promise<string[]> {
  const place = await runGit(worktree, ['rev-parse', '--git-path', 'velmor-checkout-']);
  const copies = mkdtempSync(resolve(worktree, place));
  try {
    const checkout = ['checkout-index', '--quiet', '-z', '--stdin', `--prefix=${copies}/`];
    // A file that cannot be checked out has no copy, and counts as changed.
    await runGit(worktree, checkout, { ...WHOLE_REPOSITORY, input: paths.join('\0') }).catch(() => {});
    const changed: string[] = [];
    for (const path of paths) {
      const content = await contentOf(join(worktree, path));
      if (content === null || content !== (await contentOf(join(copies, path)))) changed.push(path);
    }
    return changed;
  } finally {
    rmSync(copies, { recursive: true, force: true });
  }
}

/** Tells two versions of a file apart. Null for a folder. */
async function contentOf(file: string): Promise<string | null> {
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found) return 'none';
  if (found.isSymbolicLink()) return `link ${readlinkSync(file)}`;
  if (!found.isFile()) return null;
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return `${found.mode & 0o100 ? 'program' : 'file'} ${hash.digest('hex')}`;
}
