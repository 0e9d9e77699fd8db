import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import type { ActionsOf, ParamsOf } from '@velmor/shared/actions/action';
import type { HostActions } from '@velmor/shared/actions/host-actions';
import { expect, it, onTestFinished, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { TemporaryFiles } from '../storage/temporary-files.ts';
import { AWKWARD_NAMES, testFolder } from '../testing/test-folder.ts';
import { TestWindow } from '../testing/test-window.ts';
import { registerFileOperations } from './file-operations.ts';
import { FilePreviewWindows, registerFilePreviewActions } from './file-preview-windows.ts';
import { registerLocalFileActions } from './local-file-actions.ts';

/** No account has this user id. */
const NOBODY = 54_321;

/**
 * The given files exist in the folder before the first request. Dialog mocks return undefined
 * until a test gives them an answer, whereas openPath succeeds by default, with an empty text.
 */
function host(files: string[] = []) {
  const root = testFolder(files);
  const actions = new ActionDispatcher();
  const dialogs = { openFiles: vi.fn(), openFolder: vi.fn(), saveFile: vi.fn() };
  const system = { openPath: vi.fn(async () => ''), revealInFolder: vi.fn() };
  // A new window for each call, so that a test can make the first one fail and the second one
  // load.
  const open = vi.fn(() => new TestWindow());
  registerFileOperations(actions, dialogs, hostLogger);
  registerLocalFileActions(actions, { dialogs, system }, hostLogger);
  registerFilePreviewActions(
    actions,
    new FilePreviewWindows({ open }, new TemporaryFiles(join(root, 'temp'))),
    hostLogger,
  );
  async function ask<Name extends ActionsOf<HostActions, 'request'>>(
    name: Name,
    ...params: ParamsOf<HostActions[Name]>
  ) {
    const [reply] = await actions.emitWithReturn(name, ...params);
    // A name without a handler stops the test here, rather than as an undefined reply further on.
    if (!reply) throw new Error(`No handler for ${name}`);
    return reply;
  }
  return { root, at: (path: string) => join(root, path), ask, dialogs, system, open };
}

it.each(AWKWARD_NAMES)('creates, reads, copies, renames, finds and deletes %j', async (name) => {
  const { root, at, ask } = host();
  const filePath = at(`new/${name}`);
  // The folder "new" does not exist yet. Modify must fail on that, and create on the same path
  // must then make the folder.
  expect(await ask('fileOps:modify', { filePath, content: '' })).toMatchObject({
    code: 500,
    msg: expect.stringContaining('ENOENT'),
  });
  expect(await ask('fileOps:create', { filePath, content: '你好!' })).toEqual({ code: 0, data: null, msg: 'success' });
  expect((await ask('fileOps:preview', { filePath, maxLength: 2 })).data).toBe('你好…');
  // The size is in bytes: two Chinese characters of three bytes each and one "!" make 7.
  expect((await ask('fileOps:info', { filePath })).data).toMatchObject({ name, size: 7, extension: '.txt' });

  // The base64 stands for the bytes 0 and 255. The second is not valid UTF-8, so it would not
  // survive a detour through text.
  await ask('fileOps:writeBuffer', { filePath, contentBase64: 'AP8=' });
  // "copies" is missing as well, so this also shows that copy makes the target's folder.
  await ask('fileOps:copy', { filePath, targetPath: at('copies/copy') });
  const renamed = await ask('fileOps:rename', { filePath: at('copies/copy'), newName: name });
  expect(renamed.data).toEqual({ newPath: at(`copies/${name}`) });
  expect((await ask('filePreview:readLocal', { path: at(`copies/${name}`) })).data).toEqual({
    buffer: [0, 255],
    size: 2,
    name,
  });
  // The leading space and the capitals must not keep the search from matching.
  const found = await ask('searchLocalWorkspaceFiles', { path: root, query: ` NEW/${name.toUpperCase()}` });
  expect(found).toEqual({ code: 0, data: [`new/${name}`] });

  // Deletes the folder with the file in it, so the two checks that follow ask for a path whose
  // parent is gone too.
  await ask('fileOps:delete', { filePath: at('new') });
  expect((await ask('fileOps:exists', { filePath })).data).toBe(false);
  expect(await ask('fileOps:preview', { filePath })).toMatchObject({ code: 0, data: null });
});

it('keeps the old content, and leaves no part of a new file, when the disk has no room', async () => {
  const { root, at, ask } = host(['old.txt']);
  // An unusual mode, so that the last check would notice a rewrite that gives the file default
  // permissions.
  chmodSync(at('old.txt'), 0o640);
  symlinkSync('old.txt', at('link'));
  await ask('fileOps:overwrite', { filePath: at('link'), content: 'old' });
  // For this process, files end at 4 KB, as on a disk that is nearly full.
  const limitFiles = (size: string) => execFileSync('prlimit', [`--fsize=${size}:`, '--pid', String(process.pid)]);
  // Registered before the limit is set, so that the process gets its room back even when an
  // expectation fails. The colon after the size changes only the soft limit, which can be raised
  // again.
  onTestFinished(() => void limitFiles('unlimited'));
  limitFiles('4096');
  // 9000 bytes do not fit into 4096, so the write breaks off partway and not at the start.
  const content = 'x'.repeat(9000);
  const contentBase64 = Buffer.from(content).toString('base64');
  // The link stands for a file with old content, and "new.txt" for one that does not exist yet.
  for (const name of ['link', 'new.txt']) {
    const filePath = at(name);
    expect((await ask('fileOps:overwrite', { filePath, content })).msg).toContain('EFBIG');
    expect((await ask('fileOps:writeBuffer', { filePath, contentBase64 })).msg).toContain('EFBIG');
  }
  // Neither "new.txt" nor a temporary file may remain.
  expect(readdirSync(root).sort()).toEqual(['link', 'old.txt']);
  expect([readFileSync(at('old.txt'), 'utf8'), statSync(at('old.txt')).mode & 0o777]).toEqual(['old', 0o640]);
});

it('leaves a changed file to the colleague who owns it', async () => {
  const { at, ask } = host(['shared.txt']);
  chmodSync(at('shared.txt'), 0o664);
  // Only root can give a file away.
  if (process.getuid?.() === 0) chownSync(at('shared.txt'), NOBODY, NOBODY);
  // Taken after the change of owner. Without root, the file simply belongs to the user who runs
  // the tests.
  const before = statSync(at('shared.txt'));
  await ask('fileOps:modify', { filePath: at('shared.txt'), content: 'new' });
  expect(readFileSync(at('shared.txt'), 'utf8')).toBe('new');
  const { uid, gid, mode } = before;
  // A file merely replaced by a new one would belong to the writing process.
  expect(statSync(at('shared.txt'))).toMatchObject({ uid, gid, mode });
});

it('is not trapped by link loops, and deletes or copies a link without touching its target', async () => {
  const { root, at, ask } = host(['docs/a.md', '.hidden', 'node_modules/a.js']);
  // Relative to "docs", this leads back to the root, so following it would give
  // docs/a-up/docs/a-up without end.
  symlinkSync('..', at('docs/a-up'));
  // Points to itself, so any attempt to resolve it fails.
  symlinkSync('a-loop', at('a-loop'));

  const { items } = await ask('readDirectory', { path: root });
  // The link to a folder is listed but not entered. The hidden file, "node_modules" and the link
  // to itself are left out.
  expect(items.map(({ kind, path }) => `${kind} ${path}`).sort()).toEqual([
    'dir docs',
    'dir docs/a-up',
    'file docs/a.md',
  ]);
  const { paths } = await ask('readDirectory', { path: root, pathsOnly: true });
  // Checked before the next line sorts the array in place: a folder comes before its content.
  expect(paths?.[0]).toBe('docs/');
  expect(paths?.sort()).toEqual(['docs/', 'docs/a-up/', 'docs/a.md']);
  expect((await ask('searchLocalWorkspaceFiles', { path: root, query: 'a' })).data).toEqual(['docs/a.md']);
  const search = async (options?: object) =>
    (await ask('fileOps:search', { dirPath: root, pattern: 'a-', options })).data;
  // Unlike the panel's search, this one reports links by name, including the one that leads
  // nowhere.
  expect(await search()).toEqual([at('a-loop'), at('docs/a-up')]);
  // Either option stops the search before "docs/a-up": one stays out of "docs", and the other is
  // satisfied by the first hit.
  for (const options of [{ recursive: false }, { maxResults: 1 }])
    expect(await search(options)).toEqual([at('a-loop')]);
  // A link that cannot be resolved counts as no file and does not fail the batch. The empty path
  // gets no entry.
  const batch = await ask('fileOps:infoBatch', { filePaths: [at('a-loop'), at('docs'), '', at('docs/a.md')] });
  expect(batch.data).toEqual({ [at('a-loop')]: false, [at('docs')]: false, [at('docs/a.md')]: true });

  await ask('fileOps:copy', { filePath: at('docs'), targetPath: at('copy') });
  // The link text is unchanged, so in the copy it leads to the copy's own parent.
  expect(readlinkSync(at('copy/a-up'))).toBe('..');
  expect((await ask('fileOps:delete', { filePath: at('docs/a-up') })).code).toBe(0);
  // The deleted link pointed to the root, so a delete that followed it would have taken "a.md"
  // along.
  expect([existsSync(at('docs/a-up')), existsSync(at('docs/a.md'))]).toEqual([false, true]);
});

it('limits a listing to 20 levels and a search to the 50 files nearest the root', async () => {
  // Starting at 10 gives every name two digits, so alphabetical and numerical order agree.
  const many = Array.from({ length: 60 }, (_, index) => `a/${index + 10}`);
  const { root, ask } = host([`${'d/'.repeat(25)}deep`, 'Z', 'b', ...many]);
  const { items } = await ask('readDirectory', { path: root });
  // The chain has 25 folders named "d". Only the first 20 appear, and the file "deep" below them
  // does not.
  expect(items.filter(({ path }) => path.startsWith('d'))).toHaveLength(20);
  // The two files in the root come first, and "b" before "Z" shows that case is ignored. That
  // leaves 48 of the 50 places for the files in "a", from 10 to 57.
  expect((await ask('searchLocalWorkspaceFiles', { path: root, query: '' })).data).toEqual([
    'b',
    'Z',
    ...many.slice(0, 48),
  ]);
});

it('finds a file in a folder of more than 20,000 files, and beside it', async () => {
  const icons = Array.from({ length: 20_001 }, (_, index) => `icons/icon-${index}`);
  const { root, at, ask } = host([...icons, 'icons/package.json', 'src/main.ts']);
  const search = async (path: string, query: string) => (await ask('searchLocalWorkspaceFiles', { path, query })).data;
  // Results are relative to the folder that was searched, hence no "icons/" in front.
  expect(await search(at('icons'), 'package.j')).toEqual(['package.json']);
  expect(await search(root, 'main.t')).toEqual(['src/main.ts']);
});

it.each([true, false])(
  'lets other work of the host go on while it lists a large folder (paths only: %s)',
  async (pathsOnly) => {
    const { root, ask } = host(Array.from({ length: 10_000 }, (_, index) => `all/${index}`));
    let turns = 0;
    let listing = true;
    // Runs once per turn of the event loop for as long as the listing lasts. A listing that
    // blocked the loop would leave the count near its start.
    const count = () => {
      turns += 1;
      if (listing) setImmediate(count);
    };
    count();
    const { items, paths } = await ask('readDirectory', { path: root, pathsOnly });
    // Ends the chain, which would otherwise schedule itself forever.
    listing = false;
    // The 10,000 files and the folder "all" itself. Without pathsOnly there are no paths, so items
    // is counted.
    expect((paths ?? items).length).toBe(10_001);
    expect(turns).toBeGreaterThan(8);
  },
);

it('finds a file from a Mac, whose name looks the same in another Unicode form', async () => {
  // In this form "ö" is an "o" followed by a combining mark, so the stored name and the requested
  // one differ as strings.
  const stored = 'Köln/Schriftsätze.md'.normalize('NFD');
  const { root, at, ask, system } = host([stored]);
  const filePath = at('Köln/Schriftsätze.md');
  expect((await ask('searchLocalWorkspaceFiles', { path: root, query: 'schriftsä' })).data).toEqual([stored]);
  expect((await ask('fileOps:infoBatch', { filePaths: [filePath] })).data).toEqual({ [filePath]: true });
  expect((await ask('filePreview:readLocal', { path: filePath })).code).toBe(0);
  await ask('revealInFinder', { path: filePath });
  // The desktop must get the name as it is on disk, not as it was requested.
  expect(system.revealInFolder).toHaveBeenCalledWith(at(stored));
  await ask('fileOps:create', { filePath, content: 'New' });
  // A single entry in the root shows that create found the existing folder and did not make a
  // second one that looks the same.
  expect([readdirSync(root).length, readFileSync(at(stored), 'utf8')]).toEqual([1, 'New']);
});

it('says why a path cannot be used', async () => {
  const { root, at, ask, system } = host(['file']);
  system.openPath.mockResolvedValue('no application');
  // Promise.all keeps the order of the requests, so the replies match the list below whichever
  // finishes first.
  const replies = await Promise.all([
    ask('readDirectory', { path: at('missing') }),
    ask('searchLocalWorkspaceFiles', { path: at('file'), query: '' }),
    ask('revealInFinder', undefined as never),
    ask('revealInFinder', { path: at('missing') }),
    ask('openFileWithSystemEditor', { params: { path: at('file') } } as never),
    ask('localFile:open', { path: at('file') }),
    ask('filePreview:readLocal', { path: '' }),
    ask('filePreview:readLocal', { path: at('missing') }),
    ask('filePreview:readLocal', { path: root }),
    ask('filePreview:open', { url: '' }),
    ask('filePreview:open', { url: 'data:text/plain;charset=utf-8;base64,QQ==' }),
  ]);
  expect(replies.map(({ code, msg }) => `${code} ${msg}`)).toEqual([
    '-1 directory not found',
    '-1 Workspace path is not a directory',
    '-1 path is required',
    `-1 找不到 ${at('missing')}，它可能已被移动或删除`,
    '-1 no application',
    '-1 ',
    '400 缺少 path 参数',
    '404 文件不存在',
    '400 预览目标不是文件',
    '400 缺少 url 参数',
    '500 invalid data URL',
  ]);
  // Reading a field of undefined throws inside the operation, so it becomes an error reply and not
  // a rejected request.
  expect((await ask('fileOps:read', undefined as never)).code).toBe(500);
});

it('is not held up by a pipe', async () => {
  const { at, ask } = host();
  const filePath = at('pipe');
  // Nothing ever writes to this pipe, so an ordinary read would wait forever and the test would
  // time out.
  execFileSync('mkfifo', [filePath]);
  const replies = [
    await ask('fileOps:read', { filePath }),
    await ask('fileOps:readBuffer', { filePath }),
    await ask('fileOps:copy', { filePath, targetPath: at('copy') }),
  ];
  expect(replies.map(({ msg }) => msg)).toEqual(Array(3).fill(`${filePath} is not a regular file`));
  // The preview meets the same refusal, but answers it with null instead of a message.
  expect((await ask('fileOps:preview', { filePath })).data).toBeNull();
});

it('answers a dialog with one path, all paths, or null when it is cancelled', async () => {
  const { ask, dialogs } = host();
  dialogs.openFiles.mockResolvedValue({ canceled: false, filePaths: ['/a', '/b'] });
  expect((await ask('fileOps:selectFile', {})).data).toBe('/a');
  expect((await ask('fileOps:selectFile', { multiple: true })).data).toEqual(['/a', '/b']);
  dialogs.openFiles.mockResolvedValue({ canceled: true, filePaths: [] });
  // Even with multiple, cancelling gives null and not the empty array of the dialog.
  expect(await ask('fileOps:selectFile', { multiple: true })).toMatchObject({ code: 0, data: null });
});

it('forgets a preview window whose page fails to load', async () => {
  const { at, ask, open } = host();
  const request = { url: 'data:,%E4%BD%A0', name: 'a.txt' };
  // Not awaited yet, because the reply comes only after the page has reported how its loading
  // went.
  const failing = ask('filePreview:open', request);
  open.mock.results[0]?.value.page.tell('load-failed', { code: -6, description: 'ERR_FILE_NOT_FOUND', url: '' });
  expect((await failing).code).toBe(500);

  // The same address again. A window still remembered would be focused, and no second one would be
  // opened.
  const second = ask('filePreview:open', request);
  open.mock.results[1]?.value.page.tell('load-finished', { url: '' });
  expect((await second).msg).toBe('success');
  // The percent-encoded bytes E4 BD A0 are the character "你" in UTF-8. The extension comes from
  // the name in the request, since the address has none.
  expect(readFileSync(at('temp/5630b886f9cd3170.txt'), 'utf8')).toBe('你');
  // Previewed data may be private, so only its owner may enter the folder or read the file.
  expect(['temp', 'temp/5630b886f9cd3170.txt'].map((path) => statSync(at(path)).mode & 0o777)).toEqual([0o700, 0o600]);
});
