/*
 * Picks the icon of an entry: a folder's by whether it is open, a file's by its full name first
 * and then by its extension.
 */
import { File, FileBraces, FileCode, FileCog, FileImage, FileText, FileType, Folder, FolderOpen } from 'lucide-react';
import type { CatalogNode } from '../model/files/catalog-tree.ts';
import {
  codeFileExtensions,
  configFileExtensions,
  fontFileExtensions,
  imageFileExtensions,
  settingsFileNames,
  textFileExtensions,
} from '../model/files/file-classes.ts';

/**
 * The first set that has the extension wins, so the order matters if two share one.
 */
const ICONS = [
  [imageFileExtensions, FileImage],
  [configFileExtensions, FileBraces],
  [codeFileExtensions, FileCode],
  [textFileExtensions, FileText],
  [fontFileExtensions, FileType],
] as const;

export function FileTypeIcon({ node: { kind, name }, open }: { node: CatalogNode; open: boolean }) {
  if (kind === 'dir') {
    const Icon = open ? FolderOpen : Folder;
    return <Icon size={14} className="shrink-0 text-accent-ink" />;
  }
  // `a.test.TS` gives `ts` and `.env` gives `env`; without a dot it is empty.
  const extension = /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';
  const Icon = settingsFileNames.has(name) ? FileCog : (ICONS.find(([known]) => known.has(extension))?.[1] ?? File);
  return <Icon size={14} className="shrink-0 text-ink-3" />;
}
