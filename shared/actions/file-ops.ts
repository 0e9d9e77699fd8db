import type { Request } from './action.ts';

export interface LocalFileInfo {
  /** The last element of the path, with its extension. */
  name: string;
  /** The path as it was requested. */
  path: string;
  size: number;
  isFile: boolean;
  isDirectory: boolean;
  /** ISO 8601 */
  created: string;
  modified: string;
  /** The extension with its dot. */
  extension?: string;
}

export interface FileDialogFilter {
  name: string;
  extensions: string[];
}

type OneFile = { filePath: string };
type OneFolder = { dirPath: string };
type Text = OneFile & { content: string };
type Target = { targetPath: string };

/** Files of this machine. Paths are used as given; a dialog that the user cancels answers null. */
export interface FileOpsActions {
  'fileOps:read': Request<OneFile, string>;
  /** Answers Base64. */
  'fileOps:readBuffer': Request<OneFile, string>;
  'fileOps:writeBuffer': Request<OneFile & { contentBase64: string }>;
  'fileOps:create': Request<Text>;
  'fileOps:modify': Request<Text>;
  'fileOps:overwrite': Request<Text>;
  'fileOps:delete': Request<OneFile>;
  'fileOps:rename': Request<OneFile & { newName: string }, { newPath: string }>;
  'fileOps:move': Request<OneFile & Target, Target>;
  'fileOps:copy': Request<OneFile & Target, Target>;
  'fileOps:list': Request<OneFolder, { path: string; files: LocalFileInfo[]; directories: LocalFileInfo[] }>;
  'fileOps:info': Request<OneFile, LocalFileInfo>;
  /** Which of the paths are regular files. */
  'fileOps:infoBatch': Request<{ filePaths: string[] }, Record<string, boolean>>;
  'fileOps:exists': Request<OneFile, boolean>;
  'fileOps:mkdir': Request<OneFolder>;
  'fileOps:search': Request<
    OneFolder & { pattern: string; options?: { recursive?: boolean; maxResults?: number } },
    string[]
  >;
  'fileOps:setWorkingDir': Request<OneFolder, { workingDirectory: string }>;
  'fileOps:getWorkingDir': Request<undefined, string>;
  'fileOps:getHistory': Request<undefined, unknown[]>;
  'fileOps:clearHistory': Request;
  'fileOps:preview': Request<OneFile & { maxLength?: number }, string>;
  'fileOps:selectFile': Request<
    { title?: string; filters?: FileDialogFilter[]; multiple?: boolean },
    string | string[] | null
  >;
  'fileOps:selectDirectory': Request<{ title?: string }, string | null>;
  'fileOps:saveDialog': Request<{ title?: string; defaultPath?: string; filters?: FileDialogFilter[] }, string | null>;
}
