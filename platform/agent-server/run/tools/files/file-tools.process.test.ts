/*
 * Runs the file tools through a whole agent with a scripted model and real files in its folder,
 * then compares tool results, the disk and the requests that reached the provider. Small helpers
 * build the tool calls; agent.results runs them and returns their outcomes in the same order, so
 * expectations match by position. Calls within a test build on each other, because both the files
 * and what the session has read carry over. Some tests rely on Unix features such as named pipes,
 * modes and /proc.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { failure, startAgent } from '../../../testing/agent-activity.ts';

/** No account has this user id. */
const NOBODY = 54_321;
const HUGE_BYTES = 600_000_000;
/**
 * Begins like a PNG, which is enough for a check of the first bytes, but cannot be decoded as a
 * picture.
 */
const PICTURE = Buffer.from('\x89PNG\r\n\x1a\n\0\0 and so on', 'latin1');

/**
 * These helpers only describe calls; nothing runs until they are given to the agent. Fields in
 * more are added to the input.
 */
const read = (filePath: string, more = {}) => ({ call: 'read', input: { filePath, ...more } });
const write = (filePath: string, content: string) => ({ call: 'write', input: { filePath, content } });
const edit = (filePath: string, oldString: string, newString: string, more = {}) => ({
  call: 'edit',
  input: { filePath, oldString, newString, ...more },
});
const patch = (...lines: string[]) => ({ call: 'apply_patch', input: { patch: lines.join('\n') } });

test('files are read in pages, and one that cannot be read or changed says why and stays unchanged', async () => {
  const agent = await startAgent({
    files: { huge: '一行文字\n'.repeat(100_000), wide: 'x'.repeat(9_000_000), empty: '' },
  });
  // In Latin-1 the byte E9 is é; alone at the end it is not valid UTF-8.
  const latin = Buffer.from('caf\xe9', 'latin1');
  // The text has 100,000 lines of 13 bytes, 1.3 million in all. Truncating to a larger size fills
  // the rest with zero bytes, so the first pages are readable text in a file far above the limit
  // for edits.
  truncateSync(agent.path('huge'), HUGE_BYTES);
  writeFileSync(agent.path('binary'), Buffer.from([1, 0, 2]));
  writeFileSync(agent.path('latin'), latin);
  execFileSync('mkfifo', [agent.path('pipe')]);
  symlinkSync('circle', agent.path('circle'));

  // The first page is taken apart from the others because its length is limited by bytes, and its
  // last line number is not known beforehand.
  const [page = '', ...others] = await agent.results(
    ...[
      read('huge'),
      read('huge', { offset: 99_999, limit: 1 }),
      read('wide'),
      read('empty'),
      read('wide', { offset: 5 }),
    ],
    ...['binary', 'pipe', '/dev/zero', '.', 'missing', 'circle'].map((name) => read(name)),
    ...[
      edit('huge', '一', '二'),
      write('huge', ''),
      edit('latin', 'caf', 'x'),
      write('pipe', ''),
      write('latin/below', ''),
      write('/proc/new/file', ''),
    ],
  );
  expect(Buffer.byteLength(page)).toBeLessThan(32 * 1024);
  // A page of 100 lines splits into 102 pieces: the lines, a blank one and the note. So length
  // minus 2 is the last number shown, 100, and length minus 1 is the offset to go on with, 101.
  expect(page).toMatch(
    new RegExp(`\\n${page.split('\n').length - 2}\\t一行文字\\n\\n.*offset ${page.split('\n').length - 1}`),
  );
  // After three readable results come seven refused reads, the first for an offset past the only
  // line of wide, and then six refused changes.
  expect(others).toEqual([
    '99999\t一行文字\n\n[The file goes on. Read on with offset 100000.]',
    `1\t${'x'.repeat(4000)}… [the line goes on]`,
    '[The file is empty.]',
    ...[
      'only 1 lines',
      'binary',
      'not a regular',
      'not a regular',
      'is a folder',
      'does not exist',
      'symbolic links',
    ].map(failure),
    ...['too large', 'too large', 'not in UTF-8', 'not a regular', 'latin', 'no such file'].map(failure),
  ]);
  // The refused edits and writes must have left both size and bytes as they were.
  expect([statSync(agent.path('huge')).size, readFileSync(agent.path('latin'))]).toEqual([HUGE_BYTES, latin]);
});

test('an edit changes exactly what it names, and keeps line ends, mode and link', async () => {
  const agent = await startAgent({ files: { script: '\uFEFFone\r\n\ttwo\r\nx x\r\n' } });
  chmodSync(agent.path('script'), 0o751);
  symlinkSync('script', agent.path('link'));
  // The first call has two blanks where the file has a tab, and the second finds x twice. The
  // third goes through the link and carries $& and $', which a replacement by String.replace would
  // expand.
  expect(
    await agent.results(
      edit('script', 'one\n  two', '1'),
      edit('script', 'x', 'y'),
      edit('link', 'one\n\ttwo', "$& and\n$'"),
      edit('script', 'x', 'y', { replaceAll: true }),
    ),
  ).toEqual([
    failure('other blanks'),
    failure('occurs 2 times'),
    expect.stringMatching(/^Edited/),
    expect.stringMatching(/2 places/),
  ]);
  // The line break inside the new text became \r\n like the others, and the byte order mark is
  // still in front.
  expect(agent.read('script')).toBe("\uFEFF$& and\r\n$'\r\ny y\r\n");
  expect(statSync(agent.path('script')).mode & 0o777).toBe(0o751);
  // The text arrived in script although link was named, and no temporary file is left beside them.
  expect(readdirSync(agent.path('.'))).toEqual(['.zarn', 'link', 'script']);
});

test('an edited file stays with the colleague who owns it', async () => {
  const agent = await startAgent({ files: { shared: 'old' } });
  chmodSync(agent.path('shared'), 0o664);
  // Only root can give a file away.
  if (process.getuid?.() === 0) chownSync(agent.path('shared'), NOBODY, NOBODY);
  // Taken from the disk instead of written as constants, so the test also holds without root, when
  // the owner stays the current user.
  const { uid, gid, mode } = statSync(agent.path('shared'));
  await agent.results(edit('shared', 'old', 'new'));
  expect(agent.read('shared')).toBe('new');
  expect(statSync(agent.path('shared'))).toMatchObject({ uid, gid, mode });
});

test('a text is not replaced as a whole before the session has read it as it is now', async () => {
  const agent = await startAgent({ files: { page: 'title\nfoot', other: 'old\n', empty: '' } });
  await agent.results(read('page'));
  // Changes the file behind the session's back, which makes its earlier read out of date.
  writeFileSync(agent.path('page'), "the user's title\nfoot");
  const refusal = expect.stringContaining('have not read all of its current text');
  // The write would lose the user's title, so it is refused. The edit needs only the piece it
  // names, and that is still there.
  expect(await agent.results(write('page', 'title\nnew foot'), edit('page', 'foot', 'new foot'))).toEqual([
    refusal,
    expect.stringContaining('Edited'),
  ]);
  // The edit has not shown the rest of the text to the model.
  expect(await agent.results(write('page', 'title'))).toEqual([refusal]);
  expect(readFileSync(agent.path('page'), 'utf8')).toBe("the user's title\nnew foot");

  const replaced = expect.stringContaining('Replaced');
  // One read allows two writes in a row, since the session itself supplied the text that the
  // second one replaces. The empty file needs no read.
  expect(await agent.results(read('page'), write('page', 'a'), write('page', 'b'), write('empty', 'new'))).toEqual([
    expect.stringContaining("the user's title"),
    ...[replaced, replaced, replaced],
  ]);
  // As after a restart, when the agent still has the text in its context.
  expect(await agent.results(write('other', 'new'), edit('other', 'old', 'new'), write('other', ''))).toEqual([
    refusal,
    expect.stringContaining('Edited'),
    refusal,
  ]);
});

test('write replaces a long file only after all of it was read, in any order', async () => {
  const text = Array.from({ length: 30 }, (_, index) => `product ${index + 1}\n`).join('');
  const agent = await startAgent({ files: { list: text, minified: 'x'.repeat(5000) } });
  const refusal = expect.stringContaining('have not read all of its current text');

  await agent.results(read('list', { limit: 10 }));
  expect(await agent.results(write('list', 'product 1'))).toEqual([refusal]);
  await agent.results(read('list', { offset: 21 }));
  expect(await agent.results(write('list', 'product 1'))).toEqual([refusal]);
  expect(readFileSync(agent.path('list'), 'utf8')).toBe(text);

  // Closes the gap, so the three pages together make the whole text known.
  await agent.results(read('list', { offset: 11, limit: 10 }));
  expect(await agent.results(write('list', 'product 1'))).toEqual([expect.stringContaining('Replaced')]);

  // Its single line of 5000 characters is shown only in part, so even a read to the end of the
  // file leaves some text unseen.
  await agent.results(read('minified'));
  expect(await agent.results(write('minified', 'x'))).toEqual([refusal]);
});

test('write keeps the byte order mark and the line ends of the file that it replaces', async () => {
  const agent = await startAgent({
    files: { excel: '\uFEFF学号,姓名\r\n1,王伟\r\n', mixed: 'a\r\nb\n', marked: '\uFEFFold' },
  });
  // The first content lacks both the mark and the \r\n of its file and gets them back. The second
  // replaces a file with mixed line ends, which sets no pattern, so its \n stay. The third brings
  // its own mark and must not get another.
  await agent.results(
    ...[read('excel'), write('excel', '学号,姓名\n2,李娜\n')],
    ...[read('mixed'), write('mixed', 'a\nb\n')],
    ...[read('marked'), write('marked', '\uFEFFnew')],
  );
  expect(['excel', 'mixed', 'marked'].map((name) => agent.read(name))).toEqual([
    '\uFEFF学号,姓名\r\n2,李娜\r\n',
    'a\nb\n',
    '\uFEFFnew',
  ]);
  // An empty text gets no mark, or the file would not be empty.
  await agent.results(write('excel', ''));
  expect(agent.read('excel')).toBe('');
});

test('a patch asks for its edits and for each deletion, and changes all files or none', async () => {
  const agent = await startAgent({ permission: { edit: 'ask' }, files: { a: 'one\r\n', b: 'gone\n' } });
  // Changes a and creates new/c. The hunk header without line numbers must be accepted too.
  const change = ['--- a/a', '+++ b/a', '@@ -1 +1 @@', '-one', '+two', '--- /dev/null', '+++ b/new/c', '@@', '+made'];
  // Deletes b, provided that the given line is what b contains: 'gone' matches, 'other' does not.
  const remove = (line: string) => ['--- a/b', '+++ /dev/null', '@@', `-${line}`];
  // Both patches make the same change to a. Had the failing one applied it, the second would no
  // longer find 'one'. The results are awaited only later, because the calls need the answers
  // given below.
  const results = agent.results(patch(...change, ...remove('other')), patch(...change, ...remove('gone')));
  expect(await agent.permit('always')).toEqual(['edit', agent.server.workspace]);
  // Only edit is set to ask, yet the deletion brings its own question, which names the file.
  expect(await agent.permit('always')).toEqual(['file_delete', agent.path('b')]);

  expect(await results).toEqual([failure('does not match'), expect.stringMatching(/^Edited.*\nCreated.*\nDeleted/)]);
  expect(readdirSync(agent.path('.'))).toEqual(['.zarn', 'a', 'new']);
  expect(await agent.server.ok('GET', `${agent.server.agent}/session/${agent.id}/diff`)).toMatchObject([
    { after: agent.read('a'), status: 'modified' },
    { after: 'made\n', status: 'added' },
    { before: 'gone\n', after: null, status: 'deleted' },
  ]);
  // The patch has plain line breaks, but the changed line keeps the \r\n of the file.
  expect(agent.read('a')).toBe('two\r\n');
});

test('searches find the files of the project, follow no link and take no switch from a pattern', async () => {
  // The second text looks like a command-line switch, and many has far more matches than one
  // result may show.
  const files = {
    'src/a.ts': 'needle\n',
    'src/b.md': '--pre=x needle',
    'node_modules/c.ts': 'needle',
    many: 'hay\n'.repeat(1e6),
  };
  const agent = await startAgent({ files });
  // Matches both the glob and the grep for *.ts, so it would turn up in their results if the link
  // were followed.
  agent.write('../outside/d.ts', 'needle');
  symlinkSync('../outside', agent.path('link'));
  const grep = (pattern: string, more = {}) => ({ call: 'grep', input: { pattern, ...more } });
  // node_modules is left out of a search of the whole folder but searched when named as cwd, and
  // cwd may also be a single file. The last three calls fail: a broken pattern, a missing folder
  // and an input field that grep does not take.
  expect(
    await agent.results(
      { call: 'glob', input: { pattern: '**/*.ts' } },
      { call: 'glob', input: { pattern: '*.ts', cwd: 'node_modules' } },
      { call: 'list', input: { path: 'src' } },
      ...[grep('ne+dle', { include: '*.ts' }), grep('--pre=x', { cwd: 'src/b.md' }), grep('absent'), grep('hay')],
      ...[grep('('), grep('x', { cwd: 'missing' }), grep('x', { path: 'src' })],
    ),
  ).toEqual([
    ...['src/a.ts', 'node_modules/c.ts', 'a.ts\nb.md', 'src/a.ts:1:needle', 'src/b.md:1:--pre=x needle', 'No match.'],
    expect.stringMatching(/many:200:hay\n\n.There are more/),
    ...[expect.stringContaining('unclosed group'), failure('does not exist'), expect.stringContaining('"path"')],
  ]);
});

test('a name from a Mac, which looks the same in another Unicode form, means the existing file', async () => {
  // NFD writes ö as o and a combining mark, so the folder's name has five characters where the
  // composed form has four.
  const [folder, letter] = ['Köln', 'Schriftsätze.md'].map((name) => name.normalize('NFD'));
  const agent = await startAgent({
    files: { [`${folder}/${letter}`]: 'Sehr geehrte', [`${folder}/${'Schlüssel'.normalize('NFD')}`]: 'secret' },
    session: { permission: [{ permission: 'read', pattern: 'Köln/Schlüssel', action: 'deny' }] },
  });
  // The calls and the deny rule use the composed form, the files on the disk the decomposed one.
  // The last call shows that the rule holds despite the difference.
  expect(
    await agent.results(
      read('Köln/Schriftsätze.md'),
      write('Köln/Schriftsätze.md', 'Liebe'),
      write('Köln/Entwürfe/neu.md', 'Neu'),
      { call: 'glob', input: { pattern: 'Schriftsä*' } },
      read('Köln/Schlüssel'),
    ),
  ).toEqual([
    '1\tSehr geehrte',
    expect.stringContaining('Replaced'),
    expect.stringContaining('Created'),
    `${folder}/${letter}`,
    failure('rules deny "read"'),
  ]);
  // A second folder that looks the same would appear here if the new file had been put under the
  // composed name.
  expect(readdirSync(agent.path('.')).filter((name) => name.startsWith('K'))).toEqual([folder]);
  expect(readdirSync(agent.path(`${folder}`)).sort()).toEqual(['Entwürfe', 'Schlüssel'.normalize('NFD'), letter]);
});

test.each(['openai', 'anthropic'] as const)('pictures and attached files reach a model of %s', async (protocol) => {
  const agent = await startAgent({ protocol, files: { 'a b.txt': 'Inlined words', large: 'x'.repeat(70_000) } });
  writeFileSync(agent.path('picture'), PICTURE);
  const url = (name: string) => pathToFileURL(agent.path(name)).href;
  // The path is encoded twice: the blank is %20 in the file URL and %2520 in the marker. The
  // filename and mime given here are made up, and the prompt must show the real path instead.
  const text = `See<!--vl-attachment path="${encodeURIComponent(url('a b.txt'))}" filename="a" mime="b"-->now<!--vl-mcp name="m"-->`;
  // All are declared as image/png below, but only the third begins like one; 'AAAA' decodes to
  // three zero bytes. What becomes of each must follow from its content.
  const urls = [
    url('a b.txt'),
    url('large'),
    `data:image/png;base64,${PICTURE.toString('base64')}`,
    'data:image/png;base64,AAAA',
  ];
  const parts = [
    { type: 'text', text },
    ...urls.map((url) => ({ type: 'file', url, filename: 'pasted', mime: 'image/png' })),
  ];
  // The scripted model first reads the picture and then answers, which makes two requests.
  agent.provider.reply([read(url('picture'))], 'Seen');
  expect((await agent.run('', { parts })).outcome).toBe('completed');

  expect(agent.provider.calls[0]?.prompts[0]?.split('\n')).toEqual([
    `See ${agent.path('a b.txt')} now`,
    ...[expect.stringContaining('a b.txt'), 'Inlined words', '</attached-file>'],
    `[Attached file, content not included: ${agent.path('large')}]`,
    ...[
      '[Attached image: pasted]',
      expect.stringMatching(/^\[Attached file "pasted", content not included: .*uploads\/\w{32}]$/),
    ],
  ]);
  // Base64 needs no escaping in JSON, so splitting the request at it counts the pictures.
  const pictures = agent.provider.calls.map(
    ({ body }) => JSON.stringify(body).split(PICTURE.toString('base64')).length - 1,
  );
  // The first request holds the pasted picture, the second also the one that the tool read.
  expect(pictures).toEqual([1, 2]);
  // The session keeps the parts as they were sent, not the text made from them for the model.
  expect((await agent.server.snapshot(agent.id)).messages[0]?.parts).toMatchObject(parts);

  // For a model without image input the tool refuses, and the pictures from earlier in the session
  // are left out of the request too.
  agent.provider.reply([read('picture')], 'Blind');
  const { tools } = await agent.run('Again', { model: { providerID: 'scripted', modelID: 'unlisted' } });
  expect(tools[0]?.state).toMatchObject({ error: expect.stringContaining('cannot see images') });
  expect(JSON.stringify(agent.provider.calls.at(-1)?.body)).not.toContain(PICTURE.toString('base64'));
});

test('a pasted file is named as the user knows it, beside the random name of its copy', async () => {
  const agent = await startAgent();
  // The first text is short enough to be put into the prompt; the second, of 70,000 characters, is
  // only named by its path.
  const copies = [
    ['.zarn/.velmor/uploads/1.csv', 'May.csv', 'id,amount'],
    ['.zarn/.velmor/uploads/2.csv', 'June.csv', 'x'.repeat(70_000)],
  ] as const;
  for (const [path, , text] of copies) agent.write(path, text);
  const parts = copies.map(([path, filename]) => ({
    type: 'file',
    url: pathToFileURL(agent.path(path)).href,
    filename,
    mime: 'text/csv',
  }));
  const sheet = agent.path('.zarn/.velmor/uploads/3.xlsx');
  // The quotes in this name must come out escaped in the prompt, or they would end the quoted name
  // early.
  const marker = [pathToFileURL(sheet).href, 'July "new".xlsx', 'text/plain'].map(encodeURIComponent);
  const text = `<!--vl-attachment path="${marker[0]}" filename="${marker[1]}" mime="${marker[2]}"-->`;
  agent.provider.reply('Compared');
  await agent.run('', { parts: [{ type: 'text', text }, ...parts] });
  const [may, june] = copies.map(([path]) => agent.path(path));
  expect(agent.provider.calls[0]?.prompts[0]?.split('\n')).toEqual([
    `${sheet} (original name "July \\"new\\".xlsx")`,
    ...[`<attached-file name="${may}" original-name="May.csv">`, 'id,amount', '</attached-file>'],
    `[Attached file "June.csv", content not included: ${june}]`,
  ]);
});

test('a picture from a phone is stored once when the model cannot get it, and named by its path', async () => {
  const agent = await startAgent();
  // The picture's first bytes with over 4 MiB of zeros behind them: still a PNG by its beginning.
  const large = Buffer.concat([PICTURE, Buffer.alloc(4 * 1024 * 1024)]);
  const prompt = (picture: Buffer) => ({
    parts: [
      {
        type: 'file',
        url: `data:image/heic;base64,${picture.toString('base64')}`,
        filename: '../IMG_1.heic',
        mime: 'image/heic',
      },
    ],
  });
  const [blind, seeing] = ['unlisted', 'model'].map((modelID) => ({ model: { providerID: 'scripted', modelID } }));
  // Takes the path from the note in the latest prompt. Without such a note it gives '', and
  // reading that fails the test.
  const storedPath = () => /not included: (.*)]/.exec(agent.provider.calls.at(-1)?.prompts.at(-1) ?? '')?.[1] ?? '';

  agent.provider.otherwise = () => 'Seen';
  await agent.run('', { ...prompt(PICTURE), ...blind });
  expect(readFileSync(storedPath())).toEqual(PICTURE);
  // The extension follows the bytes, PNG, not the declared HEIC, and nothing of the sent name with
  // its ../ gets into the path.
  expect(storedPath()).toMatch(/\.zarn\/\.velmor\/uploads\/\w{32}\.png$/);
  // This model sees images, so here it is the size that keeps the picture out of the request.
  await agent.run('', { ...prompt(large), ...seeing });
  expect(readFileSync(storedPath()).equals(large)).toBe(true);
  await agent.run('', { ...prompt(PICTURE), ...blind });
  // The folder holds .gitignore, the small picture and the large one: pasting the small one again
  // added no copy.
  expect(readdirSync(dirname(storedPath())).sort()).toHaveLength(3);
  // The Git of a colleague in the same folder reads it too.
  expect(statSync(join(dirname(storedPath()), '.gitignore')).mode & 0o777).toBe(0o666 & ~process.umask());

  // A link could lead the file to any place.
  rmSync(agent.path('.zarn/.velmor'), { recursive: true });
  // The uploads would now land in the run's folder itself. The file is not stored, and the note
  // can give only the name it was sent with.
  symlinkSync(agent.path('.'), agent.path('.zarn/.velmor'));
  await agent.run('', { ...prompt(PICTURE), ...blind });
  expect(storedPath()).toBe('../IMG_1.heic');
});
