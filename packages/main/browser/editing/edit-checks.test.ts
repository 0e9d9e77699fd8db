/*
 * Covers the parts of page editing that need no browser: the style rules, the clean-up of the
 * picker's answer, the choice of editable files and the replacement of a file on disk. The first
 * two run on plain values. The others use real files in a temporary folder that onTestFinished
 * removes, because links, owners and name lengths only take effect in a file system. A session is
 * built by hand from a path and the digest of the bytes just written, which is what
 * replaceEditedFile compares with.
 */
import {
  chownSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { EDIT_FAILURES } from '@velmor/shared/page-editing';
import { expect, onTestFinished, test } from 'vitest';
import { checkStyle, normalizePickedElement } from './edit-checks.ts';
import { checkEditEligibility } from './edit-eligibility.ts';
import { replaceEditedFile, sha256Hex } from './edited-file.ts';

test.each([
  ['color', ['#A0b1c2'], ['#FFF', 'rgb(0, 0, 0)'], 'Invalid color value'],
  ['fontWeight', ['300', '800'], ['450', '900', 'bold'], 'Invalid font weight'],
  ['fontFamily', ['"PingFang SC", system-ui'], ['a; color: red', 'url(x)'], 'Invalid font family'],
  ['fontFamily', ['a'.repeat(200)], ['', 'a'.repeat(201)], 'Invalid style value'],
  ['fontSize', ['8px', '96px'], ['7px', '97px', '12.5px', '1em'], 'Invalid pixel value'],
  ['letterSpacing', ['-20px', '1.60px'], ['1.605px', '41px'], 'Invalid pixel value'],
  ['lineHeight', ['1.5', '24px', '24.5px'], ['0.4', '400px', '24', ' '], 'Invalid line height'],
  ['padding', ['0px', '80px'], ['-1px'], 'Invalid pixel value'],
  ['position', [], ['fixed'], 'Unsupported style property'],
])('%s takes %j and refuses %j', (property, accepted, refused, message) => {
  // To accept a value is not to throw, so the bare call is the assertion.
  for (const value of accepted) checkStyle(property, value);
  for (const value of refused) expect(() => checkStyle(property, value)).toThrow(message);
});

test('an answer of the picker is cut to size, and one that names no visible element is none', () => {
  // The string '3' is no number and becomes 0, while 1.6 is rounded to 2.
  const position = { x: '3', y: 1.6, width: 10, height: 10 };
  const answer = { selector: ' p ', kind: 'other', text: 'a'.repeat(10_001), outerHtml: '<p>', position };
  expect(normalizePickedElement(answer)).toMatchObject({
    selector: 'p',
    kind: 'text',
    tagName: 'element',
    fields: { text: 'a'.repeat(10_000), href: '' },
    outerHtml: '',
    position: { x: 0, y: 2 },
    style: { color: '' },
  });
  expect(normalizePickedElement({ ...answer, kind: 'none' })).toMatchObject({ kind: 'none', tagName: '', text: '' });
  // A width of 0.4 rounds to 0, so the element counts as invisible although its height is 10.
  for (const spoiled of [{ selector: ' ' }, { position: null }, { position: { ...position, width: 0.4 } }]) {
    expect(normalizePickedElement({ ...answer, ...spoiled })).toBeNull();
  }
});

test('only an HTML file whose real path is in the workspace can be edited', async () => {
  // The temporary folder can itself lie behind a link. The check answers with real paths, so the
  // expected ones must start from a real path too.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'editable-')));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // A folder with the name of a page, to show that the ending alone is not enough.
  mkdirSync(join(root, 'work/folder.html'), { recursive: true });
  for (const name of ['work/页 1.HTM', 'work/notes.txt', 'outside.html']) writeFileSync(join(root, name), '');
  symlinkSync(join(root, 'outside.html'), join(root, 'work/link.html'));
  symlinkSync(join(root, 'work'), join(root, 'shortcut'));
  // The workspace is passed through a link, so the check only succeeds if it resolves both paths
  // before it compares them.
  const check = (name: string, rest = '') =>
    checkEditEligibility(pathToFileURL(join(root, name)).href + rest, join(root, 'shortcut'));

  expect(await check('work/页 1.HTM', '?a=1#b')).toEqual({ editable: true, filePath: join(root, 'work/页 1.HTM') });
  for (const [name, reason] of [
    ['work/link.html', 'outside-workspace'],
    ['outside.html', 'outside-workspace'],
    ['work/folder.html', 'not-local-html'],
    ['work/notes.txt', 'not-local-html'],
    ['work/missing.html', 'unavailable'],
  ] as const) {
    expect(await check(name)).toEqual({ editable: false, reason });
  }
  expect(await checkEditEligibility('https://example.com/a.html', root)).toMatchObject({ reason: 'not-local-html' });
});

/** No account has this user id. */
const NOBODY = 54_321;

test('a saved page stays with the colleague who owns it', async () => {
  const root = mkdtempSync(join(tmpdir(), 'editable-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const filePath = join(root, 'page.html');
  writeFileSync(filePath, 'old');
  // Only root can give a file away.
  if (process.getuid?.() === 0) chownSync(filePath, NOBODY, NOBODY);
  // Read after the change of owner, so the expected ids are right for root and for an ordinary
  // account alike.
  const { uid, gid } = statSync(filePath);
  const session = { filePath, sourceHash: sha256Hex(Buffer.from('old')) };
  await replaceEditedFile(session, Buffer.from('new'));
  expect(readFileSync(filePath, 'utf8')).toBe('new');
  expect(statSync(filePath)).toMatchObject({ uid, gid });
  // The session still holds the digest of 'old', since replaceEditedFile does not update it. The
  // second write therefore looks like a change from outside.
  await expect(replaceEditedFile(session, Buffer.from('newer'))).rejects.toThrow(EDIT_FAILURES.changedOutside);
});

test('a file whose name is as long as the system allows is saved', async () => {
  const root = mkdtempSync(join(tmpdir(), 'editable-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // 250 letters and '.html' make 255, the usual limit for a name. A temporary name made by adding
  // to this one would be refused.
  const filePath = join(root, `${'a'.repeat(250)}.html`);
  writeFileSync(filePath, 'old');
  const session = { filePath, sourceHash: sha256Hex(Buffer.from('old')) };
  await replaceEditedFile(session, Buffer.from('new'));
  expect(readFileSync(filePath, 'utf8')).toBe('new');
});
