/** Never changed once a view has it: a change copies the nodes on its path and shares all others. */
export interface CatalogNode {
  name: string;
  /** Relative to the listed folder and joined by "/"; empty for the root. */
  path: string;
  kind: 'dir' | 'file';
  /** By name. Only a directory has them. */
  children?: Map<string, CatalogNode>;
}

export interface FileChangeEvent {
  seq: number;
  type: 'write' | 'delete' | 'rename' | 'mkdir';
  path: string;
  /** Of a rename. */
  toPath?: string;
  /** When the page learnt of it, in milliseconds. */
  timestamp: number;
}

type Directory = CatalogNode & { children: Map<string, CatalogNode> };

/** @param paths Those of directories end in "/". */
export function buildCatalogTree(paths: readonly string[]): CatalogNode {
  const draft = new TreeDraft(newDirectory('', ''));
  for (const path of paths) draft.put(path, path.endsWith('/') ? 'dir' : 'file');
  return draft.root;
}

/** Returns a new tree. Each directory is copied only once, whatever the number of changes in it. */
export function applyFileChanges(tree: CatalogNode, events: readonly FileChangeEvent[]): CatalogNode {
  const draft = new TreeDraft(tree);
  for (const { type, path, toPath } of events) {
    if (type === 'delete') {
      draft.remove(path);
    } else if (type === 'write') {
      draft.put(path, 'file');
    } else if (type === 'mkdir') {
      if (!draft.find(path)) draft.put(path, 'dir');
    } else if (toPath) {
      draft.remove(path);
      draft.put(toPath, 'file');
    }
  }
  return draft.root;
}

/** A tree that is being changed. It copies each directory before the first change in it. */
class TreeDraft {
  readonly root: Directory;
  /** The directories that this draft has made or copied, by path. */
  private readonly own = new Map<string, Directory>();

  constructor(tree: CatalogNode) {
    this.root = { ...tree, children: new Map(tree.children) };
    this.own.set('', this.root);
  }

  find(path: string): CatalogNode | undefined {
    return segmentsOf(path).reduce<CatalogNode | undefined>((node, name) => node?.children?.get(name), this.root);
  }

  /** Makes the missing directories on the way. A directory that is there already keeps its content. */
  put(path: string, kind: CatalogNode['kind']): void {
    const cleanPath = /^\/|\/\/|\/$/.test(path) ? segmentsOf(path).join('/') : path;
    if (cleanPath === '' || kind === 'dir') {
      this.directory(cleanPath);
      return;
    }
    const [parent, name] = this.placeOf(cleanPath);
    if (parent.children.get(name)?.children) this.disown(cleanPath);
    parent.children.set(name, { name, path: cleanPath, kind });
  }

  remove(path: string): void {
    const node = this.find(path);
    if (!node || node === this.root) return;
    this.placeOf(node.path)[0].children.delete(node.name);
    if (node.children) this.disown(node.path);
  }

  private placeOf(path: string): [parent: Directory, name: string] {
    const slash = path.lastIndexOf('/');
    return [this.directory(path.slice(0, Math.max(slash, 0))), path.slice(slash + 1)];
  }

  private directory(path: string): Directory {
    const owned = this.own.get(path);
    if (owned) return owned;
    const [parent, name] = this.placeOf(path);
    const known = parent.children.get(name);
    const directory = known?.children ? { ...known, children: new Map(known.children) } : newDirectory(name, path);
    parent.children.set(name, directory);
    this.own.set(path, directory);
    return directory;
  }

  /** For a directory that has left the tree, with all below it. */
  private disown(path: string): void {
    const directory = this.own.get(path);
    this.own.delete(path);
    for (const child of directory?.children.values() ?? []) if (child.children) this.disown(child.path);
  }
}

function newDirectory(name: string, path: string): Directory {
  return { name, path, kind: 'dir', children: new Map() };
}

function segmentsOf(path: string): string[] {
  return path.split('/').filter(Boolean);
}
