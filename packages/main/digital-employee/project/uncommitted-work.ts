// Some checkouts are never clean. Git reports a file as modified although it has just written it itself, for example one
// with CRLF that ".gitattributes" calls text, or one that should be in LFS. Whether it reports them at once depends on how
// fast the checkout was, so a list from the beginning is not enough. Hooks of the project leave changes of their own.
import { createHash } from 'node:crypto';
import { createReadStream, existsSync, lstatSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { readBoardFile } from '../../browser/boards/board-file.ts';
import { findInnerRepositories, removeEmptyRepositories } from './inner-repositories.ts';
import { runGit } from './run-git.ts';
import { isCompleteWorktree } from './worktree-checkout.ts';

/** Filters such as that of git-lfs run for each file. */
const LIMITS = { timeoutMs: 10 * 60_000, maxOutputBytes: 64 * 1024 * 1024 };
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

/** Records what is uncommitted in a new worktree before anybody works there. */
export async function recordFirstChanges(worktree: string): Promise<void> {
  const found = [...(await describeChanges(worktree)).values()];
  if (found.length > 0) writeFileSync(await recordOf(worktree), found.join('\0'));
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
  return findWorkIn(worktree, withoutNew(await listChanges(worktree), delivered));
}

/** The uncommitted work that holds a delivery back. What an earlier push has changed does not. */
export async function findUnfinishedWork(worktree: string, delivered: readonly string[]): Promise<string[]> {
  const changes = withoutNew(await listChanges(worktree), delivered);
  return findWorkIn(worktree, await withoutPushed(worktree, changes));
}

function withoutNew(changes: Change[], paths: readonly string[]): Change[] {
  return changes.filter(({ state, path }) => state !== NEW || !paths.includes(path));
}

async function findWorkIn(worktree: string, changes: Change[]): Promise<string[]> {
  if (changes.length === 0) return [];
  const first = readRecord(await recordOf(worktree));
  const work: string[] = [];
  const modified: string[] = [];
  for (const change of changes) {
    if (first.size > 0 && first.has((await describe(worktree, change)) ?? '')) continue;
    if (change.state === MODIFIED) modified.push(change.path);
    else if (change.state !== NEW || !(await isBoardOfUser(worktree, change.path))) work.push(change.path);
  }
  return modified.length > 0 ? [...work, ...(await findChanged(worktree, modified))] : work;
}

/**
 * The files of the last commit that the user has edited since. New files are not among them, nor what a push has changed,
 * because hooks of the project leave both behind. Empty for a worktree that was deleted.
 */
export async function findEditedFiles(worktree: string | null): Promise<string[]> {
  if (!worktree || !isCompleteWorktree(worktree)) return [];
  const edits = await listStatus(worktree, '--untracked-files=no', '--ignore-submodules=untracked');
  return findWorkIn(worktree, await withoutPushed(worktree, edits));
}

/** Records what a push changes in the worktree, because it runs hooks of the project. */
export async function recordChangesOf(worktree: string, push: () => Promise<void>): Promise<void> {
  const before = await describeChanges(worktree);
  try {
    await push();
  } finally {
    const file = await pushRecordOf(worktree);
    const earlier = readRecord(file);
    // What the user had edited before stays the user's, even when a hook then formats the file.
    const isByPush = (path: string) => !before.has(path) || earlier.has(before.get(path) ?? '');
    const found = [...(await describeChanges(worktree))].flatMap(([path, change]) => (isByPush(path) ? change : []));
    if (found.length > 0 || earlier.size > 0) writeFileSync(file, found.join('\0'));
  }
}

async function withoutPushed(worktree: string, changes: Change[]): Promise<Change[]> {
  const pushed = readRecord(await pushRecordOf(worktree));
  if (pushed.size === 0) return changes;
  const others: Change[] = [];
  for (const change of changes) if (!pushed.has((await describe(worktree, change)) ?? '')) others.push(change);
  return others;
}

/** By the paths. */
async function describeChanges(worktree: string): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  for (const change of await listChanges(worktree)) {
    const description = await describe(worktree, change);
    if (description) found.set(change.path, description);
  }
  return found;
}

/** For a message. The employee and the user need no more names to find out what was left. */
export function listOfFiles(files: readonly string[]): string {
  const named = files.slice(0, MAX_NAMED_FILES).join('、');
  return files.length > MAX_NAMED_FILES ? `${named} 等 ${files.length} 个文件` : named;
}

/** The boards of a worktree that the user has created there, and that no commit has. */
export async function findBoardsOfUser(worktree: string): Promise<string[]> {
  const list = await runGit(worktree, ['ls-files', '--others', '-z', '--', `*${BOARD_ENDING}`], LIMITS);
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
  const entries = (await runGit(worktree, ['ls-files', '-v', '--stage', '-z'], LIMITS)).split('\0');
  const marked = entries.flatMap((entry) => {
    const [, blob, path] = /^[Sa-z] 100\d+ (\w+) 0\t([^\n"]+)$/.exec(entry) ?? [];
    // A sparse checkout lacks most of them.
    const isFile = path && lstatSync(join(worktree, path), { throwIfNoEntry: false })?.isFile();
    return blob && isFile ? [{ blob, path }] : [];
  });
  if (marked.length === 0) return [];
  const input = marked.map(({ path }) => path).join('\n');
  const blobs = (await runGit(worktree, ['hash-object', '--stdin-paths'], { ...LIMITS, input })).split('\n');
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
  const status = () => runGit(worktree, ['status', '--porcelain', '-z', '--no-renames', ...options], LIMITS);
  const list = await status().catch(async (error) => {
    if (await removeEmptyRepositories(worktree)) return status();
    throw error;
  });
  const entries = list.split('\0').filter(Boolean);
  return entries.map((entry) => ({ state: entry.slice(0, 2), path: entry.slice(3) }));
}

/** The files that are not what git writes when it checks them out, which it does here into a folder beside its index. */
async function findChanged(worktree: string, paths: string[]): Promise<string[]> {
  const copies = mkdtempSync(await gitPath(worktree, 'velmor-checkout-'));
  try {
    const checkout = ['checkout-index', '--quiet', '-z', '--stdin', `--prefix=${copies}/`];
    // A file that cannot be checked out has no copy, and counts as changed.
    await runGit(worktree, checkout, { ...LIMITS, input: paths.join('\0') }).catch(() => {});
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

/** Null for a folder that is no submodule, in which anything may have changed. */
async function describe(worktree: string, { state, path }: Change): Promise<string | null> {
  const file = join(worktree, path);
  const content = (await contentOf(file)) ?? (await contentOfSubmodule(file));
  return content && `${state} ${path} ${content}`;
}

async function contentOfSubmodule(folder: string): Promise<string | null> {
  if (!existsSync(join(folder, '.git'))) return null;
  const changes = [...(await describeChanges(folder)).values()].join('\0');
  const commit = await runGit(folder, ['rev-parse', 'HEAD']);
  return `submodule ${commit} ${createHash('sha256').update(changes).digest('hex')}`;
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

function recordOf(worktree: string): Promise<string> {
  return gitPath(worktree, 'velmor-first-changes');
}

function pushRecordOf(worktree: string): Promise<string> {
  return gitPath(worktree, 'velmor-changes-by-push');
}

function readRecord(file: string): Set<string> {
  return new Set(readIfPresent(file)?.toString().split('\0').filter(Boolean));
}

/** A place in git's folder of this worktree, which is deleted with it. */
async function gitPath(worktree: string, name: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', name]));
}
