/*
 * Checks the file tree from its paths to the rows on screen. Trees are built from plain paths and
 * changed by short text lines, and then compared as lists of paths. The ignore rules have their
 * own table, and the tests for rows use a matcher that hides nothing.
 */
import { expect, test } from 'vitest';
import { applyFileChanges, buildCatalogTree, type CatalogNode, type FileChangeEvent } from './catalog-tree.ts';
import { EMPTY_MATCHER, ignoreMatcherOf } from './ignore-rules.ts';
import { visibleRows } from './tree-rows.ts';

const treeOf = (...paths: string[]) => buildCatalogTree(paths);

/**
 * Parents come before their children, in the insertion order of the maps. The final "/" tells an
 * empty directory from a file.
 */
const pathsOf = (node: CatalogNode): string[] =>
  [...(node.children?.values() ?? [])].flatMap((child) => [
    child.path + (child.children ? '/' : ''),
    ...pathsOf(child),
  ]);

/** "write a/b" or "rename a b". */
function changed(tree: CatalogNode, ...lines: string[]): CatalogNode {
  const events = lines.map((line, seq) => {
    // Only a rename has a third word; for other types `toPath` is undefined.
    const [type, path, toPath] = line.split(' ');
    return { type, path, toPath, seq } as FileChangeEvent;
  });
  return applyFileChanges(tree, events);
}

// In the third and fourth cases a directory that was already copied leaves the tree. The draft
// must forget it and what is below, or "a/b/e" would land in a detached copy.
test.each([
  [['write n/m/x'], 'a/ a/b/ a/b/c f n/ n/m/ n/m/x'],
  [['delete a/b', 'delete gone/x', 'delete f/x'], 'a/ f'],
  [['write a/b/d', 'delete a', 'write a/b/e'], 'a/ a/b/ a/b/e f'],
  [['write a/b/d', 'write a', 'write a/b/e', 'write f/g'], 'a/ a/b/ a/b/e f/ f/g'],
  [['rename a/b/c z/c', 'mkdir f', 'mkdir a/new'], 'a/ a/b/ a/new/ f z/ z/c'],
])('%j leaves %s, and the tree before as it was', (lines, paths) => {
  // The doubled slash is cleaned, "a/" keeps the content it has by then, and "/" is the root
  // itself.
  const tree = treeOf('a//b/c', 'a/', 'f', '/');
  expect(pathsOf(changed(tree, ...lines)).sort()).toEqual(paths.split(' '));
  expect(pathsOf(tree)).toEqual(['a/', 'a/b/', 'a/b/c', 'f']);
});

test('a change keeps the nodes beside its path', () => {
  const tree = treeOf('a/x', 'b/y');
  const next = changed(tree, 'write a/x');
  expect(next.children?.get('b')).toBe(tree.children?.get('b'));
  expect(next.children?.get('a')).not.toBe(tree.children?.get('a'));
});

test('rows list directories first, and a filter expands all parents of a match', () => {
  const tree = treeOf('b.md', 'A.md', 'src/main.ts', 'lib/deep/SRC.txt', 'lib/other.txt', 'KÖLN.md'.normalize('NFD'));
  const rows = (filter: string, ...open: string[]) =>
    visibleRows(tree, { filter, openPaths: new Set(open), ignored: EMPTY_MATCHER }).map(({ node }) => node.path);
  // "lib/deep" is open but its parent is not, so neither it nor its files have a row.
  expect(rows('', 'src', 'lib/deep')).toEqual([
    'lib',
    'src',
    'src/main.ts',
    'A.md',
    'b.md',
    'KÖLN.md'.normalize('NFD'),
  ]);
  // "src" matches by its own name, but main.ts below it does not and stays hidden.
  expect(rows('src')).toEqual(['lib', 'lib/deep', 'lib/deep/SRC.txt', 'src']);
  expect(rows('köln')).toHaveLength(1);
});

test.each([
  ['/dist', ['dist/', 'dist/a.js'], ['src/dist/']],
  ['logs/', ['logs/', 'a/logs/', 'a/logs/x'], ['logs', 'a/logs']],
  ['build', ['build', 'a/build/x'], ['rebuild/', 'a/prebuild']],
  ['# c\r\n*.log\r\n!keep.log', ['keep.log', 'a/b.log'], ['# c', 'alog']],
  ['docs/**/v?.md\n(a)[1]+$', ['docs/v1.md', 'docs/a/b/v2.md', '(a)[1]+$'], ['docs/v10.md', 'x/docs/v1.md', 'a1']],
])('the ignore file %j hides %j but not %j', (text, hidden, shown) => {
  const matcher = ignoreMatcherOf(text);
  const isHidden = (path: string) => matcher.match(path.replace(/\/$/, ''), path.endsWith('/'));
  expect([...hidden, ...shown].filter(isHidden)).toEqual(hidden);
});
