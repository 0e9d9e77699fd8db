import { searchForm } from '@velmor/shared/search-form';
import type { CatalogNode } from './catalog-tree.ts';
import type { IgnoreMatcher } from './ignore-rules.ts';

export interface TreeRow {
  node: CatalogNode;
  /** 1 for the entries of the workspace folder. */
  depth: number;
  open: boolean;
}

interface TreeView {
  openPaths: ReadonlySet<string>;
  /** In the form for searches. While it is not empty, every directory is open. */
  filter: string;
  ignored: IgnoreMatcher;
}

const collator = new Intl.Collator();
/** A changed directory is a new node, so a cached entry is valid as long as its node exists. */
const sortedByNode = new WeakMap<CatalogNode, CatalogNode[]>();

/** The rows that the tree shows, from top to bottom. */
export function visibleRows(root: CatalogNode, { openPaths, filter, ignored }: TreeView): TreeRow[] {
  const rows: TreeRow[] = [];
  const addChildren = (parent: CatalogNode, depth: number) => {
    for (const node of sortedChildren(parent)) {
      const isDir = node.kind === 'dir';
      if ((filter && !subtreeMatchesFilter(node, filter)) || ignored.match(node.path, isDir)) continue;
      const open = isDir && (filter !== '' || openPaths.has(node.path));
      rows.push({ node, depth, open });
      if (open) addChildren(node, depth + 1);
    }
  };
  addChildren(root, 1);
  return rows;
}

function subtreeMatchesFilter(node: CatalogNode, filter: string): boolean {
  if (searchForm(node.name).includes(filter)) return true;
  for (const child of node.children?.values() ?? []) if (subtreeMatchesFilter(child, filter)) return true;
  return false;
}

function sortedChildren(node: CatalogNode): CatalogNode[] {
  const sorted = sortedByNode.get(node) ?? [...(node.children?.values() ?? [])].sort(directoriesFirst);
  sortedByNode.set(node, sorted);
  return sorted;
}

function directoriesFirst(a: CatalogNode, b: CatalogNode): number {
  if (a.kind !== b.kind) return a.kind === 'dir' ? -1 : 1;
  return collator.compare(a.name, b.name);
}
