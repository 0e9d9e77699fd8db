import type { PlainRequest, Request } from './action.ts';

type Path = { path: string };
type Outcome = { code: number; msg?: string };

/** One entry of a recursive listing. `path` is relative to the listed folder and joined by "/". */
export interface CatalogEntry {
  path: string;
  kind: 'dir' | 'file';
  size: number;
  mtimeMs: number;
}

/** An application that can open a file. `id` is a bundle path, an executable path or a desktop-file id. */
export interface OpenWithApp {
  id: string;
  name: string;
  isDefault: boolean;
}

/** Showing local files: in a list, in a preview window, in another program. */
export interface LocalFileActions {
  /**
   * With `pathsOnly` the listing comes as `paths`, those of folders with a final "/". That takes a fraction of the time
   * in a large folder.
   */
  readDirectory: PlainRequest<Path & { pathsOnly?: boolean }, Outcome & { items: CatalogEntry[]; paths?: string[] }>;
  searchLocalWorkspaceFiles: PlainRequest<Path & { query: string }, Outcome & { data: string[] }>;
  revealInFinder: PlainRequest<Path, Outcome>;
  openFileWithSystemEditor: PlainRequest<Path, Outcome>;
  'localFile:listApps': Request<Path, OpenWithApp[]>;
  'localFile:open': Request<Path & { appId?: string }>;
  'dialog:openDirectory': Request<undefined, { canceled: boolean; filePaths: string[] }>;
  'filePreview:open': Request<{ url: string; name?: string; type?: string }, { windowId: number }>;
  'filePreview:readLocal': Request<Path, { buffer: number[]; size: number; name: string }>;
}
