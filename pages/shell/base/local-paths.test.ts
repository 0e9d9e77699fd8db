/*
 * Tables of inputs and results for the path rules, which work on text alone. They cover the three
 * path styles, the way from path to link and back, and input that is empty or cannot be decoded.
 */
import { expect, test } from 'vitest';
import {
  appFileUrlToPath,
  fileUrlToPath,
  isAbsolutePath,
  localPathOfAddress,
  normalizeSlashes,
  pathBaseName,
  relativeToRoot,
  resolveAgainstBase,
  toFileUrl,
} from './local-paths.ts';

// A drive needs a slash after its colon, so "C:" and "C:a" are not absolute, and neither is a
// single leading backslash.
test('paths of all three systems are known as absolute', () => {
  const absolute = ['/home/a', 'C:\\a', 'c:/a', '\\\\server\\share'];
  expect([...absolute, '', 'C:', 'C:a', './a', '~/a', '\\a'].filter(isAbsolutePath)).toEqual(absolute);
});

// A bare root loses its only slash: "/" becomes "", which relativeToRoot treats as no root.
test('slashes point forward, and none is left at the end', () => {
  expect(['C:\\a\\b\\', 'C:\\', '/'].map(normalizeSlashes)).toEqual(['C:/a/b', 'C:', '']);
});

// Case is ignored once either side is a Windows path, but the result is cut from the path as
// given, so "Sub/A.txt" keeps its capitals. "/home/ab" is outside "/home/a" because the comparison
// includes the slash after the root.
test.each([
  ['C:\\Work\\Proj\\Sub\\A.txt', 'c:/work/proj', 'Sub/A.txt'],
  ['\\\\Server\\share\\a', '\\\\server\\Share\\', 'a'],
  ['/Home/a/x', '/home/a', null],
  ['/home/ab', '/home/a', null],
  ['/home/a/', '/home/a', ''],
  ['/home/a', '/', null],
  ['/home/a', undefined, null],
  ['notes/a.txt', '/home/a', 'notes/a.txt'],
  ['', '/home/a', null],
])('%j seen from %j is %j', (path, root, relative) => {
  expect(relativeToRoot(path, root)).toBe(relative);
});

// The parts are only joined: "./" stays in the result, and just the slashes at the base's end go.
test.each([
  ['a.txt', 'C:\\Work\\', 'C:\\Work/a.txt'],
  ['./a.txt', '/home//', '/home/./a.txt'],
  ['/etc/x', '/home', '/etc/x'],
  ['a.txt', undefined, 'a.txt'],
  ['', '/home', ''],
])('%j against %j is %j', (path, base, resolved) => {
  expect(resolveAgainstBase(path, base)).toBe(resolved);
});

// After a single leading "/", the backslash belongs to the name and is therefore encoded as %5C.
test('a backslash separates names only where Windows is meant', () => {
  const paths = ['C:\\a\\b.txt', '\\\\server\\b.txt', '/home/a\\b.txt'];
  expect(paths.map(pathBaseName)).toEqual(['b.txt', 'b.txt', 'a\\b.txt']);
  expect(paths.map(toFileUrl)).toEqual(['file:///C:/a/b.txt', 'file://server/b.txt', 'file:///home/a%5Cb.txt']);
});

// A host of one letter is read as a drive, and a longer one as a network server. "%zz" makes
// decoding throw, so the fallback returns that text undecoded.
test.each([
  ['file:///C:/a%20b.txt', 'C:/a b.txt'],
  ['FILE:///home/%E5%91%A8%E6%8A%A5.md', '/home/周报.md'],
  ['file://c/a/b', 'c:\\a\\b'],
  ['file://Server/share/f', '\\\\server\\share\\f'],
  ['file://localhost/etc/x', '/etc/x'],
  ['file:///C:/a%zz', 'C:/a%zz'],
  ['https://example.com/a', ''],
])('the link %s leads to %j', (url, path) => {
  expect(fileUrlToPath(url)).toBe(path);
});

// The slash before a drive is dropped after decoding, so "/C%3A%2F" is recognised as well.
test.each([
  ['appfile://C%3A%2Fx%20y', 'C:/x y'],
  ['appfile:///C%3A%2Fx%20y', 'C:/x y'],
  ['appfile:///home/a%2Fb', '/home/a/b'],
  ['appfile:///C:/a%zz', '/C:/a%zz'],
  ['file:///home/a', ''],
])("the host's link %s leads to %j", (url, path) => {
  expect(appFileUrlToPath(url)).toBe(path);
});

// "/home/50%25" is already a path, not a link, so its percent sign is not decoded.
test.each([
  ['FILE:///home/a%20b', '/home/a b'],
  ['appfile:///C:/a.txt', 'C:/a.txt'],
  ['/home/50%25', '/home/50%25'],
  ['notes/a.txt', ''],
  ['https://example.com/a', ''],
])('the local path of %j is %j', (address, path) => {
  expect(localPathOfAddress(address)).toBe(path);
});
