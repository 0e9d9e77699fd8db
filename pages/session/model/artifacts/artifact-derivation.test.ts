/*
 * Checks the way from raw tool output to the list of artifacts. The first tables cover the single
 * steps: reading a presentation, finding announced paths and classifying a file. The later tests
 * build whole conversations with `turn`, derive artifacts from them and filter these by a fake
 * `exists`, so no real disk is touched.
 */
import { expect, it } from 'vitest';
import { resolveAgainstBase } from '../../../shell/base/local-paths.ts';
import type { MessagePart, SessionMessage, ToolPart } from '../runtime/message-model.ts';
import { fileChangeArtifacts, presentedArtifacts } from './artifact-derivation.ts';
import { classifyArtifactKind } from './artifact-kinds.ts';
import { filterExistingArtifacts } from './existing-artifacts.ts';
import type { DerivedArtifact } from './session-artifact.ts';
import { testArtifact } from './testing/test-artifact.ts';
import { extractAnnouncedPaths, parsePresentFilesResult } from './tool-results.ts';

const tool = (name: string, state: ToolPart['state']): ToolPart => ({
  id: name,
  messageID: 'm',
  sessionID: 's',
  type: 'tool',
  tool: name,
  state,
});
/**
 * `primary` defaults to the first file, as a valid result needs. The case without files passes ""
 * because JSON.stringify would drop an undefined field.
 */
const result = (files: string[], primary = files[0]) =>
  JSON.stringify({ type: 'present_files_result', version: 1, files, primary });
const present = (output: unknown) => tool('velmor-artifacts_present_files', { output });
/**
 * Without `content`, the call stands for a write whose text is unknown.
 */
const write = (filePath: string, content?: string) => tool('write', { input: { filePath, content }, output: '' });
const text = (body: string) => ({ type: 'text', text: body });
/**
 * One user message and one answer that points to it through parentID. The answer's id is the
 * turn's id with ".answer" added.
 */
const turn = (id: string, ...parts: MessagePart[]): SessionMessage[] => [
  { info: { id, sessionID: 's', role: 'user' }, parts: [] },
  { info: { id: `${id}.answer`, sessionID: 's', role: 'assistant', parentID: id }, parts },
];

// Paths are trimmed and lose a trailing slash before they are compared, so "/a/" repeats "/a". One
// bad entry refuses the whole result: "b" is relative, so "/a" is not read either.
it.each([
  ['a plain result', result(['/a', ' /b ', '/a/']), ['/a', '/b']],
  ['an MCP envelope', { content: [{ type: 'image' }, text(result(['/a']))] }, ['/a']],
  ['drive paths that differ in case', result(['C:\\A.md', 'c:/a.md']), ['C:\\A.md']],
  ['two text entries', { content: [text(result(['/a'])), text('more')] }, undefined],
  ['a primary that is not first', result(['/a', '/b'], '/b'), undefined],
  ['a relative path', result(['/a', 'b']), undefined],
  ['no files', result([], ''), undefined],
  ['21 files', result(Array.from({ length: 21 }, (_, index) => `/${index}`)), undefined],
  ['broken JSON', '{"type"', undefined],
])('reads a presentation from %s', (_title, output, files) => {
  expect(parsePresentFilesResult(present(output))?.files).toEqual(files);
});

// A size in brackets is cut off only at the very end of the line; with a full stop after it, it
// stays in the path. The last case has a negated label in two languages, a label without a colon
// and a relative path, and none of them counts.
it.each([
  ['已生成：/tmp/report.pdf。\r\nSuccessfully saved : `/tmp/a b.md` ok', ['/tmp/report.pdf', '/tmp/a b.md']],
  ['Saved: /tmp/a.md (12 KB)', ['/tmp/a.md']],
  ['Saved: /tmp/a.md (12 KB).', ['/tmp/a.md (12 KB).']],
  ['Written to: "C:\\out.txt', ['C:\\out.txt']],
  ['文件未生成：/tmp/x\nNot saved: /tmp/y\nSaved to /tmp/a.md\nSaved: a.md', []],
])('finds the announced paths in %j', (output, paths) => {
  expect(extractAnnouncedPaths(tool('bash', { output }))).toEqual(paths);
});

// "a.xml" is an image by its content, although its extension alone means code. "a.constructor"
// makes sure that the lookup finds no inherited property of an object.
it.each([
  ['a.vboard', '<html>', 'board'],
  ['a.txt', ' <!doctype  html>', 'website'],
  ['a.xml', '<?xml ?><svg/>', 'image'],
  ['notes', '# Title', 'document'],
  ['A.CSV', '', 'data'],
  ['a.constructor', '', 'other'],
])('takes %s with %j for kind %s', (path, content, kind) => {
  expect(classifyArtifactKind(path, content)).toBe(kind);
});

it('shows the presented files of a turn, or else its changed ones', () => {
  // Has an error, so it must not appear among the changed files.
  const failed = tool('edit', { input: { filePath: '/work/failed' }, output: '', error: 'No' });
  const messages = [
    ...turn('one', write('/work/draft.md'), present(result(['/work/site.html', '/out/data.csv']))),
    ...turn('two', write('/work/a.ts', 'old'), write('/work/b.ts'), failed, write('./a.ts', 'new')),
  ];
  // The draft of turn one is missing here and below, because that turn presented files.
  expect(presentedArtifacts(messages, 0, '/work')).toMatchObject([
    { path: 'site.html', kind: 'website', primary: true, roundNumber: 1, turnID: 'one', messageID: 'one.answer' },
    { path: '/out/data.csv', mime: 'text/csv', primary: false, presentationIndex: 1 },
  ]);
  // "/work/a.ts" and "./a.ts" are one file. The later write supplies path and content but keeps
  // the first one's place, ahead of "b.ts".
  expect(fileChangeArtifacts(messages, 0, '/work')).toMatchObject([
    { path: './a.ts', content: 'new', contentAvailable: true, roundNumber: 2, delivery: false },
    { path: 'b.ts', contentAvailable: false },
  ]);
});

it('checks only plain paths inside the root, and presented ones outside', async () => {
  // All but the last are refused for their path alone. "failing" is a fine path, but its check
  // rejects, which counts as not existing.
  const refused = ['../a', 'a/../../b', 'file:///work/a', '/elsewhere/a', '/work', '', 'a\0', 'failing'];
  const artifacts = [...refused, 'a', '/work/b'].map((path) => testArtifact(path));
  // The same kind of outside path as "/elsewhere/a", kept only because its source is a
  // presentation.
  artifacts.push(testArtifact('/elsewhere/c', { source: 'present-files' }));
  const exists = async (path: string) => path !== '/work/failing' || Promise.reject(new Error('No'));
  const kept = await filterExistingArtifacts(artifacts, '/work', exists);
  expect(kept.map(({ path }) => path)).toEqual(['a', '/work/b', '/elsewhere/c']);
});

it('finds files whose names have characters that other systems refuse', async () => {
  const paths = ['/work/What?.md', '/work/a*b.csv', '/work/back\\slash.txt', '/out/back\\slash?.txt'];
  const exists = async (path: string) => paths.includes(path);
  // Leaves out the file in "/out", since a changed file must lie inside the root.
  const written = paths.slice(0, 3);
  const messages = [...turn('one', present(result(paths))), ...turn('two', ...written.map((path) => write(path)))];
  // Some results are relative and those with a backslash stay absolute, so all are resolved before
  // the comparison.
  const found = async (artifacts: DerivedArtifact[]) =>
    (await filterExistingArtifacts(artifacts, '/work', exists)).map(({ path }) => resolveAgainstBase(path, '/work'));
  expect(await found(presentedArtifacts(messages, 0, '/work'))).toEqual(paths);
  expect(await found(fileChangeArtifacts(messages, 0, '/work'))).toEqual(written);
});

it('checks the newest 200 paths, eight at a time', async () => {
  const artifacts = Array.from({ length: 250 }, (_, roundNumber) => testArtifact(`f${roundNumber}`, { roundNumber }));
  let open = 0;
  let most = 0;
  // Waiting for one microtask lets the checks overlap, so `most` records how many were open at
  // once.
  const kept = await filterExistingArtifacts(artifacts, '/work', async () => {
    most = Math.max(most, ++open);
    await Promise.resolve();
    open -= 1;
    return true;
  });
  // Rounds 0 to 49 are the oldest and fall away; the other 200 keep their order.
  expect([kept, most]).toEqual([artifacts.slice(50), 8]);
});
