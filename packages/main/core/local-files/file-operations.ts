/*
 * Carries out the file requests of the pages: reading, writing, listing, searching, copying and
 * the system's file dialogs. Registration binds each action to a small function, and attempt or
 * change turns its result or its error into a reply, so the functions below simply throw. Reads
 * pass through readWhole, which hands on the size limit, and writes of content pass through
 * writeWhole, which follows links and checks permission before it replaces anything. The only
 * state kept between requests is the working directory.
 */
import {
  accessSync,
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import type { Dialogs, OpenResult } from '@velmor/desktop-shell';
import type { LocalFileInfo } from '@velmor/shared/actions/file-ops';
import { existingPathOf } from '@velmor/shared/existing-path';
import { fieldsOf } from '@velmor/shared/is-record';
import { makeFolder } from '@velmor/shared/make-folder';
import type { Logger } from '../base/host-logger.ts';
import { textsOf } from '../base/json-texts.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { resultOf, success } from '../channel/action-results.ts';
import { rewriteFile } from '../storage/atomic-write.ts';
import { isRegularFile, readRegularFile, UnsuitableFile } from './regular-file.ts';

/**
 * Counted in characters of the decoded text, not in bytes.
 */
const DEFAULT_PREVIEW_LENGTH = 500;
const DEFAULT_MAX_RESULTS = 1000;
/** The answer is one message, a third longer as base64, and the browser ends at one of about 100 MB. */
const MAX_READ_BYTES = 64 * 1024 * 1024;

/** The operations that can fail, each with the message for an error without one. */
const FALLBACKS = {
  read: 'Read failed',
  readBuffer: 'Read buffer failed',
  writeBuffer: 'Write buffer failed',
  create: 'Create failed',
  modify: 'Modify failed',
  overwrite: 'Overwrite failed',
  delete: 'Delete failed',
  rename: 'Rename failed',
  move: 'Move failed',
  copy: 'Copy failed',
  list: 'List failed',
  info: 'Info failed',
  mkdir: 'Mkdir failed',
  search: 'Search failed',
  setWorkingDir: 'Set working dir failed',
  selectFile: 'Select file failed',
  selectDirectory: 'Select directory failed',
  saveDialog: 'Save dialog failed',
};

/**
 * The actions that begin with "fileOps:". Paths are not limited to a workspace. They are used as given,
 * except that reading and writing find a file whose name has another Unicode form.
 * Writes are synchronous, so two requests for one file take effect in the order in which a page sent them.
 */
export function registerFileOperations(
  actions: ActionDispatcher,
  dialogs: Pick<Dialogs, 'openFiles' | 'openFolder' | 'saveFile'>,
  log: Logger,
): void {
  // Handlers must read params inside run. A request without params then fails there and gets a
  // logged error reply, instead of throwing out of the handler.
  const attempt = <Data>(verb: keyof typeof FALLBACKS, run: () => Data | Promise<Data>) =>
    resultOf(run, FALLBACKS[verb], (error) => log.error(`[FileOpsBridge] ${verb}:`, error));
  // For operations without a result: whatever run returns is dropped and the page gets null. Here
  // run has to be synchronous, because a promise would not be awaited and its failure would go
  // unnoticed.
  const change = (verb: keyof typeof FALLBACKS, run: () => unknown) =>
    attempt(verb, () => {
      run();
      return null;
    });

  actions.on('fileOps:read', (params) => attempt('read', () => readWhole(params.filePath).toString()));
  actions.on('fileOps:readBuffer', (params) =>
    attempt('readBuffer', () => readWhole(params.filePath).toString('base64')),
  );
  actions.on('fileOps:preview', (params) => {
    try {
      return success(previewOf(params.filePath, params.maxLength));
    } catch (error) {
      log.error('[FileOpsBridge] preview:', error);
      // A preview that fails is still a success for the page, with null for the text. The cause is
      // only in the log.
      return success<string>(null);
    }
  });
  actions.on('fileOps:list', (params) => attempt('list', () => listFolder(params.dirPath)));
  actions.on('fileOps:info', (params) => attempt('info', () => fileInfoOf(params.filePath)));
  actions.on('fileOps:infoBatch', async (params) => success(await whichAreFiles(textsOf(fieldsOf(params).filePaths))));
  // A missing path becomes an empty string, not the text "undefined", which could be the name of a
  // file.
  actions.on('fileOps:exists', (params) => success(existsSync(existingPathOf(String(params?.filePath ?? '')))));
  actions.on('fileOps:search', (params) =>
    attempt('search', () => searchNames(params.dirPath, params.pattern, params.options)),
  );

  actions.on('fileOps:writeBuffer', (params) =>
    change('writeBuffer', () => createFile(params.filePath, Buffer.from(params.contentBase64, 'base64'))),
  );
  actions.on('fileOps:create', (params) => change('create', () => createFile(params.filePath, params.content)));
  // Both verbs do the same and differ only in their messages. Unlike create, they make no folder,
  // so a path in a missing folder fails with ENOENT.
  for (const verb of ['modify', 'overwrite'] as const) {
    actions.on(`fileOps:${verb}`, (params) => change(verb, () => writeWhole(params.filePath, params.content)));
  }
  actions.on('fileOps:mkdir', (params) => change('mkdir', () => makeFolder(params.dirPath)));
  // Without the force option, a missing path is an error. A link is removed itself, and its target
  // stays.
  actions.on('fileOps:delete', (params) => change('delete', () => rmSync(params.filePath, { recursive: true })));
  actions.on('fileOps:rename', (params) =>
    attempt('rename', () => {
      // The new name is joined to the old folder, so "/a/b.txt" with "c.txt" gives "/a/c.txt".
      const newPath = join(dirname(params.filePath), params.newName);
      renameSync(params.filePath, newPath);
      return { newPath };
    }),
  );
  actions.on('fileOps:move', (params) =>
    attempt('move', () => {
      renameSync(params.filePath, params.targetPath);
      return { targetPath: params.targetPath };
    }),
  );
  actions.on('fileOps:copy', (params) => attempt('copy', () => copy(params.filePath, params.targetPath)));

  // Only stored for the pages: no operation resolves a path against it, and none records a history.
  let workingDirectory = process.cwd();
  actions.on('fileOps:setWorkingDir', (params) =>
    attempt('setWorkingDir', () => {
      workingDirectory = params.dirPath;
      return { workingDirectory };
    }),
  );
  actions.on('fileOps:getWorkingDir', () => success(workingDirectory));
  actions.on('fileOps:getHistory', () => success([]));
  actions.on('fileOps:clearHistory', () => success(null));

  actions.on('fileOps:selectFile', (params) =>
    attempt('selectFile', async () => {
      const { title, filters, multiple = false } = params;
      const chosen = await dialogs.openFiles({ title: title || 'Select file', filters, multiple });
      // Only an uncancelled choice with multiple gives an array. Cancelling gives null in both
      // modes, never an empty array.
      return multiple && !chosen.canceled ? chosen.filePaths : firstPathOf(chosen);
    }),
  );
  actions.on('fileOps:selectDirectory', (params) =>
    attempt('selectDirectory', async () =>
      firstPathOf(await dialogs.openFolder({ title: params.title || 'Select folder', canCreate: true })),
    ),
  );
  actions.on('fileOps:saveDialog', (params) =>
    attempt('saveDialog', async () => {
      const { title, defaultPath, filters } = params;
      const { canceled, filePath } = await dialogs.saveFile({ title: title || 'Save file', defaultPath, filters });
      return (!canceled && filePath) || null;
    }),
  );
}

/**
 * An empty list counts as cancelled, since its first element is undefined.
 */
function firstPathOf({ canceled, filePaths }: OpenResult): string | null {
  return (!canceled && filePaths[0]) || null;
}

/**
 * Shared by read, readBuffer and preview, so a preview of a few characters is also refused for a
 * pipe.
 */
function readWhole(path: string): Buffer {
  return readRegularFile(existingPathOf(path), MAX_READ_BYTES);
}

function previewOf(path: string, maxLength = DEFAULT_PREVIEW_LENGTH): string {
  const text = readWhole(path).toString();
  // A text of exactly maxLength stays whole. "你好!" with a limit of 2 becomes "你好…", one character
  // longer than the limit because of the ellipsis.
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;
}

/**
 * The path in the answer is the one found on disk, which may differ from the given one in its
 * Unicode form. Links are followed, so size and times are those of the target. A name without an
 * extension, such as "Makefile", leaves that field undefined.
 */
function fileInfoOf(given: string): LocalFileInfo {
  const path = existingPathOf(given);
  const stats = statSync(path);
  return {
    name: basename(path),
    path,
    size: stats.size,
    isFile: stats.isFile(),
    isDirectory: stats.isDirectory(),
    created: stats.birthtime.toISOString(),
    modified: stats.mtime.toISOString(),
    extension: extname(path) || undefined,
  };
}

function listFolder(path: string) {
  const files: LocalFileInfo[] = [];
  const directories: LocalFileInfo[] = [];
  for (const entry of readdirSync(path, { withFileTypes: true })) {
    (entry.isDirectory() ? directories : files).push(fileInfoOf(join(path, entry.name)));
  }
  return { path, files, directories };
}

/**
 * The keys are the paths as the page sent them, even where the file was found under another
 * Unicode form, so the page can look up its own strings. Duplicates are asked about once and empty
 * paths are left out: "a", "a" and "" give one entry.
 */
async function whichAreFiles(paths: string[]): Promise<Record<string, boolean>> {
  const distinct = [...new Set(paths)].filter((path) => path !== '');
  return Object.fromEntries(
    await Promise.all(distinct.map(async (path) => [path, await isRegularFile(existingPathOf(path))])),
  );
}

/** Depth-first. Links to folders are not followed, so a link loop is harmless. */
function searchNames(root: string, pattern: string, options?: { recursive?: boolean; maxResults?: number }): string[] {
  const maxResults = options?.maxResults ?? DEFAULT_MAX_RESULTS;
  const found: string[] = [];
  const walk = (folder: string) => {
    // The folder just pushed may have filled the list. With a limit of 1 and a matching folder,
    // this returns before the folder is read.
    if (found.length >= maxResults) return;
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      // Needed as well as the check above, because a nested walk can fill the list while this loop
      // still has entries left.
      if (found.length >= maxResults) return;
      const path = join(folder, entry.name);
      // Compares the name alone, with case, and not the path. An empty pattern matches every name.
      if (entry.name.includes(pattern)) found.push(path);
      // A folder is searched whether or not its own name matches. Only an explicit false keeps the
      // search to the first level.
      if (entry.isDirectory() && options?.recursive !== false) walk(path);
    }
  };
  walk(root);
  return found;
}

function createFile(given: string, content: string | Buffer): void {
  const path = existingPathOf(given);
  // Has to come first, because writeWhole resolves the real path of the parent and throws if there
  // is none. A file that already exists is overwritten, not refused.
  makeFolder(dirname(path));
  writeWhole(path, content);
}

/** Writes a file so that a full disk leaves the old content, or no new file. */
function writeWhole(given: string, content: string | Buffer): void {
  const path = existingPathOf(given);
  const present = statSync(path, { throwIfNoEntry: false });
  // Replacing a link would cut it off from its file, so the write goes to the file behind it: for
  // "link" pointing to "old.txt", the target is "old.txt". A new file has no real path yet, so
  // only its folder is resolved.
  const target = present ? realpathSync(path) : join(realpathSync(dirname(path)), basename(path));
  // Replacing a file would get past its write protection.
  if (present) accessSync(target, constants.W_OK);
  // A folder or a device.
  if (present && !present.isFile()) writeFileSync(target, content);
  else rewriteFile(target, content, 0o666);
}

function copy(path: string, targetPath: string): { targetPath: string } {
  // Follows links, so a link to a folder is copied as a folder with its content.
  const found = statSync(path);
  if (found.isDirectory()) {
    // Without the option, a relative link in the copy would point back into the original.
    cpSync(realpathSync(path), targetPath, { recursive: true, verbatimSymlinks: true });
  } else {
    // Copying a pipe would never end.
    if (!found.isFile()) throw new UnsuitableFile(`${path} is not a regular file`);
    // Comes after the check, so that a refused source leaves no empty folder behind. copyFileSync
    // would fail without the folder.
    makeFolder(dirname(targetPath));
    copyFileSync(path, targetPath);
  }
  return { targetPath };
}
