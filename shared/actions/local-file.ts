import type { PlainRequest, Request } from './action.ts';

type Path = { path: string };
type Outcome = { code: number; msg?: string };

/** Showing local files: in a list, in a preview window, in another program. */
export interface LocalFileActions {
  readDirectory: PlainRequest<
    Path,
    Outcome & { items: { path: string; kind: 'dir' | 'file'; size: number; mtimeMs: number }[] }
  >;
  searchLocalWorkspaceFiles: PlainRequest<Path & { query: string }, Outcome & { data: string[] }>;
  revealInFinder: PlainRequest<Path, Outcome>;
  openFileWithSystemEditor: PlainRequest<Path, Outcome>;
  'localFile:listApps': Request<Path, { id: string; name: string; isDefault: boolean }[]>;
  'localFile:open': Request<Path & { appId?: string }>;
  'dialog:openDirectory': Request<undefined, { canceled: boolean; filePaths: string[] }>;
  'filePreview:open': Request<{ url: string; name?: string; type?: string }, { windowId: number }>;
  'filePreview:readLocal': Request<Path, { buffer: unknown; size: number; name: string }>;
}
